import type { RiskCite } from '../../../common/records/risks.ts'
import type { ChangeContext } from '../../agents/transcripts/change-context.ts'

/** Gathers what was said about a change. It starts `gh` and git, so only what has to be written calls it. */
export type ContextFn = () => Promise<ChangeContext>

/** One hunk of a change; its place in a prompt's list of areas is the n of its mark, "[H<n>]". */
export interface Area {
  file: string
  /** Position in the file's list of hunks. */
  hunk: number
}

/** The text, trimmed, of every numbered line that a model was shown, by its cite form. */
export type LinesSent = Map<string, string>

/** How a prompt names a line, and how it is looked up: "src/a.ts:12", and "src/a.ts:(9)" for a removed line's old number. */
export function citeKey({ file, line, old }: RiskCite): string {
  return old ? `${file}:(${line})` : `${file}:${line}`
}
