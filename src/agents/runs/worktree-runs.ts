import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import { messageOf } from '../../base/message-of.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { type AgentCommand, type AgentProgram, type RunEnd, RunLog, reasonOf, startAgent } from './agent-run.ts'
import { type AgentsHost, notifyComments } from './agents-host.ts'
import { createRunFile } from './run-file.ts'

type Outcome<E = AgentRunEvent> = E extends { state: 'running' } ? never : Omit<E, 'session' | 'tail'>

/** The result of the work in a worktree. `next` is called when the worktree is free again. */
export type RunOutcome = Outcome & { next?: () => unknown }

/** `said` is the end of the program's output. `wasInterrupted` means that it was stopped for an urgent comment. */
export interface WorktreeRunEnd extends RunEnd {
  said: string
  reason: string | undefined
  wasInterrupted: boolean
}

/** Runs one job at a time in each worktree: a delivery, a new conversation or a command. */
export interface WorktreeRuns {
  /** Whether a job is running or about to start, by change id. */
  isBusy(id: string): boolean
  /**
   * Reserves a worktree immediately, and resolves with the result of `prepare`. Unless that is undefined, then runs
   * `work` and tells the pages how it has ended.
   */
  runExclusively<T>(
    change: WorktreeSession,
    log: RunLog,
    prepare: () => T | undefined | Promise<T | undefined>,
    work: (prepared: T) => Promise<RunOutcome>,
  ): Promise<T | undefined>
  /** Runs a program in a reserved worktree, and sends its output to the pages. */
  run(change: WorktreeSession, log: RunLog, command: Omit<AgentCommand, 'cwd'>): Promise<WorktreeRunEnd>
  sendProgress(change: WorktreeSession, log: RunLog): void
  /** Interrupts the program of a change, given by its id, for an urgent comment. */
  interrupt(id: string): void
}

export function createWorktreeRuns(host: AgentsHost): WorktreeRuns {
  const file = createRunFile(host.persist)
  /** By change id. Null while no program is running in a reserved worktree. */
  const programs = new Map<string, AgentProgram | null>()
  /** Ids of the changes whose program was stopped for an urgent comment. */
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
    // The agent may have edited files.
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
    // A program started by an earlier engine may still be running.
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
      // Separate from the log, which may contain errors of an earlier program in the same delivery.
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

/** Returns the name of a change for log lines. */
export function changeLabel({ branch, id }: WorktreeSession): string {
  return branch || id
}
