import { execFile, execFileSync, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { PKG_ROOT } from '../../src/base/home.ts'
import { readJson } from '../../src/base/json-file.ts'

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
    memory: () => Number(execFileSync('ps', ['-o', 'rss=', '-p', `${engine.pid}`], { encoding: 'utf8' })) / 1024,
  }
}
