import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { closeSync, existsSync, openSync, readSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'

const MAX_TAIL = 4000
const MAX_REASON = 300

/** How often to look at what a program wrote. */
const LOOK_MS = 200
const BLOCK = 64 * 1024
const MOST_BLOCKS = 64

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

/** Starts an agent's program, and never throws; `onOutput` gets all it writes. The program goes on when this one ends. */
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
    // So it ends with a prompt that is too long for a command line.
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
  // It may end without reading its input; its exit code tells the story.
  child.stdin?.on('error', () => {})
  child.stdin?.end(input)
  return { pid: child.pid, interrupt: () => child.kill('SIGINT'), ended }
}

interface Output {
  /** What the program writes to, by its descriptor. */
  file: number
  /** Reads what is left. */
  end(): void
}

/** A file without a name, which goes by itself. A pipe would break when the engine ends, and Codex stops its work then. */
function openOutput(onText: (text: string) => void): Output {
  const path = join(tmpdir(), `quillmap-${randomUUID()}`)
  const file = openSync(path, 'wx+', 0o600)
  rmSync(path)
  const decoder = new StringDecoder()
  const block = Buffer.allocUnsafe(BLOCK)
  let at = 0
  const read = () => {
    // A program that never stops writing must not keep the engine.
    for (let nth = 0; nth < MOST_BLOCKS; nth++) {
      const length = readSync(file, block, 0, BLOCK, at)
      if (length === 0) return
      at += length
      onText(decoder.write(block.subarray(0, length)))
    }
  }
  const timer = setInterval(read, LOOK_MS)
  return {
    file,
    end() {
      clearInterval(timer)
      read()
      closeSync(file)
    },
  }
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
