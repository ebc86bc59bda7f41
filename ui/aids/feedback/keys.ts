import { byId } from '../../kit/markup/elements.ts'
import { drawFeedback } from './popover.ts'
import { toggleShot, toggleShotText } from './screenshot.ts'
import { sendFeedback, signInToSend } from './sending.ts'
import { feedbackState } from './state.ts'

/** Handles keys in the popover and the preview. Returns true to keep a key from the page's shortcuts. */
export function takeKey(event: KeyboardEvent): boolean {
  const { key, altKey, shiftKey } = event
  const isCommand = event.metaKey || event.ctrlKey
  if (key === 'Escape' && feedbackState.menu && !feedbackState.preview) {
    event.preventDefault()
    feedbackState.menu = false
    drawFeedback()
    byId('fbMore').focus()
    return true
  }
  const isInside = ['feedbackPop', 'feedbackPreview'].some((id) => byId(id).contains(event.target as Node))
  if (key === 'Escape' || !isInside) return false
  const wish =
    isCommand && key === 'Enter'
      ? sendOrSignIn
      : isCommand && shiftKey
        ? { s: toggleShot, h: toggleShotText }[key.toLowerCase()]
        : undefined
  if (wish) {
    event.preventDefault()
    wish()
    return true
  }
  const step = { ArrowRight: 1, ArrowLeft: -1 }[key]
  if (step && moveAmongKinds(event.target as HTMLElement, step)) {
    event.preventDefault()
    return true
  }
  // Keep typed text from the page's shortcuts, except for the one that toggles the popover.
  return !(altKey && isCommand && event.code === 'KeyF')
}

const sendOrSignIn = () => (feedbackState.mode === 'signin' ? signInToSend() : void sendFeedback())

/** Returns false if the focus isn't on a kind of feedback. */
function moveAmongKinds(from: HTMLElement, step: number): boolean {
  const kinds = [...document.querySelectorAll<HTMLElement>('#feedbackPop [data-fb-kind]')]
  const at = kinds.indexOf(from)
  if (at < 0) return false
  const next = kinds[(at + step + kinds.length) % kinds.length]!
  for (const kind of kinds) kind.tabIndex = kind === next ? 0 : -1
  next.focus()
  return true
}
