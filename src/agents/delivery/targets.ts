import { canBeWoken } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { waiting } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentsHost, tellComments } from '../runs/agents-host.ts'
import { nameOf } from '../runs/worktree-runs.ts'
import { latestSession, transcriptOf } from '../transcripts/transcripts.ts'

/** Where nothing of a conversation is stored, only time tells that it is over. */
const OFFERED_MS = 30 * 60 * 1000

/** Which conversations comments can go to. */
export interface Targets {
  /** Whether the conversation is stored on disk, so that it can go on in the background. */
  resumable(agent: AgentSession): boolean
  /** Whether the conversation can be given comments, and is listed with its change. */
  shown(agent: AgentSession): boolean
  /**
   * The worktree's conversations that can be resumed, which may be at work: its own before those that have gone elsewhere, the
   * latest first.
   */
  targets(session: WorktreeSession): AgentSession[]
  /** The first of them. */
  bestTarget(session: WorktreeSession): AgentSession | undefined
  /**
   * Whether a conversation, by its key, may be given comments that are for anybody: one that has gone elsewhere leaves them to the
   * worktree's own. The worktree goes by its session id.
   */
  takesAny(id: string, key: string): boolean
  /** Attaches the latest conversation on disk that worked in the worktree, unless it is known to be lost. */
  recallLatest(session: WorktreeSession): AgentSession | undefined
  /** Leaves comments for conversations that are no longer offered to any other, and tells how many. */
  readdressGone(session: WorktreeSession): number
  /** Offers a conversation no more that couldn't be resumed, until `noteStored`. */
  noteLost(agent: AgentSession): void
  /** Its own hook named the transcript of a conversation, by its key. */
  noteStored(key: string): void
  /** Whether the Codex app is known to hold a conversation open, by Codex's own id. */
  isInApp(threadId: string): boolean
  noteInApp(threadId: string, isOpen: boolean): void
}

export function createTargets(host: AgentsHost): Targets {
  const { ws } = host
  /** Conversations that can't be resumed. */
  const lost = new Set<string>()
  const inApp = new Set<string>()
  /** Conversations whose transcript was found: every worktree's are asked for each second. */
  const stored = new Set<string>()

  function resumable(agent: AgentSession): boolean {
    if (!canBeWoken(agent.kind)) return false
    if (stored.has(agent.key)) return true
    if (!transcriptOf(agent)) return false
    stored.add(agent.key)
    return true
  }

  // The Codex app has short helper threads that report like any other, but store nothing.
  function shown(agent: AgentSession): boolean {
    if (agent.state === 'working') return true
    return canBeWoken(agent.kind) ? resumable(agent) : Date.now() - agent.lastSeen < OFFERED_MS
  }

  function targets({ id }: WorktreeSession): AgentSession[] {
    const known = ws.agentsIn(id).filter((agent) => !lost.has(agent.key) && resumable(agent))
    return [...known.filter(({ elsewhere }) => !elsewhere), ...known.filter(({ elsewhere }) => elsewhere)]
  }

  /** A conversation that has moved on still takes what is meant for it. */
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
