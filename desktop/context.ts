import type { EngineChild } from './engine/engine-child.ts'
import type { Shell, ShellWindow } from './shell/shell.ts'
import type { Updater } from './updates/updater.ts'

/** The app's name as shown to the user. */
export const NAME = 'Quillo'

export const MAKER = 'Tavrel'

export interface App {
  shell: Shell
  engine: EngineChild
  window: WindowKeeper
  /** Undefined at the beginning of the start. */
  updater: Updater | undefined
  /** Whether this is a built app and doesn't run from source. Electron recognizes only some built apps. */
  packaged: boolean
  /** The engine's origin; undefined until an engine responds. */
  origin: string | undefined
  quitting: boolean
  /** Whether the app quits to install an update. */
  updating: boolean
  /** Sets `quitting` and quits. */
  quit(): void
  saveDiagnostics(): Promise<void>
  /** Updates the dot next to the tray icon. */
  refreshTray(): void
}

/** The app's only window, and events for its page. */
export interface WindowKeeper {
  current(): ShellWindow | undefined
  /** Shows the window, on another page if a hash is given. Before an engine responds, only stores the hash. */
  show(hash?: string): void
  /** Shows the window and dispatches a window event in its page. */
  tell(event: string, detail?: string): void
}

/** Whether a URL belongs to the engine's page. */
export function isOurPage(app: App, url: string): boolean {
  return app.origin !== undefined && URL.canParse(url) && new URL(url).origin === app.origin
}

/** Whether any server responds at the engine's address. */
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
