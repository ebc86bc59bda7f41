import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentCommand, type RunEnd, type RunLog, startAgent } from './agent-run.ts'
import { type BridgeHost, tellComments } from './bridge-host.ts'
import type { DeliveryState } from './delivery-state.ts'

/** What all that carries comments shares. */
export interface Bridge {
  host: BridgeHost
  state: DeliveryState
}

type Outcome<E = AgentRunEvent> = E extends { state: 'running' } ? never : Omit<E, 'session' | 'tail'>

/** The program's own members, and whether it was asked to stop for an urgent comment. */
export interface WorktreeRunEnd extends RunEnd {
  wasInterrupted: boolean
}

/** Runs a program in a worktree, which is held for it from this very moment, and lets the pages follow. */
export async function runIn(
  { host, state }: Bridge,
  session: WorktreeSession,
  log: RunLog,
  command: Omit<AgentCommand, 'cwd'>,
): Promise<WorktreeRunEnd> {
  const run = startAgent({ ...command, cwd: session.path }, (text) => {
    log.add(text)
    tellRunning(host, session, log)
  })
  state.runs.set(session.id, run)
  tellRunning(host, session, log)
  const end = await run.ended
  state.runs.delete(session.id)
  if (end.notStarted) log.add(`\n${end.failure}`)
  return { ...end, wasInterrupted: state.interrupted.delete(session.id) }
}

export function tellRunning({ send }: BridgeHost, { id }: WorktreeSession, { tail }: RunLog): void {
  send('agent', { session: id, state: 'running', tail })
}

/** Tells the pages how a run ended, and has the work read again, for the agent may have changed it. */
export function tellEnded(host: BridgeHost, session: WorktreeSession, { tail }: RunLog, outcome: Outcome): void {
  host.send('agent', { session: session.id, tail, ...outcome })
  tellComments(host, session.id)
  session.fingerprint = null
  void host.ws.tick()
}

/** What log lines call a worktree. */
export function nameOf({ branch, id }: WorktreeSession): string {
  return branch || id
}
