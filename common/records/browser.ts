import type { AgentKind } from './agents.ts'
import type { PageAnchor, PageBox, PageInfo } from './page-notes.ts'

/** The agents' browser as seen from one change: the reply of `/api/browser`. */
export interface BrowserInfo {
  status: BrowserStatus
  /** The change's tabs, newest first. */
  tabs: BrowserTab[]
  /** When an agent last used one of the tabs, in milliseconds; 0 for never. */
  agentAt: number
  /** Tabs of other changes that the user can move to this one; not always all of them. */
  elsewhere: OtherTab[]
  /** Which agents have the browser tool in their settings. */
  connected: Record<AgentKind, boolean>
  /** The port that agents connect to. */
  port: number
  /** Whether `npx` was found, which installs the browser and runs the agents' tool. */
  npx: boolean
}

export type BrowserStatus =
  /** Not installed. `error` is why the last installation failed. */
  | { state: 'missing'; installing: boolean; error?: string }
  /** `app` is the path of the browser's executable. */
  | { state: 'running'; app: string; port: number }
  /** `error` is why it couldn't start. */
  | { state: 'stopped'; app: string; error?: string }

export interface BrowserTab {
  id: string
  url: string
  title: string
  /** The URL of the tab's debugging socket. */
  ws: string
  favicon?: string
  /** The id of the tab that opened this one. */
  opener?: string
}

/** A tab that belongs to another change. */
export interface OtherTab {
  id: string
  url: string
  title: string
  /** The other change's branch, or its folder name if it has no branch. */
  where: string
}

export interface TabState {
  url: string
  loading: boolean
  /** Whether the history has a previous (`back`) and a next page (`forward`). */
  back: boolean
  forward: boolean
  /** Why no page is shown: its server didn't respond, or its process crashed. */
  trouble?: 'unreachable' | 'crashed'
  question?: PageQuestion
}

/** A dialog or list that browsers show in a window of its own, so the pictures of the page don't contain it. */
export type PageQuestion =
  /** A dialog blocks the page until it is answered. `typed` is the default answer of a prompt. */
  | { kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload'; text: string; typed?: string }
  /** The open list of a `<select>`: its options, the index of the selected one, and the place of the field. */
  | { kind: 'list'; options: ListOption[]; at: number; box: PageBox }

export interface ListOption {
  label: string
  group?: string
  disabled?: true
}

/**
 * A decoded message of a tab's live view. `image` is a JPEG or PNG of the visible page; `w` and `h` are the page's size
 * in CSS pixels.
 */
export type StreamPacket =
  { kind: 'frame'; w: number; h: number; image: Uint8Array<ArrayBuffer> } | { kind: 'state'; state: TabState }

export type ViewDevice = 'iphone' | 'ipad' | 'android'

/** The size of the live view in CSS pixels. */
export interface ViewSize {
  w: number
  h: number
  /** Device pixels per CSS pixel. */
  dpr: number
  /** Absent for a desktop browser. */
  device?: ViewDevice
  /** The user controls the tab, so its page is resized to this size. Otherwise only the image is scaled. */
  control?: true
}

/** The user's input in a watched tab: the body of `/api/browser/input`. */
export type BrowserInput = { tab: string } & TabInput

/** Coordinates are CSS pixels from the top left corner of the visible page. */
export type TabInput =
  /** `buttons` is the bit mask of the pressed buttons, `count` the click count. */
  | { type: 'mouse'; ev: 'down' | 'up'; x: number; y: number; button: MouseButton; buttons: number; count: number }
  | { type: 'mouse'; ev: 'move'; x: number; y: number; button?: MouseButton; buttons: number }
  /** A complete click. */
  | { type: 'mouse'; ev?: undefined; x: number; y: number }
  | { type: 'wheel'; x: number; y: number; dx: number; dy: number }
  | { type: 'text'; text: string }
  | KeyInput
  /** The user's answer to a dialog. `text` is the answer to a prompt. */
  | { type: 'answer'; accept: boolean; text?: string }
  /** The index of the option that the user has picked from an open list, or -1 for none. */
  | { type: 'pick'; at: number }
  /** The reply is the selected text. */
  | { type: 'copy' }
  | ({ type: 'size' } & ViewSize)
  /** Any other value is an http or https URL to open. */
  | { type: 'nav'; to: 'back' | 'forward' | 'reload' | 'stop' | (string & {}) }

export type MouseButton = 'left' | 'middle' | 'right'

export interface KeyInput {
  type: 'key'
  ev: 'down' | 'up'
  /** `key`, `code`, `keyCode` and `location` are those of the browser's key event. */
  key: string
  code: string
  keyCode: number
  /** The sum of the pressed modifiers: Alt 1, Control 2, Meta 4, Shift 8. */
  mods: number
  location: number
  repeat: boolean
  /** The text that the key enters, if any. */
  text?: string
  /** Editing commands that the key triggers, such as "selectAll". */
  commands?: string[]
}

/** A question about the page in a watched tab: the body of `/api/browser/annotate`. */
export type AnnotateRequest = { tab: string } & (
  | { op: 'hover' | 'element'; x: number; y: number }
  | ({ op: 'area' } & PageBox)
  /** Start and end of a drag across text. */
  | { op: 'text' | 'quote'; x0: number; y0: number; x1: number; y1: number }
  /** `anchors` can have any keys; the reply uses the same ones. */
  | { op: 'locate'; anchors: Record<string, PageAnchor> }
)

/** The reply to each `op` of an `AnnotateRequest`. */
export interface AnnotateReplies {
  hover: { hit: HoverHit | null }
  text: { hit: TextHit | null }
  /** The current place of each anchor, or null if it no longer exists; `url` is the tab's URL. */
  locate: { at: Record<string, { node: number; box: PageBox } | null>; url: string }
  element: CaptureResult
  area: CaptureResult
  quote: CaptureResult
}

export interface HoverHit {
  /** The browser's own id of the DOM node. */
  node: number
  box: PageBox
  tag: string
  /** The component that rendered the element, and the worktree's file that defines it. */
  component?: string
  file?: string
}

/** The text between two points, and the boxes of its lines. */
export interface TextHit {
  quote: string
  rects: PageBox[]
}

/** The place that a new note points at, with an image of it. */
export interface CaptureResult {
  page: PageInfo
  /** A PNG in Base64. */
  crop: string
  /** The part of the page that the image shows. */
  clip: PageBox
  /** The boxes of the selected text's lines; empty unless the note is about text. */
  rects: PageBox[]
}
