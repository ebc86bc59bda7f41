import { desktop } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { rememberFocus } from '../../kit/remember-focus.ts'
import { loadFacts } from './context.ts'
import { sendMail } from './mail.ts'
import { closePopover, drawFeedback, shownPopover, showPopover } from './popover.ts'
import { takeShot } from './screenshot.ts'
import { feedbackState } from './state.ts'
import { NOT_SENT } from './words.ts'

/** The popover must be open. */
export const noteField = (): HTMLTextAreaElement => byId('fbText') as HTMLTextAreaElement

/** Opens the popover. If possible, takes a screenshot of the page first. */
export async function openFeedback(from: string): Promise<void> {
  if (shownPopover()) {
    noteField().focus()
    return
  }
  feedbackState.openedFrom = from
  // The sign-in sheet covers the page, so only email is possible.
  if (!byId('account').hidden) {
    await loadFacts()
    sendMail()
    return
  }
  const giveFocusBack = rememberFocus()
  void loadFacts().then(drawFeedback)
  if (desktop?.capture && !feedbackState.shot) await takeShot()
  const status = feedbackState.failed ? { text: NOT_SENT, bad: true } : undefined
  Object.assign(feedbackState, { menu: false, status })
  showPopover(giveFocusBack)
  noteField().focus({ preventScroll: true })
  noteField().setSelectionRange(feedbackState.text.length, feedbackState.text.length)
}

export function toggleFeedback(from: string): void {
  if (shownPopover()) closePopover()
  else void openFeedback(from)
}
