import { FEEDBACK_KINDS, MAX_FEEDBACK } from '../../common/feedback-kinds.ts'
import { asObject, trimmed, type Unchecked } from '../../common/json-values.ts'
import { isPublicModelName } from '../../common/model-names.ts'
import type { FeedbackContext, FeedbackReport } from '../../common/records/feedback.ts'
import { AccountError } from './sign-in/account-error.ts'

const MAX_SCREENSHOT_BYTES = 4_500_000

type Test = (value: unknown) => boolean

const matches =
  (pattern: RegExp): Test =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const upTo =
  (most: number): Test =>
  (value) =>
    Number.isInteger(value) && (value as number) >= 0 && (value as number) <= most

const word = matches(/^[a-z][a-z\d-]{0,23}$/)
const version = matches(/^[\w.+-]{1,32}$/)
const model: Test = (value) => typeof value === 'string' && isPublicModelName(value)

/** The permitted context of a note, with a test for each value. */
const CONTEXT: Record<keyof FeedbackContext, Test> = {
  appVersion: version,
  osVersion: version,
  channel: word,
  arch: word,
  theme: word,
  view: word,
  panel: word,
  selection: word,
  analysis: word,
  agent: word,
  agentState: word,
  ai: word,
  openedFrom: word,
  aiModel: model,
  windowW: upTo(20_000),
  windowH: upTo(20_000),
  changeFiles: upTo(1_000_000),
}

/**
 * Returns the parts of a note that may be sent to Quillo's developers. Throws an `AccountError` if the note is invalid.
 */
export function cleanFeedback(note: Unchecked<FeedbackReport>): FeedbackReport {
  const message = trimmed(note.message)
  if (!message) throw new AccountError('Write something first.')
  if (message.length > MAX_FEEDBACK) throw new AccountError('Keep it under 10,000 characters.')
  return {
    message,
    kind: FEEDBACK_KINDS.find((kind) => kind === note.kind) ?? null,
    contactOk: note.contactOk === true,
    screenshot: cleanScreenshot(asObject(note.screenshot)),
    context: cleanContext(asObject(note.context)),
  }
}

function cleanContext(given: Record<string, unknown>): FeedbackContext {
  const allowed = Object.entries(CONTEXT).filter(([name, test]) => test(given[name]))
  return Object.fromEntries(allowed.map(([name]) => [name, given[name]]))
}

function cleanScreenshot({ data: given, text }: Record<string, unknown>): FeedbackReport['screenshot'] {
  if (typeof given !== 'string') return null
  const data = given.replace(/^data:image\/(?:png|jpeg);base64,/, '')
  if (!/^[A-Za-z\d+/]+={0,2}$/.test(data)) {
    throw new AccountError('The screenshot is unreadable. Remove it and try again.')
  }
  const start = Buffer.from(data.slice(0, 8), 'base64').toString('hex')
  if (!/^(?:89504e47|ffd8ff)/.test(start)) throw new AccountError('The screenshot must be a PNG or JPEG.')
  if (Math.floor((data.length * 3) / 4) > MAX_SCREENSHOT_BYTES) {
    throw new AccountError('The screenshot is too big. Remove it and try again.')
  }
  return { data, text: text === 'shown' ? 'shown' : 'hidden' }
}
