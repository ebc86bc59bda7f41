import type { UpdateChannel, UpdateState } from './updates.ts'

/** The desktop app's functions for the page: the global `quillmapDesktop`, which is absent in a browser. */
export interface DesktopBridge {
  /** Asks the user for a folder. Returns null if they cancel. */
  pickFolder(): Promise<string | null>
  /** Sets the number on the dock icon; 0 removes it. */
  setBadge(count: number): void
  getApp(): Promise<AppInfo | null>
  setApp(change: Partial<Pick<AppInfo, 'openAtLogin' | 'keepRunning'>>): Promise<void>
  /** Shows a file or folder from the state folder in the system's file browser. */
  reveal(path: string): void
  notify(notice: DesktopNotice): void
  /** Opens an email with this note to the makers. */
  feedback(note: string): void
  /** Captures the window as a PNG data URL. */
  capture(): Promise<string | null>
  /** Saves a diagnostics report. */
  diagnostics(): void
  /** Writes an error of the page to the app's log. */
  pageError(text: string): void
  getUpdate(): Promise<UpdateState | null>
  /** Resolves with the result when the check has finished. */
  checkUpdate(): Promise<UpdateState | null>
  restartToUpdate(): void
  downloadUpdate(): void
  setUpdateChannel(channel: UpdateChannel): void
  /** Adds a permanent listener for the updater's state. */
  onUpdate(run: (state: UpdateState) => void): void
  /** Returns the path of a file or folder dropped on the page, or '' if it has none. Absent in older apps. */
  droppedPath?(file: unknown): string
}

/**
 * The channel and kind of each function. Requests are answered, messages aren't, and subscriptions receive events from
 * the app.
 */
export const BRIDGE = {
  pickFolder: { channel: 'pick-folder', kind: 'request' },
  setBadge: { channel: 'badge', kind: 'message' },
  getApp: { channel: 'get-app', kind: 'request' },
  setApp: { channel: 'set-app', kind: 'request' },
  reveal: { channel: 'reveal', kind: 'message' },
  notify: { channel: 'notify', kind: 'message' },
  feedback: { channel: 'feedback', kind: 'message' },
  capture: { channel: 'capture', kind: 'request' },
  diagnostics: { channel: 'diagnostics', kind: 'message' },
  pageError: { channel: 'page-error', kind: 'message' },
  getUpdate: { channel: 'get-update', kind: 'request' },
  checkUpdate: { channel: 'check-update', kind: 'request' },
  restartToUpdate: { channel: 'restart-update', kind: 'message' },
  downloadUpdate: { channel: 'download-update', kind: 'message' },
  setUpdateChannel: { channel: 'update-channel', kind: 'message' },
  onUpdate: { channel: 'update-state', kind: 'subscription' },
} as const satisfies Record<
  Exclude<keyof DesktopBridge, 'droppedPath'>,
  { channel: string; kind: 'request' | 'message' | 'subscription' }
>

export interface AppInfo {
  openAtLogin: boolean
  /** Whether the app stays in the menu bar after its window is closed. */
  keepRunning: boolean
  version: string
  /** The path of the engine's log. */
  logs: string
  /** The version of the operating system. */
  os: string
  arch: string
}

export interface DesktopNotice {
  title: string
  body?: string
  /** The id of the change to open on click. With the suffix "#agent", its agent tab opens too. */
  session?: string
}
