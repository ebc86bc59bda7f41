import type { AiErrorState } from './ai.ts'
import type { DiffHunk } from './diff.ts'

/** A change too big for one walkthrough, split by what its parts do. */
export interface WalkPlan {
  /** In reading order. */
  parts: WalkPart[]
  /** Files in no part: only their imports, formatting or comments changed. */
  smallEdits: string[]
  model: string
  /** When it was written, in milliseconds. */
  at: number
}

export interface WalkPart {
  title: string
  /** One sentence; may be empty. */
  goal: string
  files: string[]
}

/** A guided tour through every changed area of a change, or of one part of it. */
export interface Walkthrough {
  intro: string
  steps: WalkStep[]
  outro?: string
  /** Texts that name code which the diffs don't have. */
  leftOut: number
  model: string
  /** When it was written, in milliseconds. */
  at: number
  /** Written for an earlier diff, which the steps' hunks then refer to. */
  stale?: true
}

/** One or a few areas of a single file. */
export interface WalkStep {
  file: string
  /** Positions in the file's list of hunks: the change's, or in a comment walk those of its `diffs`. */
  hunks: number[]
  /** Empty for areas the model passed over. */
  text: string
  /** Questions a reviewer may want to ask; at most 2. */
  asks?: string[]
  /** Made of areas the model passed over. */
  extra?: true
  /** Added by the reviewer, or narrated at their wish. */
  user?: true
  /** First and last line of a step the reviewer added. */
  lines?: [from: number, to: number]
}

/** A walkthrough of what an agent changed in one answer to a comment. */
export interface CommentWalk extends Walkthrough {
  /** The answer's own edits. */
  diffs: { path: string; hunks: DiffHunk[] }[]
  /** Those of its files that were edited again since. */
  changedAgain: string[]
}

/** One written comment walk, as a change lists them. */
export interface CommentWalkEntry {
  /** The comment's id. */
  id: string
  /** The time of the agent's answer, as its turn has it. */
  at: string
  /** Where the comment stands, when it is about a file. */
  file?: string
  line?: number
  /** The beginning of the comment. */
  text: string
  /** The agent's name. */
  agent: string
  /** How many steps it has. */
  steps: number
}

/** The reviewer's edit of a walkthrough, sent to `/api/walkthrough/edit`. `part` is absent for the whole change's. */
export type WalkEdit =
  /** `index` is where the new step goes. */
  | { op: 'add'; index: number; step: Pick<WalkStep, 'file' | 'hunks' | 'text' | 'lines'>; part?: number }
  /** Takes out only steps that the reviewer added or narrated. */
  | { op: 'remove'; index: number; part?: number }
  | { op: 'narrate'; index: number; step: Pick<WalkStep, 'text'>; part?: number }

/** The answer to a `WalkEdit`. */
export interface WalkEditReply {
  ok: true
  walkthrough: Walkthrough
}

/** The answer of `/api/walk-plan` while AI is on; "small" when one walkthrough holds the change. */
export type WalkPlanReply = { state: 'ready'; plan: WalkPlan } | { state: 'small' | 'working' | 'none' } | AiErrorState

/** The answer of `/api/walkthrough` while AI is on; "working" brings what is written so far. */
export type WalkthroughReply =
  | { state: 'ready'; walkthrough: Walkthrough }
  | { state: 'working'; walkthrough?: Walkthrough }
  | { state: 'none' }
  | AiErrorState

/** The answer of `/api/comment-walk` while AI is on; "missing" when the files' snapshots are gone. */
export type CommentWalkReply =
  | { state: 'ready'; walkthrough: CommentWalk }
  | { state: 'working'; walkthrough?: CommentWalk }
  | { state: 'none' | 'missing' }
  | AiErrorState

/** The answer of `/api/comment-walks`. */
export interface CommentWalksReply {
  /** Newest first. */
  walks: CommentWalkEntry[]
}
