import type { DiffLine } from '../../../common/records/diff.ts'
import type { LineState } from '../../text/highlight.ts'

/** A stretch of a file's diff, before it is markup. */
export type DiffPart = LinesPart | HeaderPart | BarPart

/** Lines that follow each other. */
export interface LinesPart {
  kind: 'lines'
  lines: readonly DiffLine[]
  /** Where the colours of the lines above lead. */
  state: LineState
  /** Their hunk's position; -1 for lines of the file that were opened around the hunks. */
  hunk: number
}

/** The header of a hunk with lines left out above. */
export interface HeaderPart {
  kind: 'header'
  hunk: number
  text: string
}

/** Stands for hidden lines. */
export interface BarPart {
  kind: 'bar'
  /** "x:" and the first hidden line's number, or "x:del" for the rest of a deleted file. */
  key: string
  buttons: readonly BarButton[]
}

export interface BarButton {
  label: string
  title?: string
  /** The lines that it shows; absent on the bar of a deleted file. */
  lines?: readonly [from: number, to: number]
}
