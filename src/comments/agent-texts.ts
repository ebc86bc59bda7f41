import type { Comment } from '../../common/records/comments.ts'
import type { PageInfo } from '../../common/records/page-notes.ts'
import type { ReviewInfo } from '../../common/records/reviews.ts'

/** What a new conversation is told of work that somebody else did. */
export interface Pickup {
  review?: ReviewInfo
  branch?: string
  base?: string
  /** The pull request's address. */
  url?: string
}

export interface DeliveryOptions {
  /** The worktree the comments were left on, when the agent now works in another folder. */
  elsewhere?: string
  /** The text of `pickupIntro`. */
  pickup?: string
}

/** What an agent gets with its step, in a background run, or in a new conversation. */
export function deliveryPrompt(_comments: readonly Comment[], _options: DeliveryOptions = {}): string {
  return ''
}

/** The only form in which Codex takes answers to its own questions; undefined unless all comments are such answers. */
export function questionReply(_comments: readonly Comment[]): string | undefined {
  return undefined
}

/** The short text for places where the person reads along. */
export function reviewMessage(_comments: readonly Comment[], _elsewhere?: string): string {
  return ''
}

/** One comment with its conversation. */
export function item(_comment: Comment): string {
  return ''
}

/** The open comments that an agent owes an answer to, as `REVIEW.md` holds them. */
export function toPrompt(_comments: readonly Comment[]): string {
  return ''
}

export function pageData(_page: PageInfo): string[] {
  return []
}

/** Opens a conversation on work that the agent didn't do itself. */
export function pickupIntro(_pickup: Pickup): string {
  return ''
}

/** Said once a session. */
export function browserHint(): string {
  return ''
}
