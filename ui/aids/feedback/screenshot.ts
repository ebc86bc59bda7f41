import type { FeedbackReport } from '../../../common/records/feedback.ts'
import { desktop } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Cover, redactionBoxes, redactShot } from './cover.ts'
import { drawFeedback, shownPopover, showPreview } from './popover.ts'
import { feedbackState } from './state.ts'

const CAPTURE_WAIT_MS = 400

/** Has the app take a picture of the window, and waits a moment for it. What comes later is drawn when it comes. */
export async function takeShot(): Promise<void> {
  await Promise.race([shoot(), new Promise((resolve) => setTimeout(resolve, CAPTURE_WAIT_MS))])
}

/** Takes another picture, without the popover on it. */
export async function takeShotAgain(): Promise<void> {
  feedbackState.menu = false
  const { style } = byId('feedbackPop')
  style.visibility = 'hidden'
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  await takeShot()
  style.visibility = ''
  drawFeedback()
}

/** Resolves when the app has taken the picture; it is made ready afterwards. */
async function shoot(): Promise<void> {
  Object.assign(feedbackState, { capturing: true, captureFailed: false })
  let before: Cover | undefined
  try {
    before = redactionBoxes(shownPopover())
  } catch {
    // Too much to hide: then there is no picture.
  }
  const picture = before && (await desktop!.capture().catch(() => null))
  void finishShot(picture, before)
}

async function finishShot(picture: string | null | undefined, before: Cover | undefined): Promise<void> {
  try {
    // The page may have been drawn anew since the first look.
    const shot = picture && before && (await redactShot(picture, [before, redactionBoxes(shownPopover())]))
    feedbackState.shot = shot ? { ...shot, showText: false, on: true } : undefined
  } catch {
    feedbackState.shot = undefined
  }
  Object.assign(feedbackState, { capturing: false, captureFailed: !feedbackState.shot })
  drawFeedback()
}

/** Puts the picture to the note, or takes it away. */
export function toggleShot(): void {
  const { shot } = feedbackState
  if (shot) shot.on = !shot.on
  drawFeedback()
}

/** Shows the texts on the picture, in full size so that the person sees what they send; or hides them. */
export function toggleShotText(): void {
  const { shot } = feedbackState
  if (!shot?.on) return
  shot.showText = !shot.showText
  if (shot.showText) showPreview()
  drawFeedback()
}

/** The picture as it goes along; null without one. */
export function sentShot(): FeedbackReport['screenshot'] {
  const { shot } = feedbackState
  if (!shot?.on) return null
  return shot.showText ? { data: shot.shown, text: 'shown' } : { data: shot.hidden, text: 'hidden' }
}
