import type { AgentKind } from './agents.ts'
import type { PageAnchor, PageBox, PageInfo } from './page-notes.ts'

/** The agents' browser as one change sees it: the answer of `/api/browser`. */
export interface BrowserInfo {
  status: BrowserStatus
  /** The change's tabs, newest first. */
  tabs: BrowserTab[]
  /** When an agent last did something in one of them, in milliseconds; 0 for never. */
  agentAt: number
  /** Some tabs of other changes, which can be moved here. */
  elsewhere: OtherTab[]
  /** Which agents have the browser tool in their settings. */
  connected: Record<AgentKind, boolean>
  /** The port agents connect to. */
  port: number
  /** `npx`, which installs the browser and runs the agents' tool, was found. */
  npx: boolean
}

export type BrowserStatus =
  /** Not installed. `error` tells how the last try to install it failed. */
  | { state: 'missing'; installing: boolean; error?: string }
  /** `app` is the path of the browser's program. */
  | { state: 'running'; app: string; port: number }
  /** `error` tells why it couldn't start. */
  | { state: 'stopped'; app: string; error?: string }

export interface BrowserTab {
  id: string
  url: string
  title: string
  /** The address of the tab's debugging socket. */
  ws: string
  /** The icon's address. */
  favicon?: string
  /** The tab whose page opened this one. */
  opener?: string
}

/** A tab that belongs to another change. */
export interface OtherTab {
  id: string
  url: string
  title: string
  /** The other change's branch, or else the name of its folder. */
  where: string
}

/** Where a watched tab stands. */
export interface TabState {
  url: string
  loading: boolean
  /** Whether there is a page to go back or forward to. */
  back: boolean
  forward: boolean
  /** Why there is no page to see: nobody answered at its address, or its process ended. */
  trouble?: 'unreachable' | 'crashed'
}

/**
 * One message of a tab's live view, decoded.
 * A frame is a JPEG or PNG of the visible page, which is `w` by `h` CSS pixels large.
 */
export type StreamPacket =
  { kind: 'frame'; w: number; h: number; image: Uint8Array<ArrayBuffer> } | { kind: 'state'; state: TabState }

/** A device the page can be viewed as. */
export type ViewDevice = 'iphone' | 'ipad' | 'android'

/** How large a tab is viewed, in CSS pixels. */
export interface ViewSize {
  w: number
  h: number
  /** Device pixels to one CSS pixel. */
  dpr: number
  /** Absent for a desktop browser. */
  device?: ViewDevice
  /** The reviewer uses the page, which is laid out at this size. Else only its picture is: the page keeps what it has. */
  control?: true
}

/** What the reviewer does in a watched tab: the body of `/api/browser/input`. */
export type BrowserInput = { tab: string } & TabInput

/** Points are CSS pixels from the top left corner of the visible page. */
export type TabInput =
  /** `buttons` is the bit set of the buttons held down, `count` the click count. */
  | { type: 'mouse'; ev: 'down' | 'up'; x: number; y: number; button: MouseButton; buttons: number; count: number }
  | { type: 'mouse'; ev: 'move'; x: number; y: number; button?: MouseButton; buttons: number }
  /** A whole click. */
  | { type: 'mouse'; ev?: undefined; x: number; y: number }
  | { type: 'wheel'; x: number; y: number; dx: number; dy: number }
  | { type: 'text'; text: string }
  | KeyInput
  /** Answered with the selected text. */
  | { type: 'copy' }
  | ({ type: 'size' } & ViewSize)
  /** Anything but the four words is the http or https address to go to. */
  | { type: 'nav'; to: 'back' | 'forward' | 'reload' | 'stop' | (string & {}) }

export type MouseButton = 'left' | 'middle' | 'right'

export interface KeyInput {
  type: 'key'
  ev: 'down' | 'up'
  /** These three, and `location`, as the browser's key event has them. */
  key: string
  code: string
  keyCode: number
  /** The sum of the modifiers held down: Alt 1, Control 2, Meta 4, Shift 8. */
  mods: number
  location: number
  repeat: boolean
  /** What the key types, if anything. */
  text?: string
  /** Editing commands that go with the key, such as "selectAll". */
  commands?: string[]
}

/** What the page asks about a watched tab's page: the body of `/api/browser/annotate`. */
export type AnnotateRequest = { tab: string } & (
  | { op: 'hover' | 'element'; x: number; y: number }
  | ({ op: 'area' } & PageBox)
  /** The two ends of a drag across text. */
  | { op: 'text' | 'quote'; x0: number; y0: number; x1: number; y1: number }
  /** By a key of the page's choice. */
  | { op: 'locate'; anchors: Record<string, PageAnchor> }
)

/** The answer to each `op` of an `AnnotateRequest`. */
export interface AnnotateReplies {
  hover: { hit: HoverHit | null }
  text: { hit: TextHit | null }
  /** Where each anchor's place is now, null when it is gone; `url` is the tab's address. */
  locate: { at: Record<string, { node: number; box: PageBox } | null>; url: string }
  element: CaptureResult
  area: CaptureResult
  quote: CaptureResult
}

/** The element under the pointer. */
export interface HoverHit {
  /** The browser's own id of its node. */
  node: number
  box: PageBox
  tag: string
  /** The component that rendered it, and the file of the worktree where that is written. */
  component?: string
  file?: string
}

/** The text between two points, and the boxes of its lines. */
export interface TextHit {
  quote: string
  rects: PageBox[]
}

/** What a new note points at, with a picture of the place. */
export interface CaptureResult {
  page: PageInfo
  /** A PNG in base64. */
  crop: string
  /** The part of the page that the picture shows. */
  clip: PageBox
  /** The boxes of a text note's lines; empty for the other kinds. */
  rects: PageBox[]
}
