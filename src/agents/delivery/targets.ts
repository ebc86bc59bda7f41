import { canBeWoken } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { waiting } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentsHost, tellComments } from '../runs/agents-host.ts'
import { nameOf } from '../runs/worktree-runs.ts'
import { latestSession, transcriptOf } from '../transcripts/transcripts.ts'

/** How long an agent without a stored conversation stays listed after its last event. */
const OFFERED_MS = 30 * 60 * 1000

export interface Targets {
  /** Whether the conversation is stored on disk and can be resumed in the background. */
  resumable(agent: AgentSession): boolean
  /** Whether to list the agent with its change and offer it as a recipient. */
  shown(agent: AgentSession): boolean
  /**
   * Returns the resumable agents of a change, working ones included: first those in its worktree, then those that have moved
   * to another one, the latest first.
   */
  targets(session: WorktreeSession): AgentSession[]
  /** The first of `targets`. */
  bestTarget(session: WorktreeSession): AgentSession | undefined
  /**
   * Whether an agent may receive comments that are addressed to nobody. Agents that have moved to another worktree leave
   * them to the agents that stayed.
   */
  takesAny(id: string, key: string): boolean
  /** Registers the latest stored conversation of the worktree, unless resuming it has failed before. */
  recallLatest(session: WorktreeSession): AgentSession | undefined
  /** Releases comments whose recipient is gone, so that any agent may take them. Returns their number. */
  readdressGone(session: WorktreeSession): number
  /** Stops offering an agent whose conversation couldn't be resumed, until `noteStored`. */
  noteLost(agent: AgentSession): void
  /** Call this when a hook has reported the transcript of a conversation, given by its key. */
  noteStored(key: string): void
  /** Whether the Codex app has a conversation open. */
  isInApp(threadId: string): boolean
  noteInApp(threadId: string, isOpen: boolean): void
}

export function createTargets(host: AgentsHost): Targets {
  const { ws } = host
  const lost = new Set<string>()
  const inApp = new Set<string>()
  /** Cache of conversations with a known transcript, since this is asked every second. */
  const stored = new Set<string>()

  function resumable(agent: AgentSession): boolean {
    if (!canBeWoken(agent.kind)) return false
    if (stored.has(agent.key)) return true
    if (!transcriptOf(agent)) return false
    stored.add(agent.key)
    return true
  }

  // This hides the short-lived helper threads of the Codex app, which report events but store nothing.
  function shown(agent: AgentSession): boolean {
    if (agent.state === 'working') return true
    return canBeWoken(agent.kind) ? resumable(agent) : Date.now() - agent.lastSeen < OFFERED_MS
  }

  function targets({ id }: WorktreeSession): AgentSession[] {
    const known = ws.agentsIn(id).filter((agent) => !lost.has(agent.key) && resumable(agent))
    return [...known.filter(({ elsewhere }) => !elsewhere), ...known.filter(({ elsewhere }) => elsewhere)]
  }

  /** Keeps agents registered that have moved to another worktree while comments are still waiting for them here. */
  function callBack({ id, path }: WorktreeSession): void {
    const known = new Set(ws.agentsIn(id).map(({ key }) => key))
    for (const { to } of waiting(readComments(path))) {
      if (to && !known.has(to) && !to.startsWith('new:') && !lost.has(to)) ws.lend(id, to)
    }
  }

  return {
    resumable,
    shown,
    targets,
    bestTarget: (session) => targets(session)[0],
    takesAny(id, key) {
      const agents = ws.agentsIn(id)
      const hasGone = agents.some((agent) => agent.key === key && agent.elsewhere)
      return !hasGone || !agents.some((agent) => !agent.elsewhere && shown(agent))
    },
    recallLatest({ id, path }) {
      const found = latestSession(path, (folder) => ws.innermost(folder) === path)
      return found && !lost.has(`${found.kind}:${found.sessionId}`) ? ws.recall(id, found) : undefined
    },
    readdressGone(session) {
      callBack(session)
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
    noteLost({ key, sessionId }) {
      lost.add(key)
      inApp.delete(sessionId)
    },
    noteStored: (key) => void lost.delete(key),
    isInApp: (threadId) => inApp.has(threadId),
    noteInApp(threadId, isOpen) {
      if (isOpen) inApp.add(threadId)
      else inApp.delete(threadId)
    },
  }
}
