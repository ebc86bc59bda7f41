import type { DiffLine } from '../../../common/records/diff.ts'
import type { RiskCite } from '../../../common/records/risks.ts'

/** One hunk of a change; its place in a prompt's list of areas is the n of its mark, "[H<n>]". */
export interface Area {
  file: string
  /** Position in the file's list of hunks. */
  hunk: number
}

/** The n of an area's mark as a model repeats it: "[H3]", "H3", "h3" or 3. */
export function areaNumber(mark: unknown): number | undefined {
  const digits = /^(?:\[?H)?(\d+)\]?$/i.exec(String(mark).trim())?.[1]
  return digits === undefined ? undefined : Number(digits)
}

/** The text, trimmed, of every numbered line that a model was shown, by its cite form. */
export type LinesSent = Map<string, string>

/** How a prompt names a line, and how it is looked up: "src/a.ts:12", and "src/a.ts:(9)" for a removed line's old number. */
export function citeKey({ file, line, old }: RiskCite): string {
  return old ? `${file}:(${line})` : `${file}:${line}`
}

/** A line of a file's diff as it is cited: a removed one by its old number. */
export const citeOf = (file: string, { t, oldNo = 0, newNo = 0 }: DiffLine): RiskCite =>
  t === '-' ? { file, line: oldNo, old: true } : { file, line: newNo }
