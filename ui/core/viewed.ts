import type { AnalysisFile } from '../../common/records/analysis.ts'
import { toast } from '../kit/toast.ts'
import { filesByPath } from './change/change-index.ts'
import { pageId } from './engine/attention.ts'
import { postJson } from './engine/requests.ts'
import { hashOn, hashWord, START } from './state/hash.ts'
import { redraw } from './state/redraw.ts'
import { exportedPage, marks, pageState } from './state/state.ts'
import { writeJson } from './state/storage.ts'

const hashes = new WeakMap<AnalysisFile, string>()

/** Changes with every edit of a file's diff; empty for a file that the open change doesn't touch. */
export function fileHash(path: string): string {
  const file = pageState.A && filesByPath(pageState.A).get(path)
  if (!file) return ''
  const hash = hashes.get(file) ?? hashHunks(file)
  hashes.set(file, hash)
  return hash
}

/** The hunks as one text, line by line, which is never made. */
function hashHunks({ hunks }: AnalysisFile): string {
  let hash = START
  for (const [at, { header, lines }] of hunks.entries()) {
    hash = hashOn(hash, at ? `\n${header}` : header)
    // The first line follows its header directly: marks that people have stored were made that way.
    for (const [line, { t, text }] of lines.entries()) hash = hashOn(hashOn(hash, line ? `\n${t}` : t), text)
  }
  return hashWord(hash)
}

/** "changed" was viewed, and edited since. */
export function viewedState(path: string): 'viewed' | 'changed' | '' {
  const mark = pageState.cur && marks.viewed[pageState.cur]?.[path]
  if (!mark) return ''
  return mark === fileHash(path) ? 'viewed' : 'changed'
}

/** A file that changed since it was viewed is marked again. */
export function toggleViewed(path: string): void {
  void setViewed(path, viewedState(path) !== 'viewed')
}

/** Marks files of the open change viewed, or takes their marks away. */
export async function setViewed(paths: string | readonly string[], on: boolean): Promise<void> {
  const saved = markViewed(paths, on)
  redraw('tree')
  // With the header. A review that was read to its end waits for nobody.
  redraw('list')
  if (pageState.sel) redraw('pane')
  await saved
}

/** The same for whoever is about to draw them anyway. */
export async function markViewed(paths: string | readonly string[], on: boolean): Promise<void> {
  const session = pageState.cur
  if (!session) return
  const files = { ...marks.viewed[session] }
  for (const path of typeof paths === 'string' ? [paths] : paths) {
    if (on) files[path] = fileHash(path)
    else delete files[path]
  }
  marks.viewed = { ...marks.viewed, [session]: files }
  redraw('badge')
  if (exportedPage) writeJson('quillmap-viewed', marks.viewed)
  else if (!(await postJson('/api/viewed', { session, files, page: pageId })).ok) toast("Couldn't save that")
}
