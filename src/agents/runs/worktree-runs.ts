import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import { messageOf } from '../../base/message-of.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { type AgentCommand, type AgentProgram, type RunEnd, RunLog, reasonOf, startAgent } from './agent-run.ts'
import { type AgentsHost, notifyComments } from './agents-host.ts'
import { createRunFile } from './run-file.ts'

type Outcome<E = AgentRunEvent> = E extends { state: 'running' } ? never : Omit<E, 'session' | 'tail'>

/** How the work in a worktree ended, and what is to follow once it is free. */
export type RunOutcome = Outcome & { next?: () => unknown }

/** The program's own end, why it failed in its own words, and whether it was asked to stop for an urgent comment. */
export interface WorktreeRunEnd extends RunEnd {
  said: string
  reason: string | undefined
  wasInterrupted: boolean
}

/** What runs in the worktrees: one send, new conversation or command at a time in each. */
export interface WorktreeRuns {
  /** Whether something runs in a worktree, by its session id, or is just about to. */
  isBusy(id: string): boolean
  /**
   * Occupies a worktree from this very moment until `work` has ended: nothing else runs there meanwhile. `prepare` says what it
   * is about, which is the result; nothing, and the worktree is free again. After that, however the work goes, the pages hear
   * how it ended: the result doesn't wait for it.
   */
  runExclusively<T>(
    change: WorktreeSession,
    log: RunLog,
    prepare: () => T | undefined | Promise<T | undefined>,
    work: (prepared: T) => Promise<RunOutcome>,
  ): Promise<T | undefined>
  /** Runs a program in a worktree that is occupied for it, and lets the pages follow. */
  run(change: WorktreeSession, log: RunLog, command: Omit<AgentCommand, 'cwd'>): Promise<WorktreeRunEnd>
  /** Lets the pages follow what the log says so far. */
  sendProgress(change: WorktreeSession, log: RunLog): void
  /** Interrupts the program in a worktree, by its session id, for an urgent comment. */
  interrupt(id: string): void
}

export function createWorktreeRuns(host: AgentsHost): WorktreeRuns {
  const file = createRunFile(host.persist)
  /** By session id; null while there is no program to interrupt. */
  const programs = new Map<string, AgentProgram | null>()
  /** Those whose program was asked to stop for an urgent comment. */
  const interrupted = new Set<string>()

  function sendProgress({ id }: WorktreeSession, { tail }: RunLog): void {
    host.send('agent', { session: id, state: 'running', tail })
  }

  async function finish(change: WorktreeSession, log: RunLog, work: Promise<RunOutcome>): Promise<void> {
    let ending: RunOutcome
    try {
      ending = await work
    } catch (error) {
      host.tracker.emit('log', `a run in ${changeLabel(change)} went wrong: ${messageOf(error)}`)
      ending = { state: 'failed', code: null, error: messageOf(error) }
    }
    programs.delete(change.id)
    interrupted.delete(change.id)
    const { next, ...outcome } = ending
    host.send('agent', { session: change.id, tail: log.tail, ...outcome })
    notifyComments(host, change.id)
    // The agent may have changed the work.
    host.tracker.requestCheck(change.id)
    void host.tracker.tick()
    try {
      await next?.()
    } catch (error) {
      host.tracker.emit('log', `what was to follow in ${changeLabel(change)} went wrong: ${messageOf(error)}`)
    }
  }

  return {
    sendProgress,
    // The run of an earlier engine may go on.
    isBusy: (id) => programs.has(id) || file.isRunning(id),
    async runExclusively(change, log, prepare, work) {
      programs.set(change.id, null)
      let prepared: Awaited<ReturnType<typeof prepare>>
      try {
        prepared = await prepare()
      } finally {
        if (prepared === undefined) programs.delete(change.id)
      }
      if (prepared !== undefined) void finish(change, log, work(prepared))
      return prepared
    },
    async run(change, log, command) {
      // Apart from the log: what an earlier program of the same send was told mustn't be held against this one.
      const said = new RunLog()
      const program = startAgent({ ...command, cwd: change.path }, (text) => {
        said.add(text)
        log.add(text)
        sendProgress(change, log)
      })
      programs.set(change.id, program)
      file.began(change.id, program.pid)
      sendProgress(change, log)
      const end = await program.ended
      file.ended(change.id)
      programs.set(change.id, null)
      if (end.notStarted) log.add(`\n${end.failure}`)
      const wasInterrupted = interrupted.delete(change.id)
      return { ...end, said: said.tail, reason: reasonOf(end, said.tail), wasInterrupted }
    },
    interrupt(id) {
      if (!interrupted.has(id) && programs.get(id)?.interrupt()) interrupted.add(id)
    },
  }
}

/** What log lines call a worktree. */
export function changeLabel({ branch, id }: WorktreeSession): string {
  return branch || id
}
