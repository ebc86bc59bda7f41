import { canBeWoken } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { type ClaimFilter, waitingComments } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import { readdress } from '../../comments/comments.ts'
import { branchInHead } from '../../git/worktree/git-folder.ts'
import { type WorktreeSession, workSince } from '../../work/change/worktree-session.ts'
import { type AgentsHost, notifyComments } from '../runs/agents-host.ts'
import { changeLabel } from '../runs/worktree-runs.ts'
import { latestConversation, transcriptOf } from '../transcripts/transcripts.ts'

/** How long an agent without a stored conversation stays listed after its last event. */
const OFFERED_MS = 30 * 60 * 1000

export interface Recipients {
  /** Whether the conversation is stored on disk and can be resumed in the background. */
  isResumable(agent: AgentSession): boolean
  /** Whether to list the agent with its change and offer it as a recipient. */
  isListed(agent: AgentSession): boolean
  /** Returns the resumable agents of a change, working ones included. The first one gets the comments. */
  resumableIn(change: WorktreeSession): AgentSession[]
  /** The first of `resumableIn`. */
  bestRecipient(change: WorktreeSession): AgentSession | undefined
  /** Returns which comments on a change a conversation gets automatically: none about earlier work. */
  filterFor(id: string, key: string): Pick<ClaimFilter, 'candidates' | 'since'>
  /**
   * Registers the conversation that made the change, or else the latest one that is stored. Skips those that couldn't be
   * resumed before.
   */
  attachLatestStored(change: WorktreeSession): AgentSession | undefined
  /** Releases comments whose recipient is gone, so that any agent may take them. Returns their number. */
  readdressGone(change: WorktreeSession): number
  /** Stops offering an agent whose conversation couldn't be resumed, until `markStored`. */
  markLost(agent: AgentSession): void
  /** Call this when a hook has reported the transcript of a conversation, given by its key. */
  markStored(key: string): void
  /** Whether the Codex app has a conversation open. */
  isInApp(threadId: string): boolean
  noteInApp(threadId: string, isOpen: boolean): void
}

/** Returns the time from which comments can belong to the work in a worktree (ISO 8601). See `workSince`. */
function commentsSince(change: WorktreeSession): string | undefined {
  const branch = change.review ? undefined : branchInHead(change.path)
  // The next task's agent may start before the next check.
  return branch && branch !== change.branch ? new Date().toISOString() : workSince(change)
}

export function createRecipients(host: AgentsHost): Recipients {
  const { tracker } = host
  const lost = new Set<string>()
  const inApp = new Set<string>()
  /** Cache of conversations with a known transcript, since this is asked every second. */
  const stored = new Set<string>()

  function isResumable(agent: AgentSession): boolean {
    if (!canBeWoken(agent.kind)) return false
    if (stored.has(agent.key)) return true
    if (!transcriptOf(agent)) return false
    stored.add(agent.key)
    return true
  }

  // This hides the short-lived helper threads of the Codex app, which report events but store nothing.
  function isListed(agent: AgentSession): boolean {
    if (agent.state === 'working') return true
    return canBeWoken(agent.kind) ? isResumable(agent) : Date.now() - agent.lastSeen < OFFERED_MS
  }

  function resumableIn({ id }: WorktreeSession): AgentSession[] {
    return tracker.agents.in(id).filter((agent) => !lost.has(agent.key) && isResumable(agent))
  }

  /** Keeps agents registered that have moved to another worktree while comments are still waiting for them here. */
  function reattachAddressed({ id, path }: WorktreeSession): void {
    const known = new Set(tracker.agents.in(id).map(({ key }) => key))
    for (const { to } of waitingComments(readComments(path))) {
      if (to && !known.has(to) && !to.startsWith('new:') && !lost.has(to)) tracker.lend(id, to)
    }
  }

  return {
    isResumable,
    isListed,
    resumableIn,
    bestRecipient: (change) => resumableIn(change)[0],
    filterFor(id, key) {
      const change = tracker.get(id)
      const canReceive = (agent: AgentSession) =>
        agent.key === key ||
        (canBeWoken(agent.kind) ? !lost.has(agent.key) && isResumable(agent) : agent.state === 'working')
      return { candidates: tracker.agents.in(id).filter(canReceive), since: change && commentsSince(change) }
    },
    attachLatestStored({ id, path }) {
      const editor = tracker.agents.lastEditor(id)
      if (editor && !lost.has(editor.key) && isResumable(editor)) return tracker.agents.recall(id, editor)
      const found = latestConversation(path, (folder) => tracker.innermostWorktree(folder) === path)
      return found && !lost.has(`${found.kind}:${found.sessionId}`) ? tracker.agents.recall(id, found) : undefined
    },
    readdressGone(change) {
      reattachAddressed(change)
      const offered = new Set(
        tracker.agents
          .in(change.id)
          .filter(isListed)
          .map(({ key }) => key),
      )
      const isGone = (address: string) => !address.startsWith('new:') && !offered.has(address)
      const count = readdress(change.path, isGone)
      if (count === 0) return 0
      const comments = count === 1 ? 'comment' : 'comments'
      const log = `${count} ${comments} on ${changeLabel(change)} were for a session that can't take them`
      tracker.emit('log', `${log}; they go to the worktree's agent`)
      notifyComments(host, change.id)
      return count
    },
    markLost({ key, sessionId }) {
      lost.add(key)
      inApp.delete(sessionId)
    },
    markStored: (key) => void lost.delete(key),
    isInApp: (threadId) => inApp.has(threadId),
    noteInApp(threadId, isOpen) {
      if (isOpen) inApp.add(threadId)
      else inApp.delete(threadId)
    },
  }
}
