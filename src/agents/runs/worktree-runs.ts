import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import { messageOf } from '../../base/message-of.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { type AgentCommand, type AgentProgram, type RunEnd, RunLog, reasonOf, startAgent } from './agent-run.ts'
import { type AgentsHost, tellComments } from './agents-host.ts'
import { createRunFile } from './run-file.ts'

type Outcome<E = AgentRunEvent> = E extends { state: 'running' } ? never : Omit<E, 'session' | 'tail'>

/** How the work in a worktree ended, and what is to follow once it is free. */
export type Ending = Outcome & { next?: () => unknown }

/** The program's own end, why it failed in its own words, and whether it was asked to stop for an urgent comment. */
export interface WorktreeRunEnd extends RunEnd {
  said: string
  reason: string | undefined
  wasInterrupted: boolean
}

/** What runs in the worktrees: one send, new conversation or command at a time in each. */
export interface WorktreeRuns {
  /** Whether something runs in a worktree, by its session id, or is just about to. */
  isOccupied(id: string): boolean
  /**
   * Occupies a worktree from this very moment until `work` has ended: nothing else runs there meanwhile. `prepare` says what it
   * is about, which is the result; nothing, and the worktree is free again. After that, however the work goes, the pages hear
   * how it ended: the result doesn't wait for it.
   */
  occupy<T>(
    session: WorktreeSession,
    log: RunLog,
    prepare: () => T | undefined | Promise<T | undefined>,
    work: (prepared: T) => Promise<Ending>,
  ): Promise<T | undefined>
  /** Runs a program in a worktree that is occupied for it, and lets the pages follow. */
  run(session: WorktreeSession, log: RunLog, command: Omit<AgentCommand, 'cwd'>): Promise<WorktreeRunEnd>
  /** Lets the pages follow what the log says so far. */
  tellProgress(session: WorktreeSession, log: RunLog): void
  /** Interrupts the program in a worktree, by its session id, for an urgent comment. */
  hurry(id: string): void
}

export function createWorktreeRuns(host: AgentsHost): WorktreeRuns {
  const file = createRunFile(host.persist)
  /** By session id; null while there is no program to interrupt. */
  const programs = new Map<string, AgentProgram | null>()
  /** Those whose program was asked to stop for an urgent comment. */
  const interrupted = new Set<string>()

  function tellProgress({ id }: WorktreeSession, { tail }: RunLog): void {
    host.send('agent', { session: id, state: 'running', tail })
  }

  async function finish(session: WorktreeSession, log: RunLog, work: Promise<Ending>): Promise<void> {
    let ending: Ending
    try {
      ending = await work
    } catch (error) {
      host.ws.emit('log', `a run in ${nameOf(session)} went wrong: ${messageOf(error)}`)
      ending = { state: 'failed', code: null, error: messageOf(error) }
    }
    programs.delete(session.id)
    interrupted.delete(session.id)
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

  return {
    tellProgress,
    // The run of an earlier engine may go on.
    isOccupied: (id) => programs.has(id) || file.isRunning(id),
    async occupy(session, log, prepare, work) {
      programs.set(session.id, null)
      let prepared: Awaited<ReturnType<typeof prepare>>
      try {
        prepared = await prepare()
      } finally {
        if (prepared === undefined) programs.delete(session.id)
      }
      if (prepared !== undefined) void finish(session, log, work(prepared))
      return prepared
    },
    async run(session, log, command) {
      // Apart from the log: what an earlier program of the same send was told mustn't be held against this one.
      const said = new RunLog()
      const program = startAgent({ ...command, cwd: session.path }, (text) => {
        said.add(text)
        log.add(text)
        tellProgress(session, log)
      })
      programs.set(session.id, program)
      file.began(session.id, program.pid)
      tellProgress(session, log)
      const end = await program.ended
      file.ended(session.id)
      programs.set(session.id, null)
      if (end.notStarted) log.add(`\n${end.failure}`)
      const wasInterrupted = interrupted.delete(session.id)
      return { ...end, said: said.tail, reason: reasonOf(end, said.tail), wasInterrupted }
    },
    hurry(id) {
      if (!interrupted.has(id) && programs.get(id)?.interrupt()) interrupted.add(id)
    },
  }
}

/** What log lines call a worktree. */
export function nameOf({ branch, id }: WorktreeSession): string {
  return branch || id
}
