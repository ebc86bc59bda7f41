import type { Comment, Delivery, WorktreeState } from '../../common/records/comments.ts'
import { isAnswered, oncePerList, UNRESOLVED, WAITING } from './comment-rules.ts'
import { goesAlone, isAsk } from './question-rules.ts'

// Which comments wait for an agent, and what becomes of them when it gets them.

/** Not claimed yet. */
export const waitingComments = oncePerList((comments): readonly Comment[] =>
  comments.filter(({ status, delivered }) => status === 'open' && !delivered),
)

/**
 * The comments that an agent has claimed and not answered yet. An answer to an agent's question is among them if the agent is
 * told it by the comment's name: nothing else will say that it has arrived.
 */
export const awaitingAnswer = oncePerList((comments): readonly Comment[] =>
  comments.filter((comment) => {
    if (!comment.delivered || isAnswered(comment)) return false
    return comment.status === 'open' || (isAsk(comment) && !goesAlone(comment))
  }),
)

/** The keys of the conversations that comments wait for, or that have yet to answer one. */
export const awaitedConversations = oncePerList(
  (comments): ReadonlySet<string> =>
    new Set(
      comments
        .filter((comment) => comment.status === 'open' && !isAnswered(comment))
        .flatMap(({ to, delivered }) => delivered?.to ?? to ?? []),
    ),
)

export interface ClaimFilter {
  /** Answers that must reach the agent alone go without the other comments. */
  asksAlone?: boolean
  /** What is for anybody stays, since another session is nearer to it. */
  addressedOnly?: boolean
  /** What was last said before this is about earlier work, and waits. */
  since?: string
  /** Whether there is room for these; the others wait for the next time. */
  fits?: (comments: readonly Comment[]) => boolean
}

/** What could be claimed for a session now, urgent comments first. */
export function waitingFor(
  comments: readonly Comment[],
  key: string,
  { asksAlone, addressedOnly, since = '', fits }: ClaimFilter = {},
): Comment[] {
  const forIt = waitingComments(comments).filter(
    ({ to, createdAt, turns }) => (to === key || (!to && !addressedOnly)) && (turns?.at(-1)?.at ?? createdAt) >= since,
  )
  const answers = asksAlone ? forIt.filter(goesAlone) : []
  const next = answers.length > 0 ? answers : forIt
  const inOrder = [...next.filter((comment) => comment.urgent), ...next.filter((comment) => !comment.urgent)]
  const end = fits ? inOrder.findIndex((_, nth) => !fits(inOrder.slice(0, nth + 1))) : -1
  return end < 0 ? inOrder : inOrder.slice(0, end)
}

/** The comment in an agent's hands. An answer to its question is settled by that: nothing is owed to it. */
export function claimed(comment: Comment, delivered: Delivery, baseline?: WorktreeState): Comment {
  const next = { ...comment, delivered, ...(baseline && { baseline }) }
  return isAsk(comment) ? { ...next, status: 'resolved', resolvedAt: delivered.at, resolvedBy: 'you' } : next
}

/** Whether nothing is owed to a comment any more, undefined when it was deleted. Answers to questions are settled by being given. */
export function isSettled(comment: Comment | undefined): boolean {
  return !comment || (!isAsk(comment) && (comment.status === 'resolved' || isAnswered(comment)))
}

/** Whether a conversation, by its key, has or had the comment in a run that we started for it. */
export const wasSentTo = ({ delivered }: Comment, key: string): boolean =>
  delivered?.to === key && /^sent/.test(delivered.via)

/** The comment waiting again, as if it had never been claimed. */
export function unclaimed(comment: Comment): Comment {
  return { ...comment, ...WAITING, ...(isAsk(comment) && UNRESOLVED) }
}

/** The waiting comments whose address is gone, now for any session. Answers keep going to the agent that asked. */
export function readdressed(comments: readonly Comment[], isGone: (address: string) => boolean): Comment[] {
  return waitingComments(comments)
    .filter((comment) => comment.to && !isAsk(comment) && isGone(comment.to))
    .map((comment) => ({ ...comment, to: undefined }))
}
