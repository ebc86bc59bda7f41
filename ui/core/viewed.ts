import { engineUrl } from '../../common/engine-api.ts'
import type { AnalysisFile } from '../../common/records/analysis.ts'
import { filesByPath } from './change/change-index.ts'
import { pageId } from './engine/attention.ts'
import { saveMarks } from './engine/save-marks.ts'
import { hashOn, hashWord, START } from './state/hash.ts'
import { redraw } from './state/redraw.ts'
import { exportedPage, marks, pageState } from './state/state.ts'
import { writeJson } from './state/storage.ts'

const hashes = new WeakMap<AnalysisFile, string>()

/** Returns a hash of a file's diff, or '' if the open change doesn't include the file. */
export function fileHash(path: string): string {
  const file = pageState.analysis && filesByPath(pageState.analysis).get(path)
  if (!file) return ''
  const hash = hashes.get(file) ?? hashHunks(file)
  hashes.set(file, hash)
  return hash
}

/** Hashes line by line, without joining the lines to one text. */
function hashHunks({ hunks }: AnalysisFile): string {
  let hash = START
  for (const [at, { header, lines }] of hunks.entries()) {
    hash = hashOn(hash, at ? `\n${header}` : header)
    // No line break after the header: stored hashes were computed this way.
    for (const [line, { t, text }] of lines.entries()) hash = hashOn(hashOn(hash, line ? `\n${t}` : t), text)
  }
  return hashWord(hash)
}

/** "changed": edited after it was viewed. */
export function viewedState(path: string): 'viewed' | 'changed' | '' {
  const mark = pageState.openId && marks.viewed[pageState.openId]?.[path]
  if (!mark) return ''
  return mark === fileHash(path) ? 'viewed' : 'changed'
}

/** A file that was edited after it was viewed is marked again. */
export function toggleViewed(path: string): void {
  void setViewed(path, viewedState(path) !== 'viewed')
}

export async function setViewed(paths: string | readonly string[], on: boolean): Promise<void> {
  const saved = markViewed(paths, on)
  redraw('tree')
  // This also redraws the header. A fully viewed change no longer needs the user.
  redraw('list')
  if (pageState.selectedId) redraw('pane')
  await saved
}

/** Like `setViewed`, but without drawing. */
export async function markViewed(paths: string | readonly string[], on: boolean): Promise<void> {
  const changeId = pageState.openId
  if (!changeId) return
  const all = typeof paths === 'string' ? [paths] : paths
  await keepHashes(changeId, new Map(all.map((path) => [path, on ? fileHash(path) : undefined])))
}

/** Undefined removes the mark of a file. */
async function keepHashes(changeId: string, hashes: ReadonlyMap<string, string | undefined>): Promise<void> {
  const files = { ...marks.viewed[changeId] }
  for (const [path, hash] of hashes) {
    if (hash === undefined) delete files[path]
    else files[path] = hash
  }
  marks.viewed = { ...marks.viewed, [changeId]: files }
  redraw('badge')
  if (exportedPage) {
    writeJson('quillmap-viewed', marks.viewed)
    return
  }
  const again = () => {
    void keepHashes(changeId, hashes)
    redraw('tree')
    redraw('list')
  }
  await saveMarks(
    engineUrl('POST /api/viewed'),
    { session: changeId, files, changed: [...hashes.keys()], page: pageId },
    { changeId, again },
  )
}
