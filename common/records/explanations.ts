import type { AiErrorState, AiOffState } from './ai.ts'
import type { WhySource } from './story.ts'

/** An explanation of one file's change, or of the whole change. Line numbers are those after the change. */
export interface Explanation {
  /** Null for the whole change. */
  file: string | null
  /** The edits and their effects; at most 6. */
  points: { text: string; line?: number }[]
  /** How the change relates to other changed files; at most 6. */
  connects: { text: string; files: string[] }[]
  /** Points worth checking; at most 3. */
  check: { text: string; line?: number }[]
  /** Quotes that explain the reason for the change; at most 3. */
  sources: WhySource[]
  /** The number of items dropped because they mention code that isn't in the diffs. */
  leftOut: number
  model: string
  /** When it was written, in milliseconds. */
  at: number
  /** Written for an earlier diff. */
  stale?: true
}

/** How the change affects the unchanged files that use it. */
export interface ImpactLines {
  /** Sentences by file path. Files that aren't worth one are absent. */
  lines: Record<string, string>
  /** The number of files whose sentence isn't written yet. */
  missing: number
}

/** The reason why some lines, or a whole file, are part of the change. */
export interface WhyAnswer {
  text: string
  /** Empty if no model was used, for example because the file contains secrets. */
  model: string
  /** When it was written, in milliseconds. */
  at: number
}

/** The reply of `/api/explain` while AI is on. */
export type ExplainReply = { state: 'ready'; explanation: Explanation } | { state: 'none' } | AiErrorState

/** The reply of `/api/impacts`. `lines` has the sentences written so far, and is empty while AI is off. */
export type ImpactsReply = ({ state: 'ready' | 'working' } | AiErrorState | AiOffState) & Pick<ImpactLines, 'lines'>

/** The reply of `/api/why` while AI is on. */
export type WhyReply = { state: 'ready'; answer: WhyAnswer } | { state: 'none' } | AiErrorState
