import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import type { ChangeInfo, WorkItem } from '../../../common/records/work.ts'
import type { AgentBridge } from '../../agents/bridge.ts'
import type { AiTexts } from '../../ai/texts.ts'
import { damagedFile, readComments } from '../../comments/comment-file.ts'
import { hasUnseenAnswer } from '../../comments/comment-rules.ts'
import { askWaiting } from '../../comments/question-rules.ts'

/** Sources of the list's data that the tracker doesn't have. */
export interface ListNeeds {
  agents: Pick<AgentBridge, 'isAsking' | 'isListed' | 'isSendHeld' | 'sendFailure'>
  texts: Pick<AiTexts, 'riskCounts' | 'storyProgress'>
  /** Agents' answers since this time count as new. In ISO 8601. */
  answersSince: string
}

/** Returns the changes as the pages see them, in the tracker's order. */
export function listedChanges(tracked: readonly ChangeInfo[], { agents, texts, answersSince }: ListNeeds): WorkItem[] {
  const isAsking = ({ key, state }: AgentSession) => state === 'working' && agents.isAsking(key)
  return tracked.map((change): WorkItem => {
    const comments = readComments(change.path)
    const damagedComments = comments.length === 0 ? damagedFile(change.path) : undefined
    const isSendHeld = agents.isSendHeld(change.id)
    return {
      ...change,
      ...texts.riskCounts(change.id, comments),
      agents: change.agents
        .filter(agents.isListed)
        .map((agent) => (isAsking(agent) ? { ...agent, asks: true } : agent)),
      ...countsOf(comments, answersSince),
      damagedComments,
      ...texts.storyProgress(change.id),
      sendHeld: isSendHeld || undefined,
      sendFailure: isSendHeld ? agents.sendFailure(change.id) : undefined,
    }
  })
}

type Counts = Pick<WorkItem, 'openComments' | 'openAsks' | 'newAnswers' | 'newAnswersResolved'>

/** By a worktree's comments, which are the same array until one of them changes. */
const known = new WeakMap<readonly Comment[], { since: string; counts: Counts }>()

function countsOf(comments: readonly Comment[], since: string): Counts {
  const before = known.get(comments)
  if (before?.since === since) return before.counts
  const answered = comments.filter((comment) => hasUnseenAnswer(comment, since))
  const counts = {
    openComments: comments.filter((comment) => comment.status === 'open').length,
    openAsks: comments.filter(askWaiting).length,
    newAnswers: answered.length,
    newAnswersResolved: answered.length > 0 && answered.every((comment) => comment.status === 'resolved'),
  }
  known.set(comments, { since, counts })
  return counts
}
