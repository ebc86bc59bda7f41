import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { PKG_ROOT } from '../../base/state/home.ts'
import type { Held } from '../holder/holder.ts'
import { reasonIn } from './install.ts'
import { launchArguments, profileDir } from './launch.ts'

/** Who ends by themselves so soon would do so again. */
const SOON_MS = 10_000
/** From here on, a status tells that somebody ended the program. */
const KILLED = 128
/** When and where in the browser's own code a line of its log was written. */
const LOG_PLACE = /^\[\d+\/\S+\] /

/**
 * Starts the browser, with the small program that holds it, and tells when it has ended: with the reason when it couldn't
 * start, and another try would be in vain.
 */
export function startHolder(program: string, port: number, onEnded: (failure: string) => void): ChildProcess {
  mkdirSync(profileDir(), { recursive: true })
  const since = Date.now()
  // In a group of its own, so that the agents' pages stay when the engine ends.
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
