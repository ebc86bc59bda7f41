import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { closeSync, existsSync, fstatSync, openSync, readSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'

const MAX_TAIL = 4000
const MAX_REASON = 300

/** How often to read a program's output. */
const POLL_MS = 200
const BLOCK = 64 * 1024
const MOST_BLOCKS = 64

export interface AgentCommand {
  program: string
  args: readonly string[]
  cwd: string
  /** The complete environment. Defaults to the engine's own. */
  env?: NodeJS.ProcessEnv
  /**
   * Text for standard input. If there is none, standard input is closed, or agents would continue to read after their
   * prompt.
   */
  input?: string
}

export interface RunEnd {
  /** The exit code, or null if the program didn't start or was ended by a signal. */
  code: number | null
  /** The reason for the failure. Undefined if the program succeeded. */
  failure?: string
  notStarted?: true
}

export interface AgentProgram {
  /** Undefined if the program couldn't be started. */
  pid: number | undefined
  /** Sends SIGINT, like Ctrl+C. Returns false if the program has already ended. */
  interrupt(): boolean
  ended: Promise<RunEnd>
}

/** The end of a run's output. */
export class RunLog {
  tail = ''

  constructor(start = '') {
    this.add(start)
  }

  add(text: string): void {
    this.tail = (this.tail + text).slice(-MAX_TAIL)
  }
}

/**
 * Starts an agent's program. `onOutput` gets its output, always including the end. Never throws. The program continues if
 * the engine ends.
 */
export function startAgent(command: AgentCommand, onOutput: (text: string) => void): AgentProgram {
  const { program, args, cwd, env, input } = command
  let output: Output | undefined
  let child: ChildProcess
  try {
    output = openOutput(onOutput)
    const stdin = input === undefined ? 'ignore' : 'pipe'
    child = spawn(program, args, { cwd, env, windowsHide: true, stdio: [stdin, output.file, output.file] })
  } catch (error) {
    output?.end()
    // Happens if the prompt is too long for a command line, for example.
    return { pid: undefined, interrupt: () => false, ended: Promise.resolve(notStarted(command, error as Error)) }
  }
  const ended = new Promise<RunEnd>((resolve) => {
    const end = (how: RunEnd) => {
      output.end()
      resolve(how)
    }
    child.on('error', (error) => child.pid === undefined && end(notStarted(command, error)))
    child.on('exit', (code, signal) => end(exited(code, signal)))
  })
  // The program may end without reading its input. Its exit code is enough.
  child.stdin?.on('error', () => {})
  child.stdin?.end(input)
  return { pid: child.pid, interrupt: () => child.kill('SIGINT'), ended }
}

interface Output {
  /** The file descriptor that the program writes to. */
  file: number
  /** Reads the end of the output, and closes the file. */
  end(): void
}

/**
 * Opens a temporary file that is already deleted. A pipe would break when the engine ends, and Codex would then stop
 * working.
 */
function openOutput(onText: (text: string) => void): Output {
  const path = join(tmpdir(), `quillmap-${randomUUID()}`)
  const file = openSync(path, 'wx+', 0o600)
  rmSync(path)
  const decoder = new StringDecoder()
  const block = Buffer.allocUnsafe(BLOCK)
  let at = 0
  const read = () => {
    // Limit each read, so that a program with endless output can't block the engine.
    for (let nth = 0; nth < MOST_BLOCKS; nth++) {
      const length = readSync(file, block, 0, BLOCK, at)
      if (length === 0) return
      at += length
      onText(decoder.write(block.subarray(0, length)))
    }
  }
  const timer = setInterval(read, POLL_MS)
  return {
    file,
    end() {
      clearInterval(timer)
      // If too much is left, skip its beginning: errors are at the end.
      at = Math.max(at, fstatSync(file).size - MOST_BLOCKS * BLOCK)
      read()
      closeSync(file)
    },
  }
}

/**
 * Returns why a run failed: if possible, the last line of its output that looks like an error. Undefined if it
 * succeeded.
 */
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
  // If the working folder is missing, the system reports that the program is.
  if (!existsSync(cwd)) return `The folder ${cwd} doesn't exist.`
  return `${program} isn't on the PATH Quillo runs with.`
}
