import { MAX_FEEDBACK } from '../../../common/feedback-kinds.ts'
import type { FeedbackKind } from '../../../common/records/feedback.ts'
import { desktop, type Feedback } from '../../core/state/state.ts'
import { flag } from '../../core/state/storage.ts'
import { on } from '../../kit/events.ts'
import { keysText } from '../../kit/pieces/keys.ts'
import { toast } from '../../kit/toast.ts'
import { takeKey } from './keys.ts'
import { sendMail } from './mail.ts'
import { noteField, openFeedback, toggleFeedback } from './opening.ts'
import { addPopover, closePreview, drawFeedback, shownPopover, showPreview } from './popover.ts'
import { takeShotAgain, toggleShot, toggleShotText } from './screenshot.ts'
import { sendFeedback, signInToSend } from './sending.ts'
import { dropDraft, feedbackState, keepContact, keepDraft, restoreDraft } from './state.ts'
import { counter } from './words.ts'

const HINT = 'quillmap-feedback-hint'
const HINT_MS = 1500
/** If it opened earlier, the same click would close the popover again. */
const AFTER_CLICK_MS = 80

/** By the button's `data-fb`. */
const ACTIONS: Record<string, () => void> = {
  shoot: () => void takeShotAgain(),
  mail: sendMail,
  diagnostics() {
    feedbackState.menu = false
    desktop!.diagnostics()
    drawFeedback()
  },
  discard() {
    dropDraft()
    drawFeedback()
    noteField().focus()
  },
  unfold() {
    feedbackState.unfolded = !feedbackState.unfolded
    drawFeedback()
  },
  signin: signInToSend,
  shot: toggleShot,
  text: toggleShotText,
  preview: showPreview,
  done: closePreview,
}

/** Adds the feedback popover. Other parts of the page open it with the returned functions. */
export function startFeedback(): Feedback {
  restoreDraft()
  addPopover(takeKey)
  on('click', '#feedbackBtn', () => toggleFeedback('button'))
  on('click', '#fbMore', () => {
    feedbackState.menu = !feedbackState.menu
    drawFeedback()
  })
  // A click next to the menu closes it.
  on('click', '#feedbackPop', () => {
    if (!feedbackState.menu) return
    feedbackState.menu = false
    drawFeedback()
  })
  on('click', '[data-fb]', ({ dataset }) => ACTIONS[dataset.fb!]!())
  on('click', '#feedbackPreview', (sheet, { target }) => {
    if (target === sheet) closePreview()
  })
  on('click', '[data-fb-kind]', ({ dataset }) => {
    const kind = dataset.fbKind as FeedbackKind
    Object.assign(feedbackState, { kind: feedbackState.kind === kind ? null : kind, menu: false })
    keepDraft()
    drawFeedback()
  })
  on('change', '#fbContact', (box) => keepContact((box as HTMLInputElement).checked))
  on('submit', '#feedbackForm', (_, event) => {
    event.preventDefault()
    void sendFeedback()
  })
  on('input', '#fbText', takeText)
  on('paste', '#fbText', (_, event) => takePaste(event as ClipboardEvent))
  addEventListener('quillmap:feedback', (event) => {
    const from = (event as CustomEvent<string>).detail || 'menu'
    if (from === 'shortcut') toggleFeedback(from)
    else void openFeedback(from)
  })
  for (const change of ['online', 'offline', 'resize']) addEventListener(change, drawFeedback)

  const hinted = flag(HINT, false)
  return {
    toggle: toggleFeedback,
    open: (from) => void setTimeout(() => void openFeedback(from), AFTER_CLICK_MS),
    isOpen: () => shownPopover() !== null,
    hint() {
      if (hinted.on) return
      hinted.on = true
      setTimeout(() => toast(keysText("You're on the Quillo beta · Send feedback with ⌥⌘F")), HINT_MS)
    },
  }
}

/** Redraws the popover only if the input affects more than the text field. */
function takeText(): void {
  const { text: before, wasCut } = feedbackState
  const text = noteField().value
  feedbackState.text = text
  if (text.length < MAX_FEEDBACK) feedbackState.wasCut = false
  keepDraft()
  const isOther =
    (before.trim() === '') !== (text.trim() === '') ||
    counter(before.length, wasCut) !== counter(text.length, feedbackState.wasCut)
  if (isOther) drawFeedback()
}

/** Tells the user if the text field has cut the pasted text. */
function takePaste({ clipboardData }: ClipboardEvent): void {
  const { value, selectionStart, selectionEnd } = noteField()
  const pasted = clipboardData?.getData('text') ?? ''
  if (value.length - (selectionEnd - selectionStart) + pasted.length <= MAX_FEEDBACK) return
  setTimeout(() => {
    feedbackState.wasCut = true
    drawFeedback()
  })
}
