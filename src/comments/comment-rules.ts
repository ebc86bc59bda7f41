import { lastAgentTurn } from '../../common/last-agent-turn.ts'
import type {
  Comment,
  CommentRequest,
  CommentSource,
  CommentTarget,
  CommentTurn,
  Image,
} from '../../common/records/comments.ts'
import { oncePer } from '../base/once.ts'

// Everything here takes comments as they are and gives new ones: the list that is read is shared, and frozen.

/** What the reviewer or the engine adds. */
export interface NewComment extends Pick<CommentRequest, 'text' | 'target' | 'to' | 'urgent'> {
  source?: CommentSource
}

/** What an agent shows unasked. */
export interface NewShare {
  text: string
  images?: Image[]
  target?: CommentTarget
  /** The agent's display name. */
  name?: string
  /** Now, when left out. */
  at?: string
}

export interface CommentPatch {
  status?: Comment['status']
  /** An agent's word on what it did. */
  note?: string
  /** The reviewer, when left out. */
  by?: 'you' | 'agent'
  images?: Image[]
  seen?: boolean
  urgent?: boolean
}

export interface Reply extends Pick<CommentTurn, 'by' | 'text' | 'images'> {}

const WHOLE_CHANGE = { label: 'This change' }

/** The agent said something after `since` (ISO 8601), and after the reviewer last looked or settled its question. */
export function hasUnseenAnswer(comment: Comment, since: string): boolean {
  const { seenAt = '', source } = comment
  const settled = source?.kind === 'ask' ? (source.answered ?? source.dismissed) : undefined
  const last = lastAgentTurn(comment)
  return !!last && [since, seenAt, settled?.at ?? ''].every((at) => last.at > at)
}

/** The next move is the reviewer's. */
export function agentSpokeLast({ turns }: Comment): boolean {
  return turns?.at(-1)?.by === 'agent'
}

/** The agent said something since the comment was last claimed for it. */
export function isAnswered(comment: Comment): boolean {
  const last = lastAgentTurn(comment)
  return !!comment.delivered && !!last && last.at >= comment.delivered.at
}

/** When the reviewer last wrote on it, in milliseconds. */
export function lastAsked({ createdAt, turns = [] }: Comment): number {
  const times = turns.filter((turn) => turn.by === 'you').map((turn) => turn.at)
  return Math.max(...[createdAt, ...times].map((time) => Date.parse(time) || 0))
}

/** What kind of place it points at, for counting. */
export function targetKind({ source, target }: Comment): 'message' | 'line' | 'file' | 'map' | 'change' {
  if (source?.kind === 'message') return 'message'
  if (target.line) return 'line'
  if (target.file) return 'file'
  return target.nodeId ? 'map' : 'change'
}

/**
 * What is found in a list of comments. The timers ask for it in every worktree each second, so a list that is frozen is looked
 * through once.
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

/** What an agent began. Resolved from the start: no agent owes an answer to it. */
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

/** The comment after a request to resolve or reopen it, to mark it seen, or to do it first. */
export function updated(comment: Comment, patch: CommentPatch, now: string): Comment {
  let next = comment
  if (patch.status === 'resolved') next = resolved(next, patch, now)
  if (patch.status === 'open') next = reopened(next)
  if (patch.seen) next = { ...next, seenAt: now }
  if (patch.urgent !== undefined) next = { ...next, urgent: patch.urgent || undefined }
  // Claimed again, it comes before whatever the agent is doing.
  return patch.urgent && next.delivered && !isAnswered(next) ? { ...next, ...WAITING } : next
}

/** What a comment has that waits to be claimed. */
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

/** Whom a comment is for. One that asked for a new conversation is for nobody in particular once that was started. */
function lastingAddress({ to, delivered }: Comment): string | undefined {
  return delivered && to?.startsWith('new:') ? undefined : to
}

/** The comment with another turn; the reviewer's has it wait again, for the session that had it. */
export function replied(comment: Comment, { by, text, images }: Reply, now: string): Comment {
  const said = text.trim()
  if (!said) throw new Error('empty reply')
  if (by === 'agent') return withTurn(comment, agentTurn('reply', comment.delivered?.name, said, now, images))
  const had = comment.delivered?.to
  const to = lastingAddress(comment) ?? (had?.startsWith('new:') ? undefined : had)
  return withTurn({ ...reopened(comment), to, seenAt: now }, { by, text: said, at: now, kind: 'message' })
}

/** Those of the comments that have an answer the reviewer hadn't seen, now marked as seen. */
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
