import type { AgentKind } from './agents.ts'
import type { DiffFile, DiffLine } from './diff.ts'

/** A walkthrough as the page sends it to be shared. The engine takes what is sound and leaves out what may be secret. */
export interface SharePayload {
  title: string
  /** Empty without one, like `outro`. */
  intro: string
  outro: string
  /** When it was written, in milliseconds. */
  at: number
  /** Who made the change. */
  agent?: AgentKind
  steps: ShareStep[]
}

export interface ShareStep {
  file: string
  /** Absent in the walkthrough of a comment's answer. */
  status?: DiffFile['status']
  text: string
  hunks: { oldStart: number; newStart: number; lines: [type: DiffLine['t'], text: string][] }[]
}

/** A public link to a walkthrough, made on this machine. */
export interface ShareLink {
  /** The backend's id. */
  id: string
  /** With the key that opens it: only in the link's fragment, which no server gets to see. */
  url: string
  /** In milliseconds. */
  at: number
  /** How many steps were shared. */
  steps: number
}
