import { appendFileSync } from 'node:fs'
import type { UpdateChannel } from '../../common/records/updates.ts'
import { home } from '../../src/base/state/home.ts'
import { changeJson, readJson } from '../../src/base/state/json-file.ts'

/** The app's own settings, in `desktop.json`. */
export interface DesktopPrefs {
  /**
   * The port of the last engine that the app started. Reusing it keeps the page's settings, which belong to the
   * address.
   */
  port?: number
  /** Unless false, the app stays in the menu bar when its window is closed. */
  keepRunning?: boolean
  toldAboutMenuBar?: boolean
  updateChannel?: UpdateChannel
  /** A random id that decides when this copy gets a gradual release. */
  installId?: string
}

export const readPrefs = (): DesktopPrefs => readJson<DesktopPrefs>(home('desktop.json'), {})

/** Changes the given settings and keeps the others. */
export function writePrefs(change: DesktopPrefs): void {
  changeJson<DesktopPrefs>(home('desktop.json'), {}, (old) => ({ ...old, ...change }), { indent: 2 })
}

/** Adds a line to the app's own log. */
export function noteEvent(text: string): void {
  try {
    appendFileSync(home('desktop.log'), `${new Date().toISOString()} ${text}\n`)
  } catch {
    // A logging error must not affect the app.
  }
}

export function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error)
}
