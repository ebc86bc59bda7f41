import type { DiffLine } from '../../../common/records/diff.ts'
import type { LineState } from '../../text/highlight.ts'

export type DiffPart = LinesPart | HeaderPart | BarPart

export interface LinesPart {
  kind: 'lines'
  lines: readonly DiffLine[]
  /** The highlighter's state before the first line. */
  state: LineState
  /** The hunk's index, or -1 for lines that the user has opened outside of hunks. */
  hunk: number
}

export interface HeaderPart {
  kind: 'header'
  hunk: number
  text: string
}

/** Stands for hidden lines, with buttons to show them. */
export interface BarPart {
  kind: 'bar'
  /** `x:` and the number of the first hidden line, or `x:del` for the rest of a deleted file. */
  key: string
  buttons: readonly BarButton[]
}

export interface BarButton {
  label: string
  title?: string
  /** The lines to show. Undefined for a deleted file. */
  lines?: readonly [from: number, to: number]
}
