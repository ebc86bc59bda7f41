import type { FeedbackReport } from '../../../common/records/feedback.ts'
import { desktop } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Cover, redactionBoxes, redactShot } from './cover.ts'
import { drawFeedback, shownPopover, showPreview } from './popover.ts'
import { feedbackState } from './state.ts'

const CAPTURE_WAIT_MS = 400

/** Takes a screenshot and waits for it for a moment. If it takes longer, it is shown as soon as it is ready. */
export async function takeShot(): Promise<void> {
  await Promise.race([shoot(), new Promise((resolve) => setTimeout(resolve, CAPTURE_WAIT_MS))])
}

/** Hides the popover while another screenshot is taken. */
export async function takeShotAgain(): Promise<void> {
  feedbackState.menu = false
  const { style } = byId('feedbackPop')
  style.visibility = 'hidden'
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  await takeShot()
  style.visibility = ''
  drawFeedback()
}

/** Resolves when the app has taken the screenshot. Its text is covered afterwards. */
async function shoot(): Promise<void> {
  Object.assign(feedbackState, { capturing: true, captureFailed: false })
  let before: Cover | undefined
  try {
    before = redactionBoxes(shownPopover())
  } catch {
    // There is too much text to cover, so don't take a screenshot.
  }
  const picture = before && (await desktop!.capture().catch(() => null))
  void finishShot(picture, before)
}

async function finishShot(picture: string | null | undefined, before: Cover | undefined): Promise<void> {
  try {
    // The page may have changed while the screenshot was taken.
    const shot = picture && before && (await redactShot(picture, [before, redactionBoxes(shownPopover())]))
    feedbackState.shot = shot ? { ...shot, showText: false, on: true } : undefined
  } catch {
    feedbackState.shot = undefined
  }
  Object.assign(feedbackState, { capturing: false, captureFailed: !feedbackState.shot })
  drawFeedback()
}

/** Attaches the screenshot to the note, or removes it. */
export function toggleShot(): void {
  const { shot } = feedbackState
  if (shot) shot.on = !shot.on
  drawFeedback()
}

/** Shows or hides the text in the screenshot. Showing it opens the preview, so that users see what they send. */
export function toggleShotText(): void {
  const { shot } = feedbackState
  if (!shot?.on) return
  shot.showText = !shot.showText
  if (shot.showText) showPreview()
  drawFeedback()
}

/** Returns the screenshot to send, or null. */
export function sentShot(): FeedbackReport['screenshot'] {
  const { shot } = feedbackState
  if (!shot?.on) return null
  return shot.showText ? { data: shot.shown, text: 'shown' } : { data: shot.hidden, text: 'hidden' }
}
