import type { FeedbackKind } from '../../../common/records/feedback.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'
import type { FeedbackShot } from './cover.ts'

const DRAFT = 'quillmap-feedback-draft'
const CONTACT = 'quillmap-feedback-contact'

/** What the popover shows. */
export interface FeedbackState {
  text: string
  kind: FeedbackKind | null
  contact: boolean
  /** A paste was longer than what was left. */
  wasCut: boolean
  menu: boolean
  unfolded: boolean
  preview: boolean
  sending: boolean
  /** The last send failed. */
  failed: boolean
  status?: { text: string; bad?: true; tip?: string }
  shot?: FeedbackShot & { showText: boolean; on: boolean }
  capturing: boolean
  captureFailed: boolean
  /** Who takes the note: the engine, the engine once someone signs in, or nobody but a mail. */
  mode: 'unknown' | 'ok' | 'signin' | 'none'
  email: string
  /** The button, key or menu that opened the popover. */
  openedFrom: string
}

/** The note that is being written, and how its popover stands. */
export const feedbackState: FeedbackState = {
  text: '',
  kind: null,
  contact: false,
  wasCut: false,
  menu: false,
  unfolded: false,
  preview: false,
  sending: false,
  failed: false,
  capturing: false,
  captureFailed: false,
  mode: 'unknown',
  email: '',
  openedFrom: 'button',
}

/** Takes up what an earlier visit kept. */
export function restoreDraft(): void {
  const { text = '', kind = null } = readJson<Partial<Pick<FeedbackState, 'text' | 'kind'>>>(DRAFT, {})
  Object.assign(feedbackState, { text, kind, contact: readJson(CONTACT, false) })
}

/** Keeps the note as it is now for the next visit. */
export function keepDraft(): void {
  const { text, kind } = feedbackState
  writeJson(DRAFT, text || kind ? { text, kind } : undefined)
}

/** Begins a new note, without a picture. */
export function dropDraft(): void {
  Object.assign(feedbackState, { text: '', kind: null, shot: undefined, failed: false, wasCut: false })
  Object.assign(feedbackState, { status: undefined, captureFailed: false, menu: false })
  keepDraft()
}

/** Keeps whether the makers may write back. */
export function keepContact(isOk: boolean): void {
  feedbackState.contact = isOk
  writeJson(CONTACT, isOk)
}
