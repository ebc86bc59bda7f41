import { appendFileSync } from 'node:fs'
import type { UpdateChannel } from '../../common/records/updates.ts'
import { home } from '../../src/base/state/home.ts'
import { changeJson, readJson } from '../../src/base/state/json-file.ts'

/** What the app remembers from start to start. */
export interface DesktopPrefs {
  /** Where the engine that this app started last listens: the page keeps its settings by that address. */
  port?: number
  /** Unless false, closing the window leaves the app in the menu bar. */
  keepRunning?: boolean
  toldAboutMenuBar?: boolean
  updateChannel?: UpdateChannel
  /** Tells this install from others while a new version goes out to some. */
  installId?: string
}

export const readPrefs = (): DesktopPrefs => readJson<DesktopPrefs>(home('desktop.json'), {})

/** Lays the given fields over what is there. */
export function writePrefs(change: DesktopPrefs): void {
  changeJson<DesktopPrefs>(home('desktop.json'), {}, (old) => ({ ...old, ...change }), { indent: 2 })
}

/** Adds a line to the log of the app's own trouble. */
export function noteEvent(text: string): void {
  try {
    appendFileSync(home('desktop.log'), `${new Date().toISOString()} ${text}\n`)
  } catch {
    // Trouble with the log must not become trouble of the app.
  }
}

/** What is known of an error: the way to it, else its message. */
export function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error)
}
