import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import { messageOf } from '../../base/message-of.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentCommand, type RunEnd, RunLog, reasonOf, startAgent } from './agent-run.ts'
import { type BridgeHost, tellComments } from './bridge-host.ts'
import type { DeliveryState } from './delivery-state.ts'

/** What all that carries comments shares. */
export interface Bridge {
  host: BridgeHost
  state: DeliveryState
}

type Outcome<E = AgentRunEvent> = E extends { state: 'running' } ? never : Omit<E, 'session' | 'tail'>

/** How the work in a worktree ended, and what is to follow once it is free. */
export type Ending = Outcome & { next?: () => unknown }

/** The program's own end, why it failed in its own words, and whether it was asked to stop for an urgent comment. */
export interface WorktreeRunEnd extends RunEnd {
  said: string
  reason: string | undefined
  wasInterrupted: boolean
}

/**
 * Holds a worktree from this very moment until `work` has ended: nothing else runs there meanwhile. `prepare` says what it is
 * about, which is the result; nothing, and the worktree is free again. After that, however the work goes, the pages hear how
 * it ended: the result doesn't wait for it.
 */
export async function holding<T>(
  bridge: Bridge,
  session: WorktreeSession,
  log: RunLog,
  prepare: () => T | undefined | Promise<T | undefined>,
  work: (prepared: T) => Promise<Ending>,
): Promise<T | undefined> {
  const { runs } = bridge.state
  runs.set(session.id, null)
  let prepared: T | undefined
  try {
    prepared = await prepare()
  } finally {
    if (prepared === undefined) runs.delete(session.id)
  }
  if (prepared !== undefined) void finish(bridge, session, log, work(prepared))
  return prepared
}

async function finish(
  { host, state }: Bridge,
  session: WorktreeSession,
  log: RunLog,
  work: Promise<Ending>,
): Promise<void> {
  let ending: Ending
  try {
    ending = await work
  } catch (error) {
    host.ws.emit('log', `a run in ${nameOf(session)} went wrong: ${messageOf(error)}`)
    ending = { state: 'failed', code: null, error: messageOf(error) }
  }
  state.runs.delete(session.id)
  state.starting.delete(session.id)
  state.interrupted.delete(session.id)
  const { next, ...outcome } = ending
  host.send('agent', { session: session.id, tail: log.tail, ...outcome })
  tellComments(host, session.id)
  // The agent may have changed the work.
  host.ws.lookAgain(session.id)
  void host.ws.tick()
  try {
    await next?.()
  } catch (error) {
    host.ws.emit('log', `what was to follow in ${nameOf(session)} went wrong: ${messageOf(error)}`)
  }
}

/** Runs a program in a worktree that is held for it, and lets the pages follow. */
export async function runIn(
  { host, state }: Bridge,
  session: WorktreeSession,
  log: RunLog,
  command: Omit<AgentCommand, 'cwd'>,
): Promise<WorktreeRunEnd> {
  // Apart from the log: what an earlier program of the same send was told mustn't be held against this one.
  const said = new RunLog()
  const run = startAgent({ ...command, cwd: session.path }, (text) => {
    said.add(text)
    log.add(text)
    tellRunning(host, session, log)
  })
  state.runs.set(session.id, run)
  tellRunning(host, session, log)
  const end = await run.ended
  state.runs.set(session.id, null)
  if (end.notStarted) log.add(`\n${end.failure}`)
  const wasInterrupted = state.interrupted.delete(session.id)
  return { ...end, said: said.tail, reason: reasonOf(end, said.tail), wasInterrupted }
}

export function tellRunning({ send }: BridgeHost, { id }: WorktreeSession, { tail }: RunLog): void {
  send('agent', { session: id, state: 'running', tail })
}

/** What log lines call a worktree. */
export function nameOf({ branch, id }: WorktreeSession): string {
  return branch || id
}
