import { canBeWoken } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { inHand } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentsHost, tellComments } from '../runs/agents-host.ts'
import { nameOf, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { type Told, toldSince } from '../transcripts/told-comments.ts'
import { transcriptOf } from '../transcripts/transcripts.ts'
import type { Claims } from './claims.ts'
import type { Turns } from './turns.ts'

/** Looks after comments that were handed over and have no answer yet. */
export interface InHand {
  /**
   * Has comments of a worktree wait again that never reached their agent, because it or the engine ended just then, or that
   * the agent left unfinished when its program ended.
   */
  recover(session: WorktreeSession): void
}

type Given = Comment & Required<Pick<Comment, 'delivered'>>

/** Agents write down what they were told a moment later. */
const WRITTEN_MS = 5_000
/** How often the transcript of a conversation at work is read for what an earlier turn left. */
const LOOK_MS = 60_000
/** What was handed over longer ago is left as it is: conversations don't stay on disk for ever. */
const RECENT_MS = 24 * 60 * 60 * 1000

interface Seen extends Told {
  isAtWork: boolean
}

interface InHandNeeds {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isOccupied'>
  claims: Pick<Claims, 'unclaim'>
  turns: Pick<Turns, 'wentOn'>
}

export function createInHand({ host, runs, claims, turns }: InHandNeeds): InHand {
  const { ws } = host
  const startedAt = new Date().toISOString()
  /** Hand-overs that reached an agent which was free to answer. */
  const settled = new Set<string>()
  /** By conversation, when its transcript was read while it was at work. */
  const lookedAt = new Map<string, number>()

  /** The hand-overs to look at: a run of this engine sees to its own comments. */
  function isOpen({ id, delivered }: Given): boolean {
    const ago = Date.now() - Date.parse(delivered.at)
    const isOurs = delivered.via.startsWith('sent') && delivered.at >= startedAt
    return !isOurs && ago > WRITTEN_MS && ago < RECENT_MS && !settled.has(id + delivered.at)
  }

  /** The conversations that may have been given a comment: which one was begun for it isn't noted. */
  function recipientsOf(id: string, { to, name }: Given['delivered']): AgentSession[] {
    const known = ws.agent(to)
    if (known) return [known]
    if (to.startsWith('new:')) return ws.agentsIn(id).filter(({ kind }) => to === `new:${kind}`)
    const [kind, sessionId] = [to.slice(0, to.indexOf(':')), to.slice(to.indexOf(':') + 1)]
    return [{ key: to, kind: kind as AgentSession['kind'], name, sessionId, state: 'idle', lastSeen: 0 }]
  }

  /** What a conversation was told since a time; undefined while it is at work, and nothing new can be known. */
  function look(agent: AgentSession, since: number): Seen | undefined {
    const isAtWork = agent.state === 'working' || Date.now() - agent.lastSeen < WRITTEN_MS || turns.wentOn(agent)
    if (isAtWork && Date.now() - (lookedAt.get(agent.key) ?? 0) < LOOK_MS) return undefined
    lookedAt.set(agent.key, Date.now())
    const file = transcriptOf(agent, { fresh: true })
    return { isAtWork, ...(file ? toldSince(file, since) : { comments: new Map(), endedAt: '' }) }
  }

  return {
    recover(session) {
      const { id, path } = session
      const given = (inHand(readComments(path)) as readonly Given[]).filter(isOpen)
      if (given.length === 0 || runs.isOccupied(id)) return
      const since = Math.min(...given.map(({ delivered }) => Date.parse(delivered.at)))
      const seen = new Map<string, Seen | undefined>()
      const lost = given.filter((comment) => {
        const fates = recipientsOf(id, comment.delivered).map((agent) => {
          if (!canBeWoken(agent.kind)) return 'settled'
          if (!seen.has(agent.key)) seen.set(agent.key, look(agent, since))
          return fateOf(comment, seen.get(agent.key))
        })
        if (fates.includes('settled')) settled.add(comment.id + comment.delivered.at)
        return !fates.includes('settled') && !fates.includes('open')
      })
      if (lost.length === 0) return
      const comments = lost.length === 1 ? 'a comment' : `${lost.length} comments`
      ws.emit('log', `${lost[0]!.delivered.name} ended before it could answer ${comments} on ${nameOf(session)}`)
      void claims.unclaim(path, lost).then(() => tellComments(host, id))
    },
  }
}

/** What became of a hand-over: the agent may yet answer, has had its chance, or never will. */
function fateOf({ id, delivered }: Given, seen: Seen | undefined): 'open' | 'settled' | 'lost' {
  if (!seen) return 'open'
  const told = seen.comments.get(id)
  const isTold = !!told && told.at >= delivered.at
  // Only in a terminal was it the person who stopped it.
  const isStopped = told?.end === 'stopped' && !delivered.via.startsWith('sent')
  if (isTold && (told.end === 'over' || isStopped)) return 'settled'
  // While it works, only what an earlier turn left is known to be lost.
  const isPast = isTold ? !!told.end : seen.endedAt > delivered.at
  return seen.isAtWork && !isPast ? 'open' : 'lost'
}
