import type { UpdateChannel, UpdateState } from './updates.ts'

/** All that the page can ask of the desktop app, as `quillmapDesktop` in its global scope; absent in a browser. */
export interface DesktopBridge {
  /** The folder the person chose. */
  pickFolder(): Promise<string | null>
  /** The number on the dock; 0 clears it. */
  setBadge(count: number): void
  getApp(): Promise<AppInfo | null>
  setApp(change: Partial<Pick<AppInfo, 'openAtLogin' | 'keepRunning'>>): Promise<void>
  /** Shows a file or folder of the state folder in the system's file browser. */
  reveal(path: string): void
  notify(notice: DesktopNotice): void
  /** Opens a mail to the makers with this note. */
  feedback(note: string): void
  /** The window as a PNG data URL. */
  capture(): Promise<string | null>
  /** Saves a diagnostics report. */
  diagnostics(): void
  /** Notes an error of the page in the app's log. */
  pageError(text: string): void
  getUpdate(): Promise<UpdateState | null>
  /** The state in which the check ends. */
  checkUpdate(): Promise<UpdateState | null>
  restartToUpdate(): void
  downloadUpdate(): void
  setUpdateChannel(channel: UpdateChannel): void
  /** Adds a listener for every new state of the updater; it stays. */
  onUpdate(run: (state: UpdateState) => void): void
  /** The path of a file or folder that was dropped on the page; empty when it has none. Older apps don't know it. */
  droppedPath?(file: unknown): string
}

/** The way each member takes to the app: a request is answered, a message is not, and a subscription hears what is pushed. */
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
  /** Closing the window leaves the app in the menu bar. */
  keepRunning: boolean
  version: string
  /** The path of the engine's log. */
  logs: string
  /** The system's version. */
  os: string
  arch: string
}

export interface DesktopNotice {
  title: string
  body?: string
  /** The change that a click opens; with "#agent" behind it, at its conversation. */
  session?: string
}
