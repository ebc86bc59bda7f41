import { chmodSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { readJson, writeJson } from '../../base/state/json-file.ts'
import type { Host } from '../context/host.ts'

/** How the command line, the agents' hooks and the desktop app find the running engine. */
export interface ServerState {
  port: number
  token: string
  pid: number
}

type Owner = Pick<Host, 'port' | 'token' | 'stateFile'>

/** Points the state file at this engine. It holds the token, so only the person may read it. */
export function writeStateFile({ port, token, stateFile }: Owner): void {
  keepPrivate(dirname(stateFile))
  writeJson(stateFile, { port, token, pid: process.pid } satisfies ServerState, { mode: 0o600 })
}

/** Closes the state folder to everybody else: it holds copies of source. */
function keepPrivate(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch (error) {
    console.warn(`[quillmap] Couldn't close ${folder} to other users: ${(error as Error).message}`)
  }
}

/** Puts the state file back when it is gone or names an engine that is, so that hooks are never stranded. */
export function keepStateFile(engine: Owner): void {
  const found = readJson<Partial<ServerState>>(engine.stateFile, {})
  if (!needsUpkeep(found, engine.port, isAlive)) return
  writeStateFile(engine)
  const before = found.port ? `:${found.port}` : 'nothing'
  console.log(`[quillmap] server.json pointed at ${before}; pointed it back here so hooks reach this server`)
}

/** Whether the file names neither this engine nor another live one. */
export function needsUpkeep(found: Partial<ServerState>, port: number, isAlive: (pid: number) => boolean): boolean {
  if (found.pid === process.pid) return found.port !== port
  return found.pid === undefined || !isAlive(found.pid)
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    // A process that we may not signal is somebody else's, and only has the id of an engine that is gone.
    return false
  }
}
