import { FEEDBACK_TO } from '../../../common/build-settings.ts'
import { desktop } from '../../core/state/state.ts'
import { noteContext } from './context.ts'
import { drawFeedback } from './popover.ts'
import { feedbackState } from './state.ts'
import { mailText } from './words.ts'

/** Opens an email with the note. Keeps the draft, because the user may not send the email. */
export function sendMail(): void {
  feedbackState.menu = false
  const context = noteContext()
  const text = mailText(feedbackState.text, context)
  if (desktop?.feedback) desktop.feedback(text)
  else {
    const subject = `Quillo feedback (${context.appVersion ?? 'dev'} ${context.channel})`
    window.open(
      `mailto:${FEEDBACK_TO}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(text)}`,
      '_self',
    )
  }
  drawFeedback()
}
