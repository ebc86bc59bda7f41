import type { Analysis } from '../../../common/records/analysis.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import type { RiskCite } from '../../../common/records/risks.ts'
import type { ChangeContext } from '../../agents/transcripts/change-context.ts'
import type { Complete } from '../models/model-client.ts'
import type { ModelSettings } from '../models/model-settings.ts'

/** Gathers what was said about a change. It starts `gh` and git, so only what has to be written calls it. */
export type ContextFn = () => Promise<ChangeContext>

/** For those who only look at what is written. */
export const NO_CONTEXT: ContextFn = async () => ({ commits: '', prBody: '', chat: '', touched: new Map() })

/** What every writer of a change's texts is handed. */
export interface WriteOptions {
  /** The repository's path: the last part of it names the folder of what was written. */
  repo: string
  worktree: string
  analysis: Analysis
  settings: ModelSettings
  context: ContextFn
  /** Another way to ask a model than the model client. */
  complete?: Complete
}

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
