import { isAsk } from '../../common/is-ask.ts'
import { type Candidate, recipientOf } from '../../common/recipient-rule.ts'
import type { Comment, Delivery, WorktreeState } from '../../common/records/comments.ts'
import { isAnswered, oncePerList, UNRESOLVED, WAITING } from './comment-rules.ts'
import { goesAlone } from './question-rules.ts'

/** Open comments that no agent has claimed. */
export const waitingComments = oncePerList((comments): readonly Comment[] =>
  comments.filter(({ status, delivered }) => status === 'open' && !delivered),
)

/**
 * Claimed comments without an answer. They include answers to an agent's question that are sent with a comment id,
 * since only the transcript shows whether these have arrived.
 */
export const awaitingAnswer = oncePerList((comments): readonly Comment[] =>
  comments.filter((comment) => {
    if (!comment.delivered || isAnswered(comment)) return false
    return comment.status === 'open' || (isAsk(comment) && !goesAlone(comment))
  }),
)

/** Keys of the conversations that still have to receive or answer a comment. */
export const awaitedConversations = oncePerList(
  (comments): ReadonlySet<string> =>
    new Set(
      comments
        .filter((comment) => comment.status === 'open' && !isAnswered(comment))
        .flatMap(({ to, delivered }) => delivered?.to ?? to ?? []),
    ),
)

export interface ClaimFilter {
  /** Claims answers to the agent's own question tool without any other comments. */
  asksAlone?: boolean
  /**
   * The conversations that can get comments, including this one. If given, `recipientOf` decides which one gets a comment.
   * Otherwise, this one gets all comments that aren't for another.
   */
  candidates?: readonly Candidate[]
  /** Leaves out comments whose last reply is older (ISO 8601), because they are about earlier work. */
  since?: string
  /** Whether these comments fit into the message. The others wait for the next one. */
  fits?: (comments: readonly Comment[]) => boolean
}

/** Returns the comments that a conversation can claim now, urgent ones first. */
export function waitingFor(
  comments: readonly Comment[],
  key: string,
  { asksAlone, candidates, since = '', fits }: ClaimFilter = {},
): Comment[] {
  const isFor = (to?: string) => (candidates ? recipientOf(to, candidates)?.key === key : !to || to === key)
  const forIt = waitingComments(comments).filter(
    ({ to, createdAt, turns }) => isFor(to) && (turns?.at(-1)?.at ?? createdAt) >= since,
  )
  const answers = asksAlone ? forIt.filter(goesAlone) : []
  const next = answers.length > 0 ? answers : forIt
  const inOrder = [...next.filter((comment) => comment.urgent), ...next.filter((comment) => !comment.urgent)]
  const end = fits ? inOrder.findIndex((_, nth) => !fits(inOrder.slice(0, nth + 1))) : -1
  return end < 0 ? inOrder : inOrder.slice(0, end)
}

/** Returns the comment as claimed. If it is an answer to an agent's question, that also resolves it. */
export function claimed(comment: Comment, delivered: Delivery, baseline?: WorktreeState): Comment {
  const next = { ...comment, delivered, ...(baseline && { baseline }) }
  return isAsk(comment) ? { ...next, status: 'resolved', resolvedAt: delivered.at, resolvedBy: 'you' } : next
}

/**
 * Whether the agent needn't act on a comment anymore: it is resolved, answered or deleted. Answers to the agent's own
 * questions count only if they are deleted, since the agent still needs them.
 */
export function isSettled(comment: Comment | undefined): boolean {
  return !comment || (!isAsk(comment) && (comment.status === 'resolved' || isAnswered(comment)))
}

/** Whether the engine has sent the comment to this conversation in a background run. */
export const wasSentTo = ({ delivered }: Comment, key: string): boolean =>
  delivered?.to === key && /^sent/.test(delivered.via)

/** Returns the comment as if it had never been claimed. */
export function unclaimed(comment: Comment): Comment {
  return { ...comment, ...WAITING, ...(isAsk(comment) && UNRESOLVED) }
}

/**
 * Returns the waiting comments whose conversation is gone, now for any agent. Answers remain for the agent that has
 * asked.
 */
export function readdressed(comments: readonly Comment[], isGone: (address: string) => boolean): Comment[] {
  return waitingComments(comments)
    .filter((comment) => comment.to && !isAsk(comment) && isGone(comment.to))
    .map((comment) => ({ ...comment, to: undefined }))
}
