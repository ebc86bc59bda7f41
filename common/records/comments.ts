import type { WakeableKind } from '../agent-kinds.ts'
import type { PageInfo } from './page-notes.ts'
import type { RiskKind } from './risks.ts'

/**
 * One conversation between the reviewer and an agent, as the worktree's comment file keeps it.
 * Its times are ISO 8601 in UTC with milliseconds, so they compare as texts;
 * those found in an agent's transcript stay as the transcript gives them.
 */
export interface Comment {
  /** 6 hexadecimal digits. */
  id: string
  text: string
  /** Empty when the comment points nowhere. */
  target: CommentTarget
  /** What an agent asked or showed begins as "resolved": the agent owes no answer to it. */
  status: 'open' | 'resolved'
  createdAt: string
  /**
   * The `AgentSession` key it is meant for, or "new:" with the kind of agent to start a conversation with.
   * Absent: any agent of the worktree.
   */
  to?: string
  /** What it came from; absent for a plain comment on code or on the map. */
  source?: CommentSource
  /** Claimed before the others. */
  urgent?: true
  /** How it was last claimed for an agent; absent while the comment waits. */
  delivered?: Delivery
  /**
   * The changed files when it was claimed or last answered, which the agent's next answer is measured against. After an answer
   * it is the name of a snapshot that lists them: most comments have their last one by then.
   */
  baseline?: WorktreeState | string
  resolvedAt?: string
  resolvedBy?: 'you' | 'agent'
  /** When the reviewer last looked at the agent's answers. */
  seenAt?: string
  /** What was said after the comment itself, oldest first. */
  turns?: CommentTurn[]
  /** The agent's remarks while it worked on this, oldest first: the last 40. */
  progress?: ProgressLine[]
  /** The note's picture, on comments made from page notes. */
  images?: Image[]
  /** The agent's latest answer is new to the reviewer. Told to the page, never stored. */
  unseen?: true
}

/** The place a comment points at. */
export interface CommentTarget {
  /** The place in words: "This change", a map node's name, a page element. */
  label?: string
  /** Relative to the worktree's top folder. */
  file?: string
  /** From 1. */
  line?: number
  /** The last line, when there are several. */
  endLine?: number
  /** The selected code. */
  code?: string
  /** The map node it was left on. */
  nodeId?: string
}

export type CommentSource =
  /** Asked from the explanation of a file (null: of the change), with what that had flagged. */
  | { kind: 'explain'; file: string | null; checks: string[] }
  /** The reviewer's message about the change as a whole. */
  | { kind: 'message' }
  /** A request to fix a risk. */
  | { kind: 'risk'; key: string; headline: string; about: RiskKind }
  /** Something an agent showed unasked. */
  | { kind: 'share' }
  /** A page note. Notes sent together have one `batch`; `shot` is the absolute path of the picture's copy in the worktree. */
  | { kind: 'page'; page: PageInfo; batch: string; shot?: string }
  | AskSource

/** An agent's questions to the reviewer. */
export interface AskSource {
  kind: 'ask'
  questions: Question[]
  /** How it was asked: with our command, or with the agent's own question tool. */
  via: 'cli' | WakeableKind
  /** The agent's tool call, for questions found in its transcript. */
  callId?: string
  /** The reviewer's answers given here, one a question. */
  answers?: string[]
  /** Settled in the agent's own app or terminal: `typed` by a message to the agent. Closed unanswered if `text` is empty. */
  answered?: { at: string; text: string; typed?: true }
  /** Put away by the reviewer. */
  dismissed?: { at: string }
}

export interface Question {
  text: string
  /** A short title. */
  header?: string
  /** Several options may be chosen. */
  multi?: true
  /** Empty for a question to answer in one's own words. */
  options: { label: string; description?: string }[]
}

/** For which agent a comment was claimed, and how it gets there. */
export interface Delivery {
  /** The `AgentSession` key, or "new:" with the kind of agent for a conversation started for it. */
  to: string
  /** The agent's display name. */
  name: string
  at: string
  via: 'end of step' | 'next message' | 'while working' | 'sent now' | 'sent automatically'
}

export interface CommentTurn {
  by: 'agent' | 'you'
  /** The agent's display name, when known. */
  name?: string
  /** Empty for a resolve without a note. */
  text: string
  /** Also tells the turns of one comment apart. */
  at: string
  /** An agent's "reply" leaves the comment open; a "message" is the reviewer's, or what an agent shared or asked. */
  kind: 'resolve' | 'reply' | 'message'
  images?: Image[]
  /** The files this answer changed; absent until they are measured. */
  changes?: ChangedFile[]
  /** Those files before and after the answer. */
  span?: { from: WorktreeState; to: WorktreeState }
}

/** A file an agent's answer changed, with its line counts. */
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

/** An attached picture or recording. Its bytes lie in the state folder's assets as `<hash>.<ext>`. */
export interface Image {
  /** The first 32 hexadecimal digits of the SHA-256 of its bytes. */
  hash: string
  ext: 'png' | 'jpg' | 'jpeg' | 'webp' | 'gif' | 'mp4' | 'webm' | 'mov' | 'm4v'
  /** The file's name when it was attached. */
  name: string
  /** In pixels: both or neither, and never for a recording. */
  w?: number
  h?: number
  /** At most 80 characters. */
  caption?: string
}

/** File path to the SHA-1 of its content, kept in the state folder's snapshots; empty for a file that isn't there. */
export type WorktreeState = Record<string, string>

/** What the page sends to add a comment. */
export interface CommentRequest {
  text: string
  target?: CommentTarget
  /** As in `Comment`. */
  to?: string
  source?: Extract<CommentSource, { kind: 'explain' | 'message' | 'risk' }>
  urgent?: true
  /** Start a new conversation with this agent for it. */
  start?: WakeableKind
}

/** The answer to a `CommentRequest`. */
export interface AddedComment extends Comment {
  /** The new conversation it asks for is already under way, and gets it when its first run ends. */
  queued?: true
}
