import { type ChildProcess, execFile, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { readJson } from '../../../src/base/state/json-file.ts'

/** Runs one of our scripts, and returns the JSON that it prints. In a new process, nothing is cached. */
export async function runScript<T>(script: string, ...args: readonly string[]): Promise<T> {
  const command = [join(PKG_ROOT, 'scripts/run.mjs'), script, ...args]
  const { stdout } = await promisify(execFile)(process.execPath, command, { cwd: PKG_ROOT })
  return JSON.parse(stdout)
}

export interface EngineProcess {
  ask(path: string, body?: RequestInit['body']): Promise<Response>
  /** Returns the current memory usage, in megabytes. */
  memory(): number
  /** Returns the processor time of the engine so far. On Linux, this includes the programs that it has run. */
  processorMs(): number
  stop(): void
}

const engines = new Set<ChildProcess>()

/** Kills all engines. When it resolves, they no longer write files. */
export async function stopEngines(): Promise<void> {
  await Promise.all(
    Array.from(engines, (engine) => {
      // Otherwise, this process could exit first.
      engine.ref()
      engine.kill('SIGKILL')
      return once(engine, 'exit')
    }),
  )
}

/** Starts an engine with its own state folder. It is killed when this process exits. */
export function startEngine(state: string, repos: readonly string[], env: NodeJS.ProcessEnv = {}): EngineProcess {
  mkdirSync(state, { recursive: true })
  const program = join(PKG_ROOT, 'dist/bin/quillmap.js')
  const engine = spawn(process.execPath, [program, 'up', ...repos, '--port', '0'], {
    stdio: 'ignore',
    cwd: state,
    env: { ...process.env, QUILLMAP_HOME: state, ...env },
  })
  engine.unref()
  engines.add(engine)
  engine.once('exit', () => engines.delete(engine))
  process.once('exit', () => engine.kill('SIGKILL'))
  return {
    ask(path, body) {
      const { port, token = '' } = readJson<{ port?: number; token?: string }>(join(state, 'server.json'), {})
      const init = { method: body ? 'POST' : 'GET', headers: { 'x-quillmap-token': token }, body }
      return fetch(`http://127.0.0.1:${port}${path}`, init)
    },
    processorMs: () => processorMsOf(engine.pid!),
    stop: () => void engine.kill('SIGKILL'),
    memory: () => Number(execFileSync('ps', ['-o', 'rss=', '-p', `${engine.pid}`], { encoding: 'utf8' })) / 1024,
  }
}

function processorMsOf(pid: number): number {
  const file = `/proc/${pid}/stat`
  if (existsSync(file)) {
    // After the name, which may contain spaces: user and system times of the process and its children, in 1/100 s.
    const fields = readFileSync(file, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ')
    return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks) * 10, 0)
  }
  const [minutes, seconds] = execFileSync('ps', ['-o', 'time=', '-p', `${pid}`], { encoding: 'utf8' }).split(':')
  return (Number(minutes) * 60 + Number(seconds)) * 1000
}
