import type { AiErrorState } from './ai.ts'
import type { DiffHunk } from './diff.ts'

/** The parts of a change that is too large for a single walkthrough. */
export interface WalkPlan {
  /** In reading order. */
  parts: WalkPart[]
  /** Files in no part, because only their imports, formatting or comments have changed. */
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

/** A guided tour through all edits of a change, or of one part of it. */
export interface Walkthrough {
  intro: string
  steps: WalkStep[]
  outro?: string
  /** The number of texts dropped because they mention code that isn't in the diffs. */
  leftOut: number
  model: string
  /** When it was written, in milliseconds. */
  at: number
  /** Written for an earlier diff, to which the `hunks` of the steps refer. */
  stale?: true
}

/** One or more hunks of a single file. */
export interface WalkStep {
  file: string
  /** Indexes in the file's list of hunks: those of the change, or of `diffs` in a comment's walkthrough. */
  hunks: number[]
  /** Empty if the model has skipped these hunks. */
  text: string
  /** Questions that the user may want to ask; at most 2. */
  asks?: string[]
  /** Contains hunks that the model has skipped. */
  extra?: true
  /** Added by the user, or written at the user's request. */
  user?: true
  /** The first and last line of a step that the user added. */
  lines?: [from: number, to: number]
}

/** A walkthrough of an agent's answer to a comment. */
export interface CommentWalk extends Walkthrough {
  /** The edits of that answer only. */
  diffs: { path: string; hunks: DiffHunk[] }[]
  /** Files of the answer that have been edited again since. */
  changedAgain: string[]
}

/** A walkthrough in a change's list of `CommentWalk`s. */
export interface CommentWalkEntry {
  /** The comment's id. */
  id: string
  /** The time of the agent's answer, equal to `at` of its `CommentTurn`. */
  at: string
  /** The place of the comment, if it is about a file. */
  file?: string
  line?: number
  /** The beginning of the comment. */
  text: string
  agent: string
  steps: number
}

/** The user's edit of a walkthrough: the body of `/api/walkthrough/edit`. `part` is absent for the whole change. */
export type WalkEdit =
  /** `index` is the position of the new step. */
  | { op: 'add'; index: number; step: Pick<WalkStep, 'file' | 'hunks' | 'text' | 'lines'>; part?: number }
  /** Only removes steps that have `user`. */
  | { op: 'remove'; index: number; part?: number }
  | { op: 'narrate'; index: number; step: Pick<WalkStep, 'text'>; part?: number }

export interface WalkEditReply {
  ok: true
  walkthrough: Walkthrough
}

/** The reply of `/api/walk-plan` while AI is on. "small": the change needs only one walkthrough. */
export type WalkPlanReply = { state: 'ready'; plan: WalkPlan } | { state: 'small' | 'working' | 'none' } | AiErrorState

/** The reply of `/api/walkthrough` while AI is on. "working" includes the steps written so far. */
export type WalkthroughReply =
  | { state: 'ready'; walkthrough: Walkthrough }
  | { state: 'working'; walkthrough?: Walkthrough }
  | { state: 'none' }
  | AiErrorState

/** The reply of `/api/comment-walk` while AI is on. "missing": the snapshots of the files were deleted. */
export type CommentWalkReply =
  | { state: 'ready'; walkthrough: CommentWalk }
  | { state: 'working'; walkthrough?: CommentWalk }
  | { state: 'none' | 'missing' }
  | AiErrorState

/** The reply of `/api/comment-walks`. */
export interface CommentWalksReply {
  /** Newest first. */
  walks: CommentWalkEntry[]
}
