import type { AgentKind } from './agents.ts'
import type { DiffFile, DiffLine } from './diff.ts'

/** A walkthrough to share, sent by the page. The engine validates it and removes possible secrets. */
export interface SharePayload {
  title: string
  /** `intro` and `outro` may be empty. */
  intro: string
  outro: string
  /** When it was written, in milliseconds. */
  at: number
  agent?: AgentKind
  steps: ShareStep[]
}

export interface ShareStep {
  file: string
  /** Absent if the walkthrough is about the answer to a comment. */
  status?: DiffFile['status']
  text: string
  hunks: { oldStart: number; newStart: number; lines: [type: DiffLine['t'], text: string][] }[]
}

/** A public link to a walkthrough that was shared from this machine. */
export interface ShareLink {
  /** The backend's id. */
  id: string
  /** Contains the decryption key in its fragment, which browsers don't send to servers. */
  url: string
  /** In milliseconds. */
  at: number
  steps: number
}
