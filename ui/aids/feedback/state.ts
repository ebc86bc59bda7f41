import type { FeedbackKind } from '../../../common/records/feedback.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'
import type { FeedbackShot } from './cover.ts'

const DRAFT = 'quillmap-feedback-draft'
const CONTACT = 'quillmap-feedback-contact'

export interface FeedbackState {
  text: string
  kind: FeedbackKind | null
  contact: boolean
  /** Whether a pasted text was cut to the maximum length. */
  wasCut: boolean
  menu: boolean
  unfolded: boolean
  preview: boolean
  sending: boolean
  /** Whether the last attempt to send failed. */
  failed: boolean
  status?: { text: string; bad?: true; tip?: string }
  shot?: FeedbackShot & { showText: boolean; on: boolean }
  capturing: boolean
  captureFailed: boolean
  /** "ok": the engine accepts feedback. "signin": only after signing in. "none": only by email. */
  mode: 'unknown' | 'ok' | 'signin' | 'none'
  email: string
  /** The button, shortcut or menu that opened the popover. */
  openedFrom: string
}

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

export function restoreDraft(): void {
  const { text = '', kind = null } = readJson<Partial<Pick<FeedbackState, 'text' | 'kind'>>>(DRAFT, {})
  Object.assign(feedbackState, { text, kind, contact: readJson(CONTACT, false) })
}

/** Saves the draft for the next visit. */
export function keepDraft(): void {
  const { text, kind } = feedbackState
  writeJson(DRAFT, text || kind ? { text, kind } : undefined)
}

/** Clears the note and its screenshot. */
export function dropDraft(): void {
  Object.assign(feedbackState, { text: '', kind: null, shot: undefined, failed: false, wasCut: false })
  Object.assign(feedbackState, { status: undefined, captureFailed: false, menu: false })
  keepDraft()
}

/** Saves whether Quillo's makers may reply by email. */
export function keepContact(isOk: boolean): void {
  feedbackState.contact = isOk
  writeJson(CONTACT, isOk)
}
