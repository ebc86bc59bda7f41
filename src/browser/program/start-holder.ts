import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { PKG_ROOT } from '../../base/state/home.ts'
import type { Held } from '../holder/holder.ts'
import { reasonIn } from './install.ts'
import { launchArguments, profileDir } from './launch.ts'

/** An exit within this time is a failed start, and isn't retried. */
const SOON_MS = 10_000
/** Exit codes from here on mean that the program was killed. */
const KILLED = 128
/** Time and place in the browser's own code, at the start of its log lines. */
const LOG_PLACE = /^\[\d+\/\S+\] /

/** Starts the browser through its holder. `onEnded` gets the reason if the start has failed, else ''. */
export function startHolder(program: string, port: number, onEnded: (failure: string) => void): ChildProcess {
  mkdirSync(profileDir(), { recursive: true })
  const since = Date.now()
  // In its own process group, so that the browser outlives the engine.
  const holder = spawn(process.execPath, [join(PKG_ROOT, 'dist/src/browser-holder.js')], {
    detached: true,
    stdio: ['pipe', 'ignore', 'pipe'],
  })
  const held: Held = { port, program, args: launchArguments() }
  holder.stdin.on('error', () => {})
  holder.stdin.end(JSON.stringify(held))
  let said = ''
  holder.stderr.on('data', (piece) => {
    said += String(piece)
  })
  holder.unref()
  const stderr = holder.stderr as Socket
  stderr.unref()
  holder.on('error', ({ message }) => onEnded(message))
  holder.on('close', (code) => {
    const failed = code !== null && code > 0 && code < KILLED && Date.now() - since < SOON_MS
    onEnded(failed ? reasonIn(said).replace(LOG_PLACE, '') || `exit ${code}` : '')
  })
  return holder
}
