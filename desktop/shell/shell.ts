import type { Writable } from 'node:stream'

/** What the machine's desktop does for the app. All rules of the app are given one, so that they run without a desktop too. */
export interface Shell {
  facts: ShellFacts
  /** Whether this is the only app of this person; the first one hears the arguments of each later one. */
  lockInstance(onSecond: (args: string[]) => void): Promise<boolean>
  setNames(internal: string, shown: string): void
  showAbout(): void
  ready(): Promise<void>
  /** Runs when the person comes back to the app, by its icon for example. */
  onActivate(run: () => void): void
  /** Runs at every quit, whoever wants it. A promise holds the quit; once it settles, the app quits again. */
  onQuit(run: () => Promise<void> | undefined): void
  quit(): void
  /** Starts a program written for Node.js. */
  startChild(program: string, args: string[], how: ChildOptions): Child
  openWindow(how: WindowOptions, on: WindowEvents): ShellWindow
  /** The place of the chosen button in the question's list. */
  ask(over: ShellWindow | undefined, question: Question): Promise<number>
  errorBox(title: string, text: string): void
  pickFolder(over: ShellWindow | undefined, title: string, message: string): Promise<string | null>
  /** False when the system shows no notifications. */
  notify(notice: ShellNotice, on: { click(): void; action?(): void }): boolean
  setMenu(rows: Row[]): void
  makeTray(icon: string, tip: string, onClick: () => void): Tray
  /** Without a dock this does nothing, like the next. */
  setBadge(text: string): void
  setDockIcon(file: string): void
  openAtLogin(): boolean
  setOpenAtLogin(on: boolean): void
  inApplications(): boolean
  /** Starts the app again from there. */
  moveToApplications(): void
  openOutside(url: string): void
  reveal(path: string): void
  /** Answers what the page asks through a channel; `from` is the address of the frame that asks. */
  answer(channel: string, run: (from: string, argument: unknown) => unknown): void
  /** Hears what the page says through a channel. */
  hear(channel: string, run: (from: string, argument: unknown) => void): void
  fetch: typeof fetch
  installer: Installer
  /** Runs one of the system's own tools. */
  tool(path: string, args: string[]): Promise<{ status: number; out: string; err: string }>
}

export interface ShellFacts {
  platform: string
  arch: string
  /** The system's version. */
  system: string
  /** The app's version. */
  version: string
  /** Whether the shell takes the app for a built one. */
  packaged: boolean
  /** What the app runs in. */
  shell: { name: string; version: string }
  /** The folder of the app's code, and the one it lies in when it is built. */
  code: string
  resources: string
  /** The app's own executable. */
  program: string
  args: string[]
  updates: UpdateConfig
  /** Milliseconds in place of the updater's own, by the names it gives them. */
  delays: Record<string, number>
}

/** What the build says of updates. */
export interface UpdateConfig {
  updateFeed?: string
  updateTeams?: string[]
}

export interface ChildOptions {
  name: string
  cwd: string
  env: NodeJS.ProcessEnv
  /** Gets all that the program prints. */
  output: Writable
}

export interface Child {
  onExit(run: (code: number) => void): void
  /** Asks it to end. */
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
  /** Where the window's own buttons lie over the page. */
  buttons: { x: number; y: number }
}

export interface WindowEvents {
  /** Answers whether the window may close. */
  close(): boolean
  closed(): void
  /** Answer whether the page may go to an address, or open it in a window of its own. */
  navigate(url: string): boolean
  newWindow(url: string): boolean
  loadFailed(): void
  pageGone(reason: string, code: number): void
  hung(): void
  answering(): void
}

export interface ShellWindow {
  readonly minimised: boolean
  readonly focused: boolean
  /** Whether the page's process is gone. */
  readonly crashed: boolean
  load(url: string): void
  reload(): void
  show(): void
  focus(): void
  restore(): void
  close(): void
  /** Ends the page's process by force. */
  killPage(): void
  /** The page as a PNG data URL; null when there is nothing to be seen. */
  capture(): Promise<string | null>
  /** Fires a window event in the page, as soon as it has loaded. */
  dispatch(event: string, detail: string): void
  push(channel: string, value: unknown): void
}

export interface Question {
  kind: 'info' | 'warning'
  message: string
  detail?: string
  buttons: string[]
  /** Places in the list of buttons. */
  default?: number
  cancel?: number
}

export interface ShellNotice {
  title: string
  body: string
  /** Labels of its buttons. */
  action?: string
  close?: string
}

/** A row of a menu. */
export type Row = MenuItem | { separator: true }

export interface MenuItem {
  label?: string
  /** As the shell writes them: "Shift+CommandOrControl+N". */
  keys?: string
  /** What the system does for the row by itself: "hideOthers". */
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

/** What the system puts a new version in place with. */
export interface Installer {
  feed(url: string): void
  check(): void
  /** Quits the app, installs and starts the new version. */
  restart(): void
  /** Listens until the answer is called. */
  on(events: InstallerEvents): () => void
}

export interface InstallerEvents {
  downloaded?(): void
  none?(): void
  error?(message: string): void
  quitting?(): void
}
