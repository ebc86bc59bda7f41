import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { Socket } from 'node:net'

const MAX_TAIL = 4000
const MAX_REASON = 300

/** A program that the agent left running may hold the output open for ever. */
const LINGER_MS = 2000

export interface AgentCommand {
  program: string
  args: readonly string[]
  cwd: string
  /** The whole environment; the engine's own when left out. */
  env?: NodeJS.ProcessEnv
  /** Written to its input, which is closed otherwise: agents would go on reading after their prompt. */
  input?: string
}

export interface RunEnd {
  /** The exit code; null when it didn't start or was ended by a signal. */
  code: number | null
  /** How it failed; undefined when it ended well. */
  failure?: string
  /** It never ran. */
  notStarted?: true
}

/** An agent's program that was started. */
export interface AgentProgram {
  /** Undefined when it didn't start. */
  pid: number | undefined
  /** Asks it to stop, as Ctrl+C does; false when it is over. */
  interrupt(): boolean
  ended: Promise<RunEnd>
}

/** What a run has said so far, or rather the end of it. */
export class RunLog {
  tail = ''

  constructor(start = '') {
    this.add(start)
  }

  add(text: string): void {
    this.tail = (this.tail + text).slice(-MAX_TAIL)
  }
}

/** Starts an agent's program, and never throws; `onOutput` gets all it writes. */
export function startAgent(
  command: AgentCommand,
  onOutput: (text: string) => void,
  { lingerMs = LINGER_MS } = {},
): AgentProgram {
  const { program, args, cwd, env, input } = command
  let child: ChildProcess
  try {
    const stdin = input === undefined ? 'ignore' : 'pipe'
    child = spawn(program, args, { cwd, env, windowsHide: true, stdio: [stdin, 'pipe', 'pipe'] })
  } catch (error) {
    // So it ends with a prompt that is too long for a command line.
    return { pid: undefined, interrupt: () => false, ended: Promise.resolve(notStarted(command, error as Error)) }
  }
  const ended = new Promise<RunEnd>((resolve) => {
    let isOver = false
    const end = (how: RunEnd) => {
      isOver = true
      resolve(how)
    }
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => !isOver && onOutput(text))
    }
    child.on('error', (error) => child.pid === undefined && end(notStarted(command, error)))
    child.on('exit', (code, signal) => {
      const leave = () => {
        // Still read, for whoever writes there would stop or stumble; but no reason for the engine to stay.
        for (const stream of [child.stdout, child.stderr]) (stream as Socket | null)?.unref()
        end(exited(code, signal))
      }
      const timer = setTimeout(leave, lingerMs).unref()
      child.on('close', () => {
        clearTimeout(timer)
        end(exited(code, signal))
      })
    })
  })
  // It may end without reading its input; its exit code tells the story.
  child.stdin?.on('error', () => {})
  child.stdin?.end(input)
  return { pid: child.pid, interrupt: () => child.kill('SIGINT'), ended }
}

/** Why a run failed, in its own words where it has any: the last line that reads like an error. Undefined if it didn't. */
export function reasonOf({ failure, notStarted }: RunEnd, tail: string): string | undefined {
  const said = failure && !notStarted ? tail.trim().split('\n').findLast(soundsWrong)?.trim() : undefined
  return (said || failure)?.slice(0, MAX_REASON)
}

function soundsWrong(line: string): boolean {
  return /error|failed|not |denied|invalid/i.test(line)
}

function exited(code: number | null, signal: string | null): RunEnd {
  return code === 0 ? { code } : { code, failure: `exit ${code ?? signal}` }
}

function notStarted({ program, cwd }: AgentCommand, error: NodeJS.ErrnoException): RunEnd {
  return { code: null, failure: whyNotStarted(program, cwd, error), notStarted: true }
}

function whyNotStarted(program: string, cwd: string, error: NodeJS.ErrnoException): string {
  if (error.code === 'E2BIG') return `The message is too long to start ${program} with.`
  if (error.code === 'ERR_INVALID_ARG_VALUE') return `The message has a NUL character, which ${program} can't be given.`
  if (error.code !== 'ENOENT') return error.message
  // The system reports a missing working folder as if the program were missing.
  if (!existsSync(cwd)) return `The folder ${cwd} doesn't exist.`
  return `${program} isn't on the PATH Quillo runs with.`
}
