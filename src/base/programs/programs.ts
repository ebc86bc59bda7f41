import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

export interface ProgramOptions {
  cwd?: string
  /** The whole environment. Default: that of this process. */
  env?: NodeJS.ProcessEnv
  /** Standard input. Default: empty. */
  input?: string
  timeoutMs?: number
  /** In bytes, for stdout and stderr each. A program that writes more is stopped. */
  maxOutput?: number
  signal?: AbortSignal
}

export interface ProgramResult {
  ok: boolean
  /** The exit status; null if the program didn't start or was stopped. */
  code: number | null
  /** The output until the end, even after a failure. `bytes` is the same before decoding. */
  readonly stdout: string
  bytes: Buffer
  stderr: string
  /** Why the program failed, in words for the user; '' if it succeeded. */
  reason: string
}

interface Ending {
  command: string
  cwd?: string
  code: number | null
  killedBy: string | null
  stdout: Buffer
  stderr: Buffer
  startError?: Error
  /** Why this module stopped the program. */
  stopped?: string
}

const NOT_STARTED = { code: null, killedBy: null, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) }

const MAX_OUTPUT = 64 * 1024 * 1024

// Time for a stopped program to end, so that git can remove its lock files, before it is killed.
const GRACE_MS = 2000

/** Never rejects, even if the program can't be started. */
export function runProgram(
  command: string,
  args: readonly string[],
  options: ProgramOptions = {},
): Promise<ProgramResult> {
  const { cwd, env, input, timeoutMs, maxOutput = MAX_OUTPUT, signal } = options
  const start = { ...NOT_STARTED, command, cwd }
  if (signal?.aborted) return Promise.resolve(resultOf({ ...start, stopped: 'it was cancelled' }))

  return new Promise((resolve) => {
    let child: ChildProcess
    try {
      child = spawn(command, args, {
        cwd,
        env,
        windowsHide: true,
        stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      })
    } catch (error) {
      // Some errors are thrown, such as too many arguments. Others are reported by an event.
      resolve(resultOf({ ...start, startError: error as Error }))
      return
    }

    let startError: Error | undefined
    let stopped: string | undefined
    let killTimer: NodeJS.Timeout | undefined
    const stop = (why: string) => {
      if (stopped) return
      stopped = why
      child.kill()
      killTimer = setTimeout(() => {
        child.kill('SIGKILL')
        // A program that waits for a network drive can't be killed until the drive responds.
        killTimer = setTimeout(() => finish(null, null), GRACE_MS)
        child.unref()
      }, GRACE_MS)
      // A child process of the program may keep these open forever.
      child.stdout?.destroy()
      child.stderr?.destroy()
    }
    const cancel = () => stop('it was cancelled')
    const timer = timeoutMs ? setTimeout(() => stop(tookTooLong(timeoutMs)), timeoutMs) : undefined
    signal?.addEventListener('abort', cancel, { once: true })

    const collect = (stream: NodeJS.ReadableStream | null) => {
      const chunks: Buffer[] = []
      let size = 0
      stream?.on('data', (chunk: Buffer) => {
        chunks.push(chunk)
        size += chunk.length
        if (size > maxOutput) stop(wroteTooMuch(maxOutput))
      })
      return () => Buffer.concat(chunks).subarray(0, maxOutput)
    }
    const stdout = collect(child.stdout)
    const stderr = collect(child.stderr)

    const finish = (code: number | null, killedBy: string | null) => {
      clearTimeout(timer)
      clearTimeout(killTimer)
      signal?.removeEventListener('abort', cancel)
      const output = { stdout: stdout(), stderr: stderr() }
      resolve(resultOf({ command, cwd, code, killedBy, ...output, startError, stopped }))
    }
    child.on('error', (error) => {
      // Without a process id the program never started, and 'close' may not follow.
      if (child.pid !== undefined) return
      startError = error
      finish(null, null)
    })
    child.on('close', finish)

    // A program may end without reading its input.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}

/** Like `runProgram`, but blocks the thread. */
export function runProgramSync(
  command: string,
  args: readonly string[],
  options: Omit<ProgramOptions, 'signal'> = {},
): ProgramResult {
  const { cwd, env, input, timeoutMs, maxOutput = MAX_OUTPUT } = options
  const start = { ...NOT_STARTED, command, cwd }
  try {
    const run = spawnSync(command, args, {
      cwd,
      env,
      input,
      timeout: timeoutMs,
      maxBuffer: maxOutput,
      windowsHide: true,
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    })
    const error = run.error as NodeJS.ErrnoException | undefined
    if (error && !run.pid) return resultOf({ ...start, startError: error })
    return resultOf({
      ...start,
      code: run.status,
      killedBy: run.signal,
      stdout: run.stdout.subarray(0, maxOutput),
      stderr: run.stderr.subarray(0, maxOutput),
      stopped:
        error?.code === 'ENOBUFS' ? wroteTooMuch(maxOutput) : error?.code === 'ETIMEDOUT' ? tookTooLong(timeoutMs) : '',
    })
  } catch (error) {
    return resultOf({ ...start, startError: error as Error })
  }
}

/** The program keeps running independently. Errors are ignored. */
export function startProgram(command: string, args: readonly string[], options: { cwd?: string } = {}): void {
  try {
    const child = spawn(command, args, { cwd: options.cwd, detached: true, stdio: 'ignore' })
    child.on('error', () => {})
    child.unref()
  } catch {}
}

function resultOf(ending: Ending): ProgramResult {
  const stderr = ending.stderr.toString()
  const reason = reasonOf(ending, stderr)
  let text: string | undefined
  return {
    ok: reason === '',
    code: ending.stopped ? null : ending.code,
    bytes: ending.stdout,
    // Decoded on first use: some outputs are long and binary.
    get stdout() {
      text ??= ending.stdout.toString()
      return text
    },
    stderr,
    reason,
  }
}

function reasonOf({ command, cwd, code, killedBy, startError, stopped }: Ending, stderr: string): string {
  if (startError) return whyNotStarted(command, cwd, startError)
  if (stopped) return stopped
  if (code === 0) return ''
  // Programs print the error last, after progress and advice.
  const said = stderr
    .trim()
    .split(/\s*\n\s*/)
    .slice(-2)
    .join(' ')
  return said || (killedBy ? `it was ended by ${killedBy}` : `it ended with exit status ${code}`)
}

function whyNotStarted(command: string, cwd: string | undefined, error: NodeJS.ErrnoException): string {
  if (error.code !== 'ENOENT') return `${command} couldn't be started (${error.message})`
  // The system reports a missing working folder as if the program were missing.
  if (cwd !== undefined && !existsSync(cwd)) return `the folder ${cwd} doesn't exist`
  return `${command} isn't installed or isn't on the search path`
}

function tookTooLong(timeoutMs = 0): string {
  return `it took longer than ${timeoutMs / 1000} s`
}

function wroteTooMuch(maxOutput: number): string {
  return `it wrote more than ${maxOutput} bytes`
}
