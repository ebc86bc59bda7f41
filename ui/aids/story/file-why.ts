import { engineUrl } from '../../../common/engine-api.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { readAiText } from '../../core/engine/ai-texts.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { redraw } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { openAiSheet } from '../ai-source/ai-sheet.ts'
import type { FileWhy } from './strip-record.ts'

/** By change id, "|" and path. */
const fileWhyCache = new Map<string, FileWhy>()

const keyOf = (path: string) => `${pageState.openId}|${path}`

export function fileWhy(path: string): FileWhy | undefined {
  return fileWhyCache.get(keyOf(path))
}

/** The next change in a worktree has the same id, but other reasons. */
export function forgetFileWhys(changeId: string): void {
  for (const key of fileWhyCache.keys()) if (key.startsWith(`${changeId}|`)) fileWhyCache.delete(key)
}

/** Loads the reason if there already is one. Asks only once for each file. */
export function lookUpFileWhy(path: string): void {
  if (!fileWhy(path)) void askFileWhy(path, false)
}

/** Loads the reason why a file is part of the change. Only with `go`, a model is asked and errors are shown. */
export async function askFileWhy(path: string, go: boolean): Promise<void> {
  const range = changedLineRange(path)
  if (!range || exportedPage) return
  const key = keyOf(path)
  const asked: FileWhy = { state: go ? 'loading' : 'none' }
  fileWhyCache.set(key, asked)
  if (go) redraw('strip')
  const reply = await readAiText(engineUrl('GET /api/why', { ...openChange(), ...range, file: path, brief: true, go }))
  // In the meantime, the user may have started a request with `go`, or the worktree may have got another change.
  if (fileWhyCache.get(key) !== asked) return
  if (reply.state === 'ready') fileWhyCache.set(key, { state: 'ready', text: reply.answer.text })
  else if (go) {
    const error = (reply.state === 'error' && reply.error) || "Couldn't explain this file"
    fileWhyCache.set(key, { state: 'error', error })
  }
  if (go && reply.state === 'off') openAiSheet()
  redraw('strip')
}

function changedLineRange(path: string): { from: number; to: number } | undefined {
  const file = pageState.analysis && filesByPath(pageState.analysis).get(path)
  return file ? rangeToExplain(file.hunks) : undefined
}

/** The engine explains at most this many lines at once. */
const MOST_LINES = 401

/** Returns the range of new lines in a diff. If it is too long, returns the part with the most additions. */
export function rangeToExplain(hunks: readonly DiffHunk[]): { from: number; to: number } | undefined {
  const lines = hunks.flatMap((hunk) =>
    hunk.lines.flatMap(({ t, newNo }) => (newNo ? { newNo, isNew: t === '+' } : [])),
  )
  const reachOf = (from: number) => lines.filter(({ newNo }) => newNo >= from && newNo < from + MOST_LINES)
  const parts = hunks.flatMap((hunk) => {
    const from = hunk.lines.find(({ newNo }) => newNo)?.newNo
    return from ? [reachOf(from)] : []
  })
  const news = parts.map((part) => part.filter(({ isNew }) => isNew).length)
  const best = parts[news.indexOf(Math.max(...news))]
  return best && { from: best[0]!.newNo, to: best.at(-1)!.newNo }
}
