import type { EngineChild } from './engine/engine-child.ts'
import type { Shell, ShellWindow } from './shell/shell.ts'
import type { Updater } from './updates/updater.ts'

/** What people read as the app's name. */
export const NAME = 'Quillo'

/** Who makes it. */
export const MAKER = 'Tavrel'

/** What the parts of the app share. */
export interface App {
  shell: Shell
  engine: EngineChild
  window: WindowKeeper
  /** Undefined until the app has started so far. */
  updater: Updater | undefined
  /** Whether this is a built app: the shell knows some only by their name. */
  packaged: boolean
  /** The engine's address; undefined until one answers. */
  origin: string | undefined
  /** Whether a quit has begun. */
  quitting: boolean
  /** Whether it is the installer's. */
  updating: boolean
  /** Marks the app as quitting, and quits. */
  quit(): void
  saveDiagnostics(): Promise<void>
  /** Has the tray say anew whether changes wait. */
  refreshTray(): void
}

/** The one window, and the way to say something to the page in it. */
export interface WindowKeeper {
  current(): ShellWindow | undefined
  /** Shows the window, on another page when a hash is given. Before there is an engine, it opens as soon as there is one. */
  show(hash?: string): void
  /** Shows the window and fires a window event in its page. */
  tell(event: string, detail?: string): void
}

/** Whether an address is one of the engine's page: its scheme, host and port are the engine's. */
export function isOurPage(app: App, url: string): boolean {
  return app.origin !== undefined && URL.canParse(url) && new URL(url).origin === app.origin
}

/** Whether anything at all answers at the engine's address. */
export async function engineAnswers({ origin }: App, waitMs: number): Promise<boolean> {
  if (!origin) return false
  try {
    const answer = await fetch(`${origin}/hello`, { signal: AbortSignal.timeout(waitMs) })
    await answer.body?.cancel()
    return true
  } catch {
    return false
  }
}
