import { engineUrl } from '../../../common/engine-api.ts'
import type { FeedbackReport } from '../../../common/records/feedback.ts'
import { postJson, UNREACHABLE } from '../../core/engine/requests.ts'
import { pageState } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'
import { noteContext } from './context.ts'
import { sendMail } from './mail.ts'
import { openFeedback } from './opening.ts'
import { closePopover, drawFeedback, shownPopover } from './popover.ts'
import { sentShot } from './screenshot.ts'
import { dropDraft, feedbackState } from './state.ts'
import { NOT_SENT } from './words.ts'

const STILL_SENDING_MS = 3000

/** Keeps the draft until the note was sent. */
export async function sendFeedback(): Promise<void> {
  const { sending, text: message, mode, kind, contact: contactOk } = feedbackState
  if (sending || message.trim() === '') return
  if (mode === 'none') {
    sendMail()
    return
  }
  if (!navigator.onLine) {
    drawFeedback()
    return
  }
  Object.assign(feedbackState, { sending: true, status: undefined })
  drawFeedback()
  const stillSending = setTimeout(() => {
    feedbackState.status = { text: 'Still sending · you can close this' }
    drawFeedback()
  }, STILL_SENDING_MS)
  const report: FeedbackReport = { message, kind, contactOk, context: noteContext(), screenshot: sentShot() }
  const { ok, status, error } = await postJson(engineUrl('POST /api/account/feedback'), report)
  clearTimeout(stillSending)
  feedbackState.sending = false
  if (ok) {
    dropDraft()
    if (shownPopover()) closePopover()
    else drawFeedback()
    toast('Feedback sent. Thank you.')
  } else tellFailure(status, error)
}

function tellFailure(status: number, error: string | undefined): void {
  feedbackState.failed = true
  const tip = error === UNREACHABLE && status ? `Quillo's servers answered ${status}.` : (error ?? '')
  if (status === 401) Object.assign(feedbackState, { mode: 'signin', status: undefined })
  else if (status === 429 || status === 400) feedbackState.status = { text: tip, bad: true }
  else feedbackState.status = { text: NOT_SENT, bad: true, tip }
  if (!shownPopover()) toast("Couldn't send feedback", { label: 'Open', run: () => void openFeedback('button') })
  drawFeedback()
}

/** Checking the account opens the sign-in sheet. */
export function signInToSend(): void {
  closePopover()
  pageState.accountGate?.check()
}
