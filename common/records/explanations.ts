import type { AiErrorState, AiOffState } from './ai.ts'
import type { WhySource } from './story.ts'

/** What a reviewer should know of one file's change, or of the whole change. Lines are those after the change. */
export interface Explanation {
  /** Null for the whole change. */
  file: string | null
  /** What changed and what it does; at most 6. */
  points: { text: string; line?: number }[]
  /** How it fits with other changed files, which `files` names; at most 6. */
  connects: { text: string; files: string[] }[]
  /** What deserves a closer look; at most 3. */
  check: { text: string; line?: number }[]
  /** Where the reason is written; at most 3. */
  sources: WhySource[]
  /** Items dropped because they name code that the diffs don't have. */
  leftOut: number
  model: string
  /** When it was written, in milliseconds. */
  at: number
  /** Written for an earlier diff. */
  stale?: true
}

/** What the change means for unchanged files that use it. */
export interface ImpactLines {
  /** File path to one sentence; files without anything to say are absent. */
  lines: Record<string, string>
  /** Files whose sentence is still to be written. */
  missing: number
}

/** Why some lines, or a whole file, are part of the change. */
export interface WhyAnswer {
  text: string
  /** Empty when no model was asked, as for files that hold secrets. */
  model: string
  /** When it was written, in milliseconds. */
  at: number
}

/** The answer of `/api/explain` while AI is on. */
export type ExplainReply = { state: 'ready'; explanation: Explanation } | { state: 'none' } | AiErrorState

/** The answer of `/api/impacts`: in every state with the lines there are, none while AI is off. */
export type ImpactsReply = ({ state: 'ready' | 'working' } | AiErrorState | AiOffState) & Pick<ImpactLines, 'lines'>

/** The answer of `/api/why` while AI is on. */
export type WhyReply = { state: 'ready'; answer: WhyAnswer } | { state: 'none' } | AiErrorState
