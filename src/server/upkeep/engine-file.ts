import { chmodSync, mkdirSync } from 'node:fs'
import { engineFile, findEngine, namedEngine, type RunningEngine } from '../../base/state/engine-client.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import type { Host } from '../context/host.ts'

type ThisEngine = Pick<Host, 'port' | 'token'>

/** Makes the engine file point to this engine. Only the user may read it, since it contains the token. */
export function writeEngineFile({ port, token }: ThisEngine): void {
  keepPrivate(home())
  writeJson(engineFile(), { port, token, pid: process.pid } satisfies RunningEngine, { mode: 0o600 })
}

/** Denies other users access to the state folder, which contains copies of source code. */
function keepPrivate(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch (error) {
    console.warn(`[quillmap] Couldn't close ${folder} to other users: ${(error as Error).message}`)
  }
}

/** Restores the engine file if it is missing or names an engine that has ended. Hooks find the engine by it. */
export function keepEngineFile(engine: ThisEngine): void {
  const running = findEngine()
  if (running && (running.pid !== process.pid || running.port === engine.port)) return
  const named = namedEngine()
  writeEngineFile(engine)
  const before = named ? `:${named.port}` : 'nothing'
  console.log(`[quillmap] server.json pointed at ${before}; pointed it back here so hooks reach this server`)
}
