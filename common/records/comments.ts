import type { WakeableKind } from '../agent-kinds.ts'
import type { PageInfo } from './page-notes.ts'
import type { RiskKind } from './risks.ts'

/**
 * A comment with its replies, as stored in the worktree's comment file. Times are ISO 8601 in UTC with milliseconds, so
 * they can be compared as strings. Times from an agent's transcript are kept unchanged.
 */
export interface Comment {
  /** 6 hexadecimal digits. */
  id: string
  text: string
  /** Empty if the comment isn't about a place. */
  target: CommentTarget
  /** Questions and messages from agents start as "resolved", since no agent has to answer them. */
  status: 'open' | 'resolved'
  createdAt: string
  /**
   * The `AgentSession` key of the recipient, or "new:" and an agent kind to start a conversation. Absent: any agent of
   * the worktree may take the comment.
   */
  to?: string
  /** Where the comment comes from. Absent for a plain comment on code or on the map. */
  source?: CommentSource
  /** Claimed before the other comments. */
  urgent?: true
  /** The latest claim; absent while the comment is waiting. */
  delivered?: Delivery
  /**
   * The changed files when the comment was claimed or last answered. The files that the next answer changes are found
   * by comparison. After an answer, this is the name of a snapshot instead, to keep the comment file small.
   */
  baseline?: WorktreeState | string
  resolvedAt?: string
  resolvedBy?: 'you' | 'agent'
  /** When the user last looked at the agent's answers. */
  seenAt?: string
  /** The replies, oldest first. */
  turns?: CommentTurn[]
  /** The agent's messages while it worked on the comment, oldest first; at most 40. */
  progress?: ProgressLine[]
  /** The note's image, on comments created from page notes. */
  images?: Image[]
  /** The user hasn't seen the agent's latest answer. Only set in the engine's replies, never stored. */
  unseen?: true
}

export interface CommentTarget {
  /** The place in words, such as "This change", the label of a map node, or a page element. */
  label?: string
  /** Relative to the worktree's top folder. */
  file?: string
  /** Starts at 1. */
  line?: number
  /** The last line of a selection. */
  endLine?: number
  code?: string
  nodeId?: string
}

export type CommentSource =
  /**
   * A question about an explanation. `file` is null for the explanation of the whole change; `checks` are the points it
   * lists as worth checking.
   */
  | { kind: 'explain'; file: string | null; checks: string[] }
  /** A message about the change as a whole. */
  | { kind: 'message' }
  /** A request to fix a risk. */
  | { kind: 'risk'; key: string; headline: string; about: RiskKind }
  /** Something that an agent shared without being asked. */
  | { kind: 'share' }
  /**
   * A page note. Notes that were sent together have the same `batch`; `shot` is the absolute path of the image in the
   * worktree.
   */
  | { kind: 'page'; page: PageInfo; batch: string; shot?: string }
  | AskSource

export interface AskSource {
  kind: 'ask'
  questions: Question[]
  /** How the agent asked: with the Quillo command, or with its own question tool. */
  via: 'cli' | WakeableKind
  /** The id of the agent's tool call, for questions found in its transcript. */
  callId?: string
  /** The user's answers on the page, one for each question. */
  answers?: string[]
  /**
   * Answered in the agent's own interface. `typed`: with a message to the agent. An empty `text` means closed without
   * an answer.
   */
  answered?: { at: string; text: string; typed?: true }
  dismissed?: { at: string }
}

export interface Question {
  text: string
  /** A short title. */
  header?: string
  /** The user may select several options. */
  multi?: true
  /** Empty for a question that is answered with text. */
  options: { label: string; description?: string }[]
}

/** Which agent has claimed a comment, and how the comment was delivered. */
export interface Delivery {
  /** The `AgentSession` key, or "new:" and an agent kind if a conversation was started for the comment. */
  to: string
  name: string
  at: string
  via: 'end of step' | 'next message' | 'while working' | 'sent now' | 'sent automatically'
}

export interface CommentTurn {
  by: 'agent' | 'you'
  name?: string
  /** Empty if the comment was resolved without a note. */
  text: string
  /** Identifies the reply within its comment. */
  at: string
  /** An agent's "reply" keeps the comment open. A "message" is the user's, or an agent's shared message or question. */
  kind: 'resolve' | 'reply' | 'message'
  images?: Image[]
  /** The files that this answer changed. Absent until they are determined. */
  changes?: ChangedFile[]
  /** The changed files before and after the answer. */
  span?: { from: WorktreeState; to: WorktreeState }
}

export interface ChangedFile {
  file: string
  added: number
  removed: number
}

export interface ProgressLine {
  at: string
  /** At most 600 characters. */
  text: string
}

/** An attached image or video. The file is `<hash>.<ext>` in the assets of the state folder. */
export interface Image {
  /** The first 32 hexadecimal digits of the file's SHA-256. */
  hash: string
  ext: 'png' | 'jpg' | 'jpeg' | 'webp' | 'gif' | 'mp4' | 'webm' | 'mov' | 'm4v'
  /** The original file name. */
  name: string
  /** In pixels. Either both are set or neither; never for videos. */
  w?: number
  h?: number
  /** At most 80 characters. */
  caption?: string
}

/** SHA-1 of the content by file path; empty for a missing file. The content is in the snapshots of the state folder. */
export type WorktreeState = Record<string, string>

export interface CommentRequest {
  text: string
  target?: CommentTarget
  /** As in `Comment`. */
  to?: string
  source?: Extract<CommentSource, { kind: 'explain' | 'message' | 'risk' }>
  urgent?: true
  /** Starts a new conversation with this agent for the comment. */
  start?: WakeableKind
}

/** The reply to a `CommentRequest`. */
export interface AddedComment extends Comment {
  /** A new conversation is already running. It gets the comment after its first run. */
  queued?: true
}
