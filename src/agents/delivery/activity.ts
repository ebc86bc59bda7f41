import type { AgentSession } from '../../../common/records/agents.ts'
import { isStillRunning } from '../../base/programs/processes.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { AgentsHost } from '../runs/agents-host.ts'
import { changeLabel } from '../runs/worktree-runs.ts'
import { turnOf } from '../transcripts/latest-turn.ts'
import { openPrograms } from '../transcripts/open-programs.ts'

/** Detects whether an agent is working when its hooks don't tell. */
export interface AgentActivity {
  /**
   * Marks agents as idle whose turn ended without a hook: because it was stopped, failed or crashed, or because the engine
   * wasn't running. Also marks those as working that started a turn while it wasn't.
   */
  correctStates(): void
  /**
   * Whether an idle agent has resumed work since its last event, for example because another tool's hook told it to
   * continue. If so, marks it as working. `since` is in milliseconds.
   */
  hasResumed(agent: AgentSession, since?: number): boolean
  /**
   * Whether the user has stopped the agent a moment ago, and after `since` (in milliseconds). They are about to send
   * new instructions, and waiting comments can go with those.
   */
  wasJustStopped(agent: AgentSession, since: number): boolean
}

/** How long a working agent may be silent before its transcript is read, and how often to read it. */
const SILENT_MS = 15_000
const CHECK_MS = 10_000
/** How long to wait for new instructions after the user has stopped an agent. */
const STOPPED_MS = 10_000

export function createAgentActivity({ tracker }: Pick<AgentsHost, 'tracker'>): AgentActivity {
  /** Time of the last check, by conversation key. */
  const checkedAt = new Map<string, number>()
  const startedAt = Date.now()
  /** Keys of the idle conversations from before the start that were checked. */
  const recalled = new Set<string>()

  function noteEnd(agent: AgentSession, change: WorktreeSession): void {
    if (agent.state === 'idle' || agent.elsewhere || !hasEnded(agent)) return
    tracker.agents.setIdle(agent.key)
    tracker.emit('log', `${agent.name}'s turn on ${changeLabel(change)} was stopped; it's idle`)
  }

  function noteStart(agent: AgentSession): void {
    const { key, state, lastSeen } = agent
    if (state === 'working' || lastSeen >= startedAt || recalled.has(key)) return
    recalled.add(key)
    hasResumed(agent)
  }

  function hasResumed(agent: AgentSession, since = agent.lastSeen): boolean {
    const open = openPrograms(agent)
    const isAtWork = open.length > 0 ? open.some(({ isIdle }) => !isIdle) : hasSpoken(agent, since)
    if (isAtWork) tracker.agents.setWorking(agent.key)
    return isAtWork
  }

  function hasEnded(agent: AgentSession): boolean {
    const { key, lastSeen } = agent
    const open = openPrograms(agent)
    // A program reports that it is idle only after the hooks of its last event have finished.
    if (open.length > 0) return open.every(({ isIdle, at }) => isIdle && at > lastSeen)
    const now = Date.now()
    if (now - lastSeen < SILENT_MS || now - (checkedAt.get(key) ?? 0) < CHECK_MS) return false
    checkedAt.set(key, now)
    return isGone(agent) || (turnOf(agent)?.state ?? 'under way') !== 'under way'
  }

  return {
    correctStates() {
      for (const change of tracker.changes.values()) {
        for (const agent of change.active ? tracker.agents.in(change.id) : []) {
          noteStart(agent)
          noteEnd(agent, change)
        }
      }
    },
    hasResumed,
    wasJustStopped(agent, since) {
      const turn = turnOf(agent)
      const at = turn?.state === 'stopped' ? Date.parse(turn.at) : 0
      return at > since && Date.now() - at < STOPPED_MS
    },
  }
}

function hasSpoken(agent: AgentSession, since: number): boolean {
  const turn = turnOf(agent)
  return turn?.state === 'under way' && turn.at > new Date(since).toISOString() && !isGone(agent)
}

const isGone = ({ pid, lastSeen }: AgentSession) => pid !== undefined && !isStillRunning(pid, lastSeen)
