import type { DiffLine } from '../../../common/records/diff.ts'
import type { RiskCite } from '../../../common/records/risks.ts'

/** A hunk of a change. Its index in a prompt's list of areas is the number in its mark, "[H<n>]". */
export interface Area {
  file: string
  /** Index in the file's list of hunks. */
  hunk: number
}

/** Parses an area's mark as models repeat it: "[H3]", "H3", "h3" or 3. */
export function areaNumber(mark: unknown): number | undefined {
  const digits = /^(?:\[?H)?(\d+)\]?$/i.exec(String(mark).trim())?.[1]
  return digits === undefined ? undefined : Number(digits)
}

/** The trimmed text of each numbered line that a model was shown, by `citeKey`. */
export type LinesSent = Map<string, string>

/** Formats a line reference: "src/a.ts:12", or "src/a.ts:(9)" for the old number of a removed line. */
export function citeKey({ file, line, old }: RiskCite): string {
  return old ? `${file}:(${line})` : `${file}:${line}`
}

export const citeOf = (file: string, { t, oldNo = 0, newNo = 0 }: DiffLine): RiskCite =>
  t === '-' ? { file, line: oldNo, old: true } : { file, line: newNo }
