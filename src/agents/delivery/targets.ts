import type { AgentSession } from '../../../common/records/agents.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { tellComments } from '../runs/bridge-host.ts'
import { type Bridge, nameOf } from '../runs/worktree-run.ts'
import { latestSession, transcriptOf } from '../transcripts/transcripts.ts'

/** Nothing of Cursor's conversations can be read, so only time tells that one is over. */
const CURSOR_OFFERED_MS = 30 * 60 * 1000

/** Which conversations comments can go to. */
export interface Targets {
  /** Whether the conversation is stored on disk, so that it can go on in the background. */
  resumable(agent: AgentSession): boolean
  /** Whether the conversation can be given comments, and is listed with its change. */
  shown(agent: AgentSession): boolean
  /** The worktree's latest conversation that can be resumed; it may be at work. */
  bestTarget(session: WorktreeSession): AgentSession | undefined
  /** Attaches the latest conversation on disk that worked in the worktree, unless it is known to be lost. */
  recallLatest(session: WorktreeSession): AgentSession | undefined
  /** Leaves comments for conversations that are no longer offered to any other, and tells how many. */
  readdressGone(session: WorktreeSession): number
}

export function createTargets({ host, state }: Bridge): Targets {
  const { ws } = host
  /** Conversations whose transcript was found: every worktree's are asked for each second. */
  const stored = new Set<string>()

  function resumable(agent: AgentSession): boolean {
    if (agent.kind === 'cursor') return false
    if (stored.has(agent.key)) return true
    if (!transcriptOf(agent)) return false
    stored.add(agent.key)
    return true
  }

  // The Codex app has short helper threads that report like any other, but store nothing.
  function shown(agent: AgentSession): boolean {
    if (agent.state === 'working') return true
    return agent.kind === 'cursor' ? Date.now() - agent.lastSeen < CURSOR_OFFERED_MS : resumable(agent)
  }

  return {
    resumable,
    shown,
    bestTarget: ({ id }) => ws.agentsIn(id).find((agent) => !state.lost.has(agent.key) && resumable(agent)),
    recallLatest({ id, path }) {
      const found = latestSession(path)
      return found && !state.lost.has(`${found.kind}:${found.sessionId}`) ? ws.recall(id, found) : undefined
    },
    readdressGone(session) {
      const offered = new Set(
        ws
          .agentsIn(session.id)
          .filter(shown)
          .map(({ key }) => key),
      )
      const isGone = (address: string) => !address.startsWith('new:') && !offered.has(address)
      const count = readdress(session.path, isGone)
      if (count === 0) return 0
      const comments = count === 1 ? 'comment' : 'comments'
      const log = `${count} ${comments} on ${nameOf(session)} were for a session that can't take them`
      ws.emit('log', `${log}; they go to the worktree's agent`)
      tellComments(host, session.id)
      return count
    },
  }
}
