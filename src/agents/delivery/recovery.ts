import { canBeWoken } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { awaitingAnswer } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { type AgentsHost, notifyComments } from '../runs/agents-host.ts'
import { changeLabel, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { type ReceivedComments, receivedSince } from '../transcripts/received-comments.ts'
import { transcriptOf } from '../transcripts/transcripts.ts'
import type { AgentActivity } from './activity.ts'
import type { Claims } from './claims.ts'

export interface Recovery {
  /** Releases comments that were lost because the agent or the engine stopped before the agent could answer. */
  recover(change: WorktreeSession): void
}

type ClaimedComment = Comment & Required<Pick<Comment, 'delivered'>>

/** How long agents may take to write a received message to their transcript. */
const WRITTEN_MS = 5_000
/** How often to reread the transcript of a working agent. */
const READ_MS = 60_000
/** Older deliveries are ignored, since agents delete their transcripts after a while. */
const RECENT_MS = 24 * 60 * 60 * 1000

interface TranscriptState extends ReceivedComments {
  isAtWork: boolean
}

interface RecoveryNeeds {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isBusy'>
  claims: Pick<Claims, 'unclaim'>
  activity: Pick<AgentActivity, 'hasResumed'>
}

export function createRecovery({ host, runs, claims, activity }: RecoveryNeeds): Recovery {
  const { tracker } = host
  const startedAt = new Date().toISOString()
  /** Deliveries that need no further checks. */
  const settled = new Set<string>()
  /** Time of the last transcript read, by conversation key. */
  const readAt = new Map<string, number>()

  /** Whether a delivery still has to be checked. Runs started by this engine release their own comments. */
  function isOpen({ id, delivered }: ClaimedComment): boolean {
    const ago = Date.now() - Date.parse(delivered.at)
    const isOurs = delivered.via.startsWith('sent') && delivered.at >= startedAt
    return !isOurs && ago > WRITTEN_MS && ago < RECENT_MS && !settled.has(id + delivered.at)
  }

  /**
   * Returns the agents that may have received a comment. A `new:claude` address doesn't say which conversation it became.
   */
  function recipientsOf(id: string, { to, name }: ClaimedComment['delivered']): AgentSession[] {
    const known = tracker.agents.find(to)
    if (known) return [known]
    if (to.startsWith('new:')) return tracker.agents.in(id).filter(({ kind }) => to === `new:${kind}`)
    const [kind, sessionId] = [to.slice(0, to.indexOf(':')), to.slice(to.indexOf(':') + 1)]
    return [{ key: to, kind: kind as AgentSession['kind'], name, sessionId, state: 'idle', lastSeen: 0 }]
  }

  /**
   * Reads which comments an agent has received since a time. Returns undefined if it is working and was checked recently.
   */
  function readTranscript(agent: AgentSession, since: number): TranscriptState | undefined {
    const isAtWork = agent.state === 'working' || Date.now() - agent.lastSeen < WRITTEN_MS || activity.hasResumed(agent)
    if (isAtWork && Date.now() - (readAt.get(agent.key) ?? 0) < READ_MS) return undefined
    readAt.set(agent.key, Date.now())
    const file = transcriptOf(agent, { fresh: true })
    return { isAtWork, ...(file ? receivedSince(file, since) : { comments: new Map(), endedAt: '' }) }
  }

  return {
    recover(change) {
      const { id, path } = change
      const given = (awaitingAnswer(readComments(path)) as readonly ClaimedComment[]).filter(isOpen)
      if (given.length === 0 || runs.isBusy(id)) return
      const since = Math.min(...given.map(({ delivered }) => Date.parse(delivered.at)))
      const seen = new Map<string, TranscriptState | undefined>()
      const lost = given.filter((comment) => {
        const fates = recipientsOf(id, comment.delivered).map((agent) => {
          if (!canBeWoken(agent.kind)) return 'settled'
          if (!seen.has(agent.key)) seen.set(agent.key, readTranscript(agent, since))
          return fateOf(comment, seen.get(agent.key))
        })
        if (fates.includes('settled')) settled.add(comment.id + comment.delivered.at)
        return !fates.includes('settled') && !fates.includes('open')
      })
      if (lost.length === 0) return
      const comments = lost.length === 1 ? 'a comment' : `${lost.length} comments`
      tracker.emit(
        'log',
        `${lost[0]!.delivered.name} ended before it could answer ${comments} on ${changeLabel(change)}`,
      )
      void claims.unclaim(path, lost).then(() => notifyComments(host, id))
    },
  }
}

/** "open": may still be answered; "settled": the agent had its chance; "lost": never arrived, or was interrupted. */
function fateOf({ id, delivered }: ClaimedComment, seen: TranscriptState | undefined): 'open' | 'settled' | 'lost' {
  if (!seen) return 'open'
  const told = seen.comments.get(id)
  const isTold = !!told && told.at >= delivered.at
  // In a terminal, the user has stopped the agent. In a background run, the agent was killed.
  const isStopped = told?.end === 'stopped' && !delivered.via.startsWith('sent')
  if (isTold && (told.end === 'over' || isStopped)) return 'settled'
  // While the agent is working, only comments from earlier turns are certain to be lost.
  const isPast = isTold ? !!told.end : seen.endedAt > delivered.at
  return seen.isAtWork && !isPast ? 'open' : 'lost'
}
