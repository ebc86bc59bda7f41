import { randomBytes } from 'node:crypto'
import type { Comment, Delivery, WorktreeState } from '../../common/records/comments.ts'
import { type ClaimFilter, claimed, readdressed, unclaimed, waitingFor } from './claim-rules.ts'
import { changeComments, removeComment } from './comment-file.ts'
import {
  type CommentPatch,
  isAnswered,
  markedSeen,
  type NewComment,
  type NewShare,
  newComment,
  newShare,
  type Reply,
  replied,
  updated,
} from './comment-rules.ts'
import { type Remark, withProgress } from './progress-rules.ts'
import { answeredByWords, answeredHere, answeredThere, isAsk, type NewAsk, newAsk } from './question-rules.ts'

/** Adds a comment that waits for an agent; throws "empty comment". */
export function add(worktree: string, comment: NewComment): Comment {
  return addOne(worktree, (id) => newComment(id, comment, now()))
}

/** Throws "no comment <id>". */
export function remove(worktree: string, id: string): void {
  if (!removeComment(worktree, id)) throw new Error(`no comment ${id}`)
}

/** Resolves or reopens a comment, marks it seen, or has it done first; throws "no comment <id>". */
export function update(worktree: string, id: string, patch: CommentPatch): Comment {
  return changeOne(worktree, id, (comment) => updated(comment, patch, now()))
}

/** Adds a turn; the reviewer's has the comment wait again. Throws "no comment <id>" and "empty reply". */
export function reply(worktree: string, id: string, turn: Reply): Comment {
  return changeOne(worktree, id, (comment) => replied(comment, turn, now()))
}

/** Marks the agents' answers on these comments as seen, and tells how many were new. */
export function markSeen(worktree: string, ids: readonly string[]): number {
  const listed = (comment: Comment) => ids.includes(comment.id)
  return changeComments(worktree, (comments) => markedSeen(comments.filter(listed), now())).length
}

/** Adds what an agent shows unasked; throws "nothing to share". */
export function share(worktree: string, shown: NewShare): Comment {
  return addOne(worktree, (id) => newShare(id, shown, now()))
}

/** Adds an agent's questions, or gives the comment that the same tool call made before; throws "no question to ask". */
export function ask(worktree: string, asked: NewAsk): Comment {
  return addOne(worktree, (id, comments) => {
    const known = asked.callId && comments.filter(isAsk).find(({ source }) => source.callId === asked.callId)
    return known || newAsk(id, asked, now())
  })
}

/** Puts an agent's question away, or brings it back; throws "no question <id>". */
export function dismissAsk(worktree: string, id: string, on: boolean): Comment {
  return changeAsk(worktree, id, (comment) => {
    const dismissed = on ? { at: now() } : undefined
    return { ...comment, source: { ...comment.source, dismissed } }
  })
}

/** The reviewer's answers, one a question, which wait for the agent that asked; throws "no question <id>" and "empty answer". */
export function answer(worktree: string, id: string, answers: readonly string[]): Comment {
  return changeAsk(worktree, id, (comment) => answeredHere(comment, answers, now()))
}

/** Notes that a question was settled where it was asked; nothing when it isn't known, or its agent has an answer already. */
export function answeredElsewhere(
  worktree: string,
  callId: string,
  settled: { at: string; text: string; typed?: true },
): Comment | undefined {
  const [comment] = changeComments(worktree, (comments) => {
    const known = comments.filter(isAsk).find(({ source }) => source.callId === callId)
    return known ? answeredThere(known, settled) : []
  })
  return comment
}

/** Takes what the person typed to an agent for the answer to what it had asked; tells whether anything was settled so. */
export function answeredByTyping(
  worktree: string,
  key: string,
  typed: readonly { at: string; text: string }[],
): boolean {
  return changeComments(worktree, (comments) => answeredByWords(comments, key, typed)).length > 0
}

/** Files an agent's remarks on the comments it was working on; tells whether any was new. */
export function addProgress(worktree: string, key: string, remarks: readonly Remark[]): boolean {
  return changeComments(worktree, (comments) => withProgress(comments, key, remarks)).length > 0
}

export interface ClaimOptions extends ClaimFilter {
  /** The changed files now. Measure them first, and only when `waitingFor` finds something. */
  baseline?: WorktreeState
}

/** The only way to get comments for an agent: marks all that wait for it as delivered, and gives them, urgent ones first. */
export function claim(
  worktree: string,
  recipient: { key: string; name: string },
  via: Delivery['via'],
  { baseline, ...portion }: ClaimOptions = {},
): readonly Comment[] {
  return changeComments(worktree, (comments) => {
    const delivered = { to: recipient.key, name: recipient.name, at: now(), via }
    return waitingFor(comments, recipient.key, portion).map((comment) => claimed(comment, delivered, baseline))
  })
}

/** Sets what the next answers are measured against, on comments as `claim` gave them; skips those claimed anew since. */
export function setBaseline(worktree: string, given: readonly Comment[], baseline: WorktreeState): void {
  changeComments(worktree, (comments) => stillClaimed(comments, given).map((comment) => ({ ...comment, baseline })))
}

/** Has comments wait again, as `claim` gave them; skips those answered, or claimed anew, since. */
export function unclaim(worktree: string, given: readonly Comment[]): void {
  changeComments(worktree, (comments) =>
    stillClaimed(comments, given)
      .filter((comment) => !isAnswered(comment))
      .map(unclaimed),
  )
}

/** Leaves comments to any session when the one they wait for is gone, and tells how many. */
export function readdress(worktree: string, isGone: (address: string) => boolean): number {
  return changeComments(worktree, (comments) => readdressed(comments, isGone)).length
}

function stillClaimed(comments: readonly Comment[], given: readonly Comment[]): Comment[] {
  const sameClaim = (comment: Comment) => (other: Comment) =>
    other.id === comment.id && other.delivered?.at === comment.delivered?.at
  return comments.filter((comment) => comment.delivered && given.some(sameClaim(comment)))
}

function addOne(worktree: string, make: (id: string, comments: readonly Comment[]) => Comment): Comment {
  const [added] = changeComments(worktree, (comments) => [make(unusedId(comments), comments)])
  return added!
}

function changeOne(worktree: string, id: string, change: (comment: Comment) => Comment): Comment {
  const [changed] = changeComments(worktree, (comments) => {
    const comment = comments.find((other) => other.id === id)
    if (!comment) throw new Error(`no comment ${id}`)
    return [change(comment)]
  })
  return changed!
}

function changeAsk(
  worktree: string,
  id: string,
  change: (ask: Parameters<typeof answeredHere>[0]) => Comment,
): Comment {
  const [changed] = changeComments(worktree, (comments) => {
    const comment = comments.filter(isAsk).find((other) => other.id === id)
    if (!comment) throw new Error(`no question ${id}`)
    return [change(comment)]
  })
  return changed!
}

/** 6 hexadecimal digits that name none of these. */
export function unusedId(taken: readonly { id: string }[]): string {
  const id = randomBytes(3).toString('hex')
  return taken.some((other) => other.id === id) ? unusedId(taken) : id
}

function now(): string {
  return new Date().toISOString()
}
