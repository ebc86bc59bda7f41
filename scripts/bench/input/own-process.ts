import { execFile, execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { readJson } from '../../../src/base/state/json-file.ts'

/** What a script of ours prints in JSON. This process remembers what it has read; that one has read nothing yet. */
export async function runScript<T>(script: string, ...args: readonly string[]): Promise<T> {
  const command = [join(PKG_ROOT, 'scripts/run.mjs'), script, ...args]
  const { stdout } = await promisify(execFile)(process.execPath, command, { cwd: PKG_ROOT })
  return JSON.parse(stdout)
}

export interface EngineProcess {
  ask(path: string, body?: RequestInit['body']): Promise<Response>
  /** What it takes now, in megabytes. */
  memory(): number
  /** The time that processors have spent on it and, where the system tells, on the programs it ran. */
  processorMs(): number
}

/** Starts an engine with a state folder of its own; it ends with this process. */
export function startEngine(state: string, repos: readonly string[], env: NodeJS.ProcessEnv = {}): EngineProcess {
  mkdirSync(state, { recursive: true })
  const program = join(PKG_ROOT, 'dist/bin/quillmap.js')
  const engine = spawn(process.execPath, [program, 'up', ...repos, '--port', '0'], {
    stdio: 'ignore',
    cwd: state,
    env: { ...process.env, QUILLMAP_HOME: state, ...env },
  })
  engine.unref()
  process.once('exit', () => engine.kill('SIGKILL'))
  return {
    ask(path, body) {
      const { port, token = '' } = readJson<{ port?: number; token?: string }>(join(state, 'server.json'), {})
      const init = { method: body ? 'POST' : 'GET', headers: { 'x-quillmap-token': token }, body }
      return fetch(`http://127.0.0.1:${port}${path}`, init)
    },
    processorMs: () => processorMsOf(engine.pid!),
    memory: () => Number(execFileSync('ps', ['-o', 'rss=', '-p', `${engine.pid}`], { encoding: 'utf8' })) / 1024,
  }
}

function processorMsOf(pid: number): number {
  const file = `/proc/${pid}/stat`
  if (existsSync(file)) {
    // In hundredths of a second: its own time for programs and system, then that of those it ran. Its name may hold blanks.
    const fields = readFileSync(file, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ')
    return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks) * 10, 0)
  }
  const [minutes, seconds] = execFileSync('ps', ['-o', 'time=', '-p', `${pid}`], { encoding: 'utf8' }).split(':')
  return (Number(minutes) * 60 + Number(seconds)) * 1000
}
