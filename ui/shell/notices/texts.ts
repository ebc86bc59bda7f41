import type { Comment, CommentTurn } from '../../../common/records/comments.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { agentStateText, askingAgent, branchEnd, changeTitle } from '../../core/change/changes.ts'
import { fileName, plural } from '../../kit/pieces/text.ts'

export interface Notice {
  title: string
  body: string
}

const branchEnds = (changes: readonly WorkItem[]) => changes.map(branchEnd).join(', ')

/** The notification that changes are ready for review. */
export function readyNotice(changes: readonly WorkItem[]): Notice {
  const first = changes[0]!
  if (changes.length > 1) return { title: `${changes.length} changes ready to review`, body: branchEnds(changes) }
  const body = first.summary ? plural(first.summary.filesChanged, 'file') : ''
  return { title: `Ready to review: ${changeTitle(first)}`, body }
}

/** The notification that changes are waiting for the user. */
export function waitingNotice(changes: readonly WorkItem[]): Notice {
  const first = changes[0]!
  if (changes.length > 1) return { title: `${changes.length} changes waiting for you`, body: branchEnds(changes) }
  return { title: waitingTitle(first), body: waitingBody(first) }
}

function waitingTitle(change: WorkItem): string {
  const agent = askingAgent(change)
  if (change.openAsks === 0 && agent) return `${agent.name} ${agentStateText(agent)}: ${changeTitle(change)}`
  if (change.openAsks === 0) return `Review asked of you: ${changeTitle(change)}`
  const questions = change.openAsks > 1 ? `${change.openAsks} questions` : 'a question'
  return `${change.agents[0]?.name ?? 'Your agent'} has ${questions} in ${branchEnd(change)}`
}

function waitingBody({ summary, openComments }: WorkItem): string {
  const issues = summary ? summary.violations + summary.toCheck : 0
  const parts = [
    summary && plural(summary.filesChanged, 'file'),
    issues > 0 && plural(issues, 'issue'),
    openComments > 0 && `${plural(openComments, 'comment')} waiting`,
  ]
  return parts.filter(Boolean).join(' · ')
}

export interface Answer {
  change: WorkItem
  comment: Comment
  turn: CommentTurn
  /** The turn's text without the agent's control tags. */
  text: string
}

/** The notification that agents have answered comments. The body describes the first answer. */
export function answerNotice(answers: readonly Answer[]): Notice {
  const { comment, turn, text } = answers[0]!
  const agent = turn.name ?? comment.delivered?.name ?? 'Your agent'
  const { file, line } = comment.target
  const parts = [
    text.length > 80 ? `${text.slice(0, 79)}…` : text,
    file && fileName(file) + (line ? `:${line}` : ''),
    turn.changes?.length && `${plural(turn.changes.length, 'file')} changed`,
  ]
  const body = parts.filter(Boolean).join(' · ')
  if (answers.length > 1) return { title: `${agent} answered ${answers.length} comments`, body }
  if (comment.source?.kind === 'message') return { title: `${agent} replied to your message`, body }
  return { title: turn.kind === 'resolve' ? `${agent} resolved your comment` : `${agent} replied`, body }
}
