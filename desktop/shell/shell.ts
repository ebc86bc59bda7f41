import type { Writable } from 'node:stream'

/** Functions of the desktop. They are passed to all modules, so that tests can run without a desktop. */
export interface Shell {
  facts: ShellFacts
  /**
   * Resolves to whether no other copy of the app is running. The first copy's `onSecond` gets the arguments of later
   * ones.
   */
  lockInstance(onSecond: (args: string[]) => void): Promise<boolean>
  setNames(internal: string, shown: string): void
  showAbout(): void
  ready(): Promise<void>
  /** Calls `run` when the user returns to the app, for example by its icon. */
  onActivate(run: () => void): void
  /** Calls `run` before every quit. If it returns a promise, the app quits once the promise has settled. */
  onQuit(run: () => Promise<void> | undefined): void
  quit(): void
  /** Starts a Node.js program. */
  startChild(program: string, args: string[], how: ChildOptions): Child
  openWindow(how: WindowOptions, on: WindowEvents): ShellWindow
  /** Resolves to the index of the chosen button. */
  ask(over: ShellWindow | undefined, question: Question): Promise<number>
  errorBox(title: string, text: string): void
  pickFolder(over: ShellWindow | undefined, title: string, message: string): Promise<string | null>
  /** Returns false if the system doesn't support notifications. */
  notify(notice: ShellNotice, on: { click(): void; action?(): void }): boolean
  setMenu(rows: Row[]): void
  makeTray(icon: string, tip: string, onClick: () => void): Tray
  /** Does nothing without a dock, like `setDockIcon`. */
  setBadge(text: string): void
  setDockIcon(file: string): void
  openAtLogin(): boolean
  setOpenAtLogin(on: boolean): void
  inApplications(): boolean
  /** Restarts the app from there. */
  moveToApplications(): void
  openOutside(url: string): void
  reveal(path: string): void
  /** Handles requests of the page on a channel. `from` is the URL of the requesting frame. */
  answer(channel: string, run: (from: string, argument: unknown) => unknown): void
  /** Handles messages of the page on a channel. */
  onMessage(channel: string, run: (from: string, argument: unknown) => void): void
  fetch: typeof fetch
  installer: Installer
  tool(path: string, args: string[]): Promise<{ status: number; out: string; err: string }>
}

export interface ShellFacts {
  platform: string
  arch: string
  /** The operating system's version. */
  system: string
  version: string
  /** Whether Electron recognizes a built app. Use `App.packaged` instead. */
  packaged: boolean
  /** The runtime, such as Electron. */
  shell: { name: string; version: string }
  /** The folder of the app's code, and the resources folder of the runtime. */
  code: string
  resources: string
  /** The path of the app's executable. */
  program: string
  args: string[]
  updates: UpdateConfig
  /** Overrides the updater's constants of the same names in tests. In milliseconds. */
  delays: Record<string, number>
}

export interface UpdateConfig {
  updateFeed?: string
  updateTeams?: string[]
}

export interface ChildOptions {
  name: string
  cwd: string
  env: NodeJS.ProcessEnv
  /** Receives everything that the program prints. */
  output: Writable
}

export interface Child {
  onExit(run: (code: number) => void): void
  stop(): void
}

export interface WindowOptions {
  title: string
  icon: string
  width: number
  height: number
  minWidth: number
  minHeight: number
  background: string
  /** The position of the window's buttons. */
  buttons: { x: number; y: number }
}

export interface WindowEvents {
  /** Returns whether the window may close. */
  close(): boolean
  closed(): void
  /** Return whether the page may open a URL, in its own window or a new one. */
  navigate(url: string): boolean
  newWindow(url: string): boolean
  loadFailed(): void
  pageGone(reason: string, code: number): void
  hung(): void
  answering(): void
}

export interface ShellWindow {
  readonly minimized: boolean
  readonly focused: boolean
  /** Whether the page's process has ended. */
  readonly crashed: boolean
  load(url: string): void
  reload(): void
  show(): void
  focus(): void
  restore(): void
  close(): void
  killPage(): void
  /** Returns the page as a PNG data URL, or null if it isn't visible. */
  capture(): Promise<string | null>
  /** Dispatches a window event in the page once it has loaded. */
  dispatch(event: string, detail: string): void
  push(channel: string, value: unknown): void
}

export interface Question {
  kind: 'info' | 'warning'
  message: string
  detail?: string
  buttons: string[]
  /** Indexes of the buttons. */
  default?: number
  cancel?: number
}

export interface ShellNotice {
  title: string
  body: string
  /** Button labels. */
  action?: string
  close?: string
}

export type Row = MenuItem | { separator: true }

export interface MenuItem {
  label?: string
  /** In Electron's format, such as "Shift+CommandOrControl+N". */
  keys?: string
  /** A standard item of the system, such as "hideOthers". */
  role?: string
  disabled?: true
  checked?: boolean
  submenu?: Row[]
  run?(byKeys: boolean): void
}

export interface Tray {
  setTitle(text: string): void
  popUp(rows: Row[]): void
}

export interface Installer {
  feed(url: string): void
  check(): void
  /** Quits the app, installs the new version and starts it. */
  restart(): void
  /** Adds listeners, and returns a function that removes them. */
  on(events: InstallerEvents): () => void
}

export interface InstallerEvents {
  downloaded?(): void
  none?(): void
  error?(message: string): void
  quitting?(): void
}
