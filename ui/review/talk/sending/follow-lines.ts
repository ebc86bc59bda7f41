import type { Analysis } from '../../../../common/records/analysis.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState } from '../../../core/state/state.ts'
import { movedLines } from '../../model/moved-lines.ts'
import { diffState } from '../../model/state.ts'
import { composerBox, moveDrafts } from './drafts.ts'
import { underWay } from './state.ts'

/**
 * The open change was edited, and is about to be shown anew: what the person writes, has selected and points at stays
 * with its line, wherever that went. What was written about a line that has gone stays at its number.
 */
export function followLines(before: Analysis, after: Analysis): void {
  if (before === after || before.base !== after.base) return
  const moves = new Map<string, (line: number) => number | undefined>()
  const moved = (file: string, line: number): number => {
    const hunksOf = (analysis: Analysis) => filesByPath(analysis).get(file)?.hunks ?? []
    const move = moves.get(file) ?? movedLines(hunksOf(before), hunksOf(after))
    moves.set(file, move)
    return move(line) ?? line
  }
  const { target } = pageState
  const { lineSel } = reviewState
  // What is on its way to the engine is looked for where it was when it has arrived.
  const isSending = underWay.boxes.has(composerBox())
  moveDrafts(moved, underWay.boxes)
  if (target?.file && target.line && !isSending) {
    const { file, line, endLine } = target
    pageState.target = { ...target, line: moved(file, line), ...(endLine && { endLine: moved(file, endLine) }) }
  }
  if (lineSel) {
    const { file, anchor, from, to } = lineSel
    reviewState.lineSel = { file, anchor: moved(file, anchor), from: moved(file, from), to: moved(file, to) }
  }
  const { diffCursors } = diffState
  for (const [file, key] of diffCursors) {
    if (key.startsWith('l:')) diffCursors.set(file, `l:${moved(file, Number(key.slice(2)))}`)
  }
}
