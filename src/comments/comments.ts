import { randomBytes } from 'node:crypto'
import { isAsk } from '../../common/is-ask.ts'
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
import { forgetPast, pastComment, returnComments } from './past-comments.ts'
import { type Remark, withProgress } from './progress-rules.ts'
import { answeredByWords, answeredHere, answeredThere, type NewAsk, newAsk } from './question-rules.ts'

/** Adds a comment that waits for an agent. Throws "empty comment". */
export function add(worktree: string, comment: NewComment): Comment {
  return addOne(worktree, (id) => newComment(id, comment, now()))
}

/** Throws "no comment <id>". */
export function remove(worktree: string, id: string): void {
  if (!removeComment(worktree, id)) throw new Error(`no comment ${id}`)
  forgetPast(worktree, id)
}

/** Resolves or reopens a comment, marks it as seen, or makes it urgent. Throws "no comment <id>". */
export function update(worktree: string, id: string, patch: CommentPatch): Comment {
  return changeOne(worktree, id, (comment) => updated(comment, patch, now()))
}

/** Adds a reply. If it is from the user, the comment waits again. Throws "no comment <id>" and "empty reply". */
export function reply(worktree: string, id: string, turn: Reply): Comment {
  return changeOne(worktree, id, (comment) => replied(comment, turn, now()))
}

/** Marks the agents' answers on these comments as seen. Returns how many were new. */
export function markSeen(worktree: string, ids: readonly string[]): number {
  const listed = (comment: Comment) => ids.includes(comment.id)
  return changeComments(worktree, (comments) => markedSeen(comments.filter(listed), now())).length
}

/** Adds something that an agent shows without being asked. Throws "nothing to share". */
export function share(worktree: string, shown: NewShare): Comment {
  return addOne(worktree, (id) => newShare(id, shown, now()))
}

/** Adds an agent's questions, or returns the existing comment of the same tool call. Throws "no question to ask". */
export function ask(worktree: string, asked: NewAsk): Comment {
  return addOne(worktree, (id, comments) => {
    const known = asked.callId && comments.filter(isAsk).find(({ source }) => source.callId === asked.callId)
    return known || newAsk(id, asked, now())
  })
}

/** Dismisses an agent's question, or restores it. Throws "no question <id>". */
export function dismissAsk(worktree: string, id: string, on: boolean): Comment {
  return changeAsk(worktree, id, (comment) => {
    const dismissed = on ? { at: now() } : undefined
    return { ...comment, source: { ...comment.source, dismissed } }
  })
}

/**
 * Stores the user's answers, one per question, for the agent that has asked. Throws "no question <id>" and "empty
 * answer".
 */
export function answer(worktree: string, id: string, answers: readonly string[]): Comment {
  return changeAsk(worktree, id, (comment) => answeredHere(comment, answers, now()))
}

/**
 * Marks a question as answered in the agent's own app or terminal. Returns undefined if the question isn't known, or if
 * the agent already has an answer.
 */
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

/** Treats what the user has written to an agent as the answer to its questions. Returns whether there were any. */
export function answeredByTyping(
  worktree: string,
  key: string,
  typed: readonly { at: string; text: string }[],
): boolean {
  return changeComments(worktree, (comments) => answeredByWords(comments, key, typed)).length > 0
}

/** Adds an agent's remarks to the comments that it is working on. Returns whether any of them was new. */
export function addProgress(worktree: string, key: string, remarks: readonly Remark[]): boolean {
  return changeComments(worktree, (comments) => withProgress(comments, key, remarks)).length > 0
}

export interface ClaimOptions extends ClaimFilter {
  /** The current state of the changed files. Slow to read, so do it only if `waitingFor` returns something. */
  baseline?: WorktreeState
}

/**
 * Claims all comments that wait for an agent, and returns them, urgent ones first. There is no other way to get
 * comments for an agent.
 */
export function claim(
  worktree: string,
  recipient: { key: string; name: string },
  via: Delivery['via'],
  { baseline, ...filter }: ClaimOptions = {},
): readonly Comment[] {
  return changeComments(worktree, (comments) => {
    const delivered = { to: recipient.key, name: recipient.name, at: now(), via }
    return waitingFor(comments, recipient.key, filter).map((comment) => claimed(comment, delivered, baseline))
  })
}

/**
 * Sets the state that the next answers are compared with. Skips comments that were claimed again since `claim` returned
 * them.
 */
export function setBaseline(worktree: string, given: readonly Comment[], baseline: WorktreeState): void {
  changeComments(worktree, (comments) => stillClaimed(comments, given).map((comment) => ({ ...comment, baseline })))
}

/**
 * Releases comments that `claim` has returned. Skips those that were answered or claimed again since then. Comments on an
 * earlier change of the worktree leave with it.
 */
export function unclaim(worktree: string, given: readonly Comment[]): void {
  changeComments(worktree, (comments) =>
    stillClaimed(comments, given)
      .filter((comment) => !isAnswered(comment))
      .map(unclaimed),
  )
  returnComments(worktree, given)
}

/** Lets any agent take the comments whose conversation is gone. Returns how many there were. */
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
    const comment = comments.find((other) => other.id === id) ?? pastComment(worktree, id)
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

/** Returns an unused id of 6 hexadecimal digits. */
export function unusedId(taken: readonly { id: string }[]): string {
  const id = randomBytes(3).toString('hex')
  return taken.some((other) => other.id === id) ? unusedId(taken) : id
}

function now(): string {
  return new Date().toISOString()
}
