import { lastAgentTurn } from '../../common/last-agent-turn.ts'
import { oncePer } from '../../common/once.ts'
import type {
  Comment,
  CommentRequest,
  CommentSource,
  CommentTarget,
  CommentTurn,
  Image,
} from '../../common/records/comments.ts'

// All functions return new comments instead of modifying them, because the shared list is frozen.

/** A comment by the user or the engine. */
export interface NewComment extends Pick<CommentRequest, 'text' | 'target' | 'to' | 'urgent'> {
  source?: CommentSource
}

/** Something that an agent shows without being asked. */
export interface NewShare {
  text: string
  images?: Image[]
  target?: CommentTarget
  /** The agent's display name. */
  name?: string
  /** Defaults to the current time. */
  at?: string
}

export interface CommentPatch {
  status?: Comment['status']
  /** An agent's note on what it did. */
  note?: string
  /** Defaults to the user. */
  by?: 'you' | 'agent'
  images?: Image[]
  seen?: boolean
  urgent?: boolean
}

export interface Reply extends Pick<CommentTurn, 'by' | 'text' | 'images'> {}

const WHOLE_CHANGE = { label: 'This change' }

/**
 * Whether the agent has answered after `since` (ISO 8601), and after the user last looked at it or settled its
 * question.
 */
export function hasUnseenAnswer(comment: Comment, since: string): boolean {
  const { seenAt = '', source } = comment
  const settled = source?.kind === 'ask' ? (source.answered ?? source.dismissed) : undefined
  const last = lastAgentTurn(comment)
  return !!last && [since, seenAt, settled?.at ?? ''].every((at) => last.at > at)
}

export function agentSpokeLast({ turns }: Comment): boolean {
  return turns?.at(-1)?.by === 'agent'
}

/** Whether the agent has replied since the comment was last claimed. */
export function isAnswered(comment: Comment): boolean {
  const last = lastAgentTurn(comment)
  return !!comment.delivered && !!last && last.at >= comment.delivered.at
}

/** Returns when the user last wrote something on the comment, in milliseconds. */
export function lastAsked({ createdAt, turns = [] }: Comment): number {
  const times = turns.filter((turn) => turn.by === 'you').map((turn) => turn.at)
  return Math.max(...[createdAt, ...times].map((time) => Date.parse(time) || 0))
}

/** Returns the kind of place that a comment refers to, for usage statistics. */
export function targetKind({ source, target }: Comment): 'message' | 'line' | 'file' | 'map' | 'change' {
  if (source?.kind === 'message') return 'message'
  if (target.line) return 'line'
  if (target.file) return 'file'
  return target.nodeId ? 'map' : 'change'
}

/**
 * Memoizes a search in a list of comments if the list is frozen. Timers run these searches for every worktree each
 * second.
 */
export function oncePerList<T>(find: (comments: readonly Comment[]) => T): (comments: readonly Comment[]) => T {
  const known = oncePer(find)
  return (comments) => (Object.isFrozen(comments) ? known(comments) : find(comments))
}

export function newComment(id: string, { text, target, to, source, urgent }: NewComment, now: string): Comment {
  if (!text.trim()) throw new Error('empty comment')
  return {
    id,
    text: text.trim(),
    target: target ?? {},
    status: 'open',
    createdAt: now,
    ...(to && { to }),
    ...(source && { source }),
    ...(urgent && { urgent }),
  }
}

export function newShare(id: string, share: NewShare, now: string): Comment {
  const text = share.text.trim()
  if (!text && !share.images?.length) throw new Error('nothing to share')
  return byAgent(id, text, { kind: 'share' }, { ...share, at: share.at ?? now })
}

/** Creates a comment that starts with an agent. It is resolved from the start, since no agent has to answer it. */
export function byAgent(
  id: string,
  text: string,
  source: CommentSource,
  { target = WHOLE_CHANGE, name, at, images }: Omit<NewShare, 'text'> & { at: string },
): Comment {
  return {
    id,
    text,
    target,
    status: 'resolved',
    resolvedAt: at,
    resolvedBy: 'agent',
    createdAt: at,
    source,
    turns: [agentTurn('message', name, text, at, images)],
  }
}

export function updated(comment: Comment, patch: CommentPatch, now: string): Comment {
  let next = comment
  if (patch.status === 'resolved') next = resolved(next, patch, now)
  if (patch.status === 'open') next = reopened(next)
  if (patch.seen) next = { ...next, seenAt: now }
  if (patch.urgent !== undefined) next = { ...next, urgent: patch.urgent || undefined }
  // Release it, so that it is claimed again and interrupts the agent.
  return patch.urgent && next.delivered && !isAnswered(next) ? { ...next, ...WAITING } : next
}

/** The members of a comment that waits to be claimed. */
export const WAITING = { delivered: undefined, baseline: undefined }
export const UNRESOLVED = { status: 'open', resolvedAt: undefined, resolvedBy: undefined } as const

function resolved(comment: Comment, { by = 'you', note = '', images }: CommentPatch, now: string): Comment {
  const next: Comment = { ...comment, status: 'resolved', resolvedAt: now, resolvedBy: by }
  if (by === 'you') return next
  return withTurn(next, agentTurn('resolve', comment.delivered?.name, note.trim(), now, images))
}

function reopened(comment: Comment): Comment {
  return { ...comment, ...UNRESOLVED, to: lastingAddress(comment), delivered: undefined }
}

/** Returns the address for the next delivery. A request for a new conversation is fulfilled once that has started. */
function lastingAddress({ to, delivered }: Comment): string | undefined {
  return delivered && to?.startsWith('new:') ? undefined : to
}

/** Adds a reply. If it is from the user, the comment waits again, for the same conversation as before. */
export function replied(comment: Comment, { by, text, images }: Reply, now: string): Comment {
  const said = text.trim()
  if (!said) throw new Error('empty reply')
  if (by === 'agent') return withTurn(comment, agentTurn('reply', comment.delivered?.name, said, now, images))
  const had = comment.delivered?.to
  const to = lastingAddress(comment) ?? (had?.startsWith('new:') ? undefined : had)
  return withTurn({ ...reopened(comment), to, seenAt: now }, { by, text: said, at: now, kind: 'message' })
}

/** Returns the comments with unseen answers, marked as seen. */
export function markedSeen(comments: readonly Comment[], now: string): Comment[] {
  return comments.filter((comment) => hasUnseenAnswer(comment, '')).map((comment) => ({ ...comment, seenAt: now }))
}

function agentTurn(
  kind: CommentTurn['kind'],
  name: string | undefined,
  text: string,
  at: string,
  images: Image[] = [],
): CommentTurn {
  return { by: 'agent', ...(name && { name }), text, at, kind, ...(images.length > 0 && { images }) }
}

function withTurn(comment: Comment, turn: CommentTurn): Comment {
  return { ...comment, turns: [...(comment.turns ?? []), turn] }
}
