import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { inHand } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentsHost, tellComments } from '../runs/agents-host.ts'
import { nameOf, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { turnOf } from '../transcripts/latest-turn.ts'
import { toldSince } from '../transcripts/told-comments.ts'
import { transcriptOf } from '../transcripts/transcripts.ts'
import type { Claims } from './claims.ts'
import type { Turns } from './turns.ts'

/** Looks after comments that were handed over and have no answer yet. */
export interface InHand {
  /**
   * Has those of a worktree wait again that never reached their agent, as when it or the engine ended just then, and those that it
   * left unfinished when its program ended.
   */
  recover(session: WorktreeSession): void
}

type Given = Comment & Required<Pick<Comment, 'delivered'>>

/** Agents write down what they were told a moment later. */
const WRITTEN_MS = 5_000
/** What was handed over longer ago is left as it is: conversations don't stay on disk for ever. */
const RECENT_MS = 24 * 60 * 60 * 1000

interface InHandNeeds {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isOccupied'>
  claims: Pick<Claims, 'unclaim'>
  turns: Pick<Turns, 'wentOn'>
}

export function createInHand({ host, runs, claims, turns }: InHandNeeds): InHand {
  const { ws } = host
  const startedAt = new Date().toISOString()
  /** Hand-overs that are known to have reached an agent that was free to answer. */
  const arrived = new Set<string>()

  /** The hand-overs to look at: a run of this engine sees to its own comments. */
  function isOpen({ id, delivered }: Given): boolean {
    const ago = Date.now() - Date.parse(delivered.at)
    const isOurs = delivered.via.startsWith('sent') && delivered.at >= startedAt
    return !isOurs && ago > WRITTEN_MS && ago < RECENT_MS && !arrived.has(id + delivered.at)
  }

  /** The conversations that may have been given a comment: which one was begun for it isn't noted. */
  function recipientsOf(id: string, { to, name }: Given['delivered']): AgentSession[] {
    const known = ws.agent(to)
    if (known) return [known]
    if (to.startsWith('new:')) return ws.agentsIn(id).filter(({ kind }) => to === `new:${kind}`)
    const [kind, sessionId] = [to.slice(0, to.indexOf(':')), to.slice(to.indexOf(':') + 1)]
    return [{ key: to, kind: kind as AgentSession['kind'], name, sessionId, state: 'idle', lastSeen: 0 }]
  }

  return {
    recover(session) {
      const { id, path } = session
      const open = (inHand(readComments(path)) as readonly Given[]).filter(isOpen)
      if (open.length === 0 || runs.isOccupied(id)) return
      const lost = open.filter((comment) => {
        const recipients = recipientsOf(id, comment.delivered)
        if (recipients.some((agent) => agent.kind === 'cursor' || isBusy(agent) || turns.wentOn(agent))) return false
        const hasArrived = recipients.some((agent) => dealtWith(agent, comment))
        if (hasArrived) arrived.add(comment.id + comment.delivered.at)
        return !hasArrived
      })
      if (lost.length === 0) return
      const comments = lost.length === 1 ? 'a comment' : `${lost.length} comments`
      ws.emit('log', `${lost[0]!.delivered.name} ended before it could answer ${comments} on ${nameOf(session)}`)
      void claims.unclaim(path, lost).then(() => tellComments(host, id))
    },
  }
}

const isBusy = ({ state, lastSeen }: AgentSession) => state === 'working' || Date.now() - lastSeen < WRITTEN_MS

/** Whether an idle agent was told of a comment, and ended its turn after that by itself or by its person's wish. */
function dealtWith(agent: AgentSession, { id, delivered }: Given): boolean {
  const file = transcriptOf(agent, { fresh: true })
  const told = file && toldSince(file, Date.parse(delivered.at)).get(id)
  const turn = turnOf(agent)
  return !!told && (turn?.state === 'over' || turn?.state === 'stopped') && turn.at >= told
}
