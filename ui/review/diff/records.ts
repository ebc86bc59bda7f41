import type { Comment } from '../../../common/records/comments.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import type { Issue, LineState } from '../../core/review-port.ts'

/** One row of a file's diff, before it is markup. */
export type DiffRow = LineRow | HunkRow | BarRow

/** A line of the change, or one of the file around it that was opened. */
export interface LineRow {
  kind: 'line'
  /** "l:" and the new line's number, or "o:" and the old one's. */
  key: string
  line: DiffLine
  /** The number shown. */
  no: number
  /** The line was opened between hunks. */
  opened: boolean
  /** Where the colours of the lines above lead. */
  state: LineState
  /** The characters that an edit changed, up to but not including the second. */
  mark?: readonly [from: number, to: number]
  /** Its hunk's position; -1 for opened lines. */
  hunk: number
  issues: readonly Issue[]
  /** Those made on this very code. */
  comments: readonly Comment[]
}

/** Where a hunk begins. Its header shows only where lines are left out above. */
export interface HunkRow {
  kind: 'hunk'
  hunk: number
  header: string | null
}

/** Stands for hidden lines. */
export interface BarRow {
  kind: 'bar'
  /** "x:" and the first hidden line's number, or "x:del" for the rest of a deleted file. */
  key: string
  /** `from` and `to` as `data-exp` has them; absent on the bar of a deleted file. */
  buttons: readonly { label: string; title?: string; from?: number; to?: number | 'end' }[]
}
