import { perAnalysis } from '../../core/state/per-analysis.ts'
import { redraw, redrawPane } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { grouped } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { lineCount } from '../../text/highlight.ts'
import { diffState } from '../model/state.ts'
import { loadFileLines, whileOpen } from '../model/worktree-files.ts'
import { MORE_LINES_STEP } from './rows.ts'

/** Shows hidden lines around the hunks, at most 1,000 at once. */
export async function showMoreLines(path: string, from: number, to: number): Promise<void> {
  const lines = await whileOpen(pageState.openId, loadFileLines(path)).catch(() => {
    toast("Couldn't load the rest of this file")
  })
  if (!lines) return
  const { shownLines, diffCursors } = diffState
  const opened = shownLines.get(path) ?? new Set()
  shownLines.set(path, opened)
  const first = Math.max(1, from)
  const wanted = Math.min(to, lineCount(lines))
  const last = Math.min(wanted, first + MORE_LINES_STEP - 1)
  for (let line = first; line <= last; line++) opened.add(line)
  if (last < wanted) toast(`Showed ${grouped(MORE_LINES_STEP)} lines · open the file in your editor for the rest`)
  // The lines replace the bar that the cursor was on. Continue at the first one.
  if (first <= last && diffCursors.get(path) === `x:${first}`) diffCursors.set(path, `l:${first}`)
  redrawPane()
}

/** Paths of the requested files. */
const asked = perAnalysis(() => new Set<string>())

/**
 * Loads a file's lines and redraws the pane. A failed request is repeated at the next redraw, or, for `opened` lines,
 * after the next analysis.
 */
export function fetchLines(path: string, { opened, route }: { opened: boolean; route?: 'source' }): void {
  const { analysis, openId } = pageState
  if (!analysis) return
  const paths = asked(analysis)
  if (paths.has(path)) return
  paths.add(path)
  whileOpen(openId, loadFileLines(path, route)).then(
    (lines) => {
      paths.delete(path)
      if (lines) redraw('pane')
    },
    () => opened || paths.delete(path),
  )
}
