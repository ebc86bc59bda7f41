import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { desktop } from '../../core/state/state.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { noteContext } from './context.ts'
import { feedbackState } from './state.ts'
import { renderFeedback, renderPreview } from './view.ts'

const WIDTH = 360

/** Restores the focus when the popover closes. */
let giveFocusBack = () => {}

const popover: Layer = {
  el: shownPopover,
  button: '#feedbackBtn',
  shortcuts: (id) => id === 'feedback',
  close() {
    if (feedbackState.preview) closePreview()
    Object.assign(feedbackState, { menu: false, unfolded: false })
    byId('feedbackPop').hidden = true
    drawButton()
    giveFocusBack()
  },
}

/** The screenshot in full size, in front of the popover. */
const preview: Layer = {
  el: () => (feedbackState.preview ? byId('feedbackPreview') : null),
  modal: true,
  close() {
    feedbackState.preview = false
    byId('feedbackPreview').hidden = true
    document.getElementById('fbThumb')?.focus({ preventScroll: true })
  },
}

/** Adds the hidden popover to the page. `keys` handles keys in the popover and the preview. */
export function addPopover(keys: Layer['keys']): void {
  for (const layer of [popover, preview]) layer.keys = keys
  const pop = document.createElement('div')
  Object.assign(pop, { id: 'feedbackPop', className: 'pop', hidden: true })
  pop.setAttribute('role', 'dialog')
  pop.setAttribute('aria-label', 'Send feedback')
  const sheet = document.createElement('div')
  Object.assign(sheet, { id: 'feedbackPreview', className: 'sheet', hidden: true })
  document.body.append(pop, sheet)
  drawButton()
}

/** Returns null while the popover is closed. */
export function shownPopover(): HTMLElement | null {
  const pop = byId('feedbackPop')
  return pop.hidden ? null : pop
}

/** `goBack` restores the focus when the popover closes. */
export function showPopover(goBack: () => void): void {
  giveFocusBack = goBack
  byId('feedbackPop').hidden = false
  openLayer(popover)
  drawFeedback()
}

/** Also closes the preview. Keeps the draft. */
export const closePopover = (): void => closeLayer(popover)

/** Opens the preview, or redraws it. */
export function showPreview(): void {
  if (!feedbackState.preview) {
    feedbackState.preview = true
    byId('feedbackPreview').hidden = false
    openLayer(preview)
  }
  drawFeedback()
  document.getElementById('fbPreviewDone')?.focus()
}

export const closePreview = (): void => closeLayer(preview)

/** Draws the button, and the popover if it is open. */
export function drawFeedback(): void {
  drawButton()
  const pop = shownPopover()
  if (!pop) return
  const can = { capture: desktop?.capture !== undefined, diagnostics: desktop?.diagnostics !== undefined }
  draw(pop, renderFeedback(feedbackState, noteContext(), can))
  if (feedbackState.preview) draw(byId('feedbackPreview'), renderPreview(feedbackState))
  place(pop)
}

function drawButton(): void {
  const { text, failed } = feedbackState
  const hasDraft = text.trim() !== ''
  const isShown = shownPopover() !== null
  const button = byId('feedbackBtn')
  draw(button, html`${icons.feedback}${(hasDraft || failed) && html`<i class="dot${failed && ' bad'}"></i>`}`)
  button.setAttribute('aria-expanded', String(isShown))
  button.dataset.key = '⌥⌘F'
  const tip = failed ? "Couldn't send · your note is kept" : `Send feedback${hasDraft ? ' · draft kept' : ''}`
  if (isShown) delete button.dataset.tip
  else button.dataset.tip = tip
}

/** Puts the popover above its button, or in the corner of the window if the button isn't visible. */
function place(pop: HTMLElement): void {
  const [button, sidebar] = [byId('feedbackBtn'), byId('feedbackBtn').closest('.side')].map((el) =>
    el?.getBoundingClientRect(),
  )
  const isThere = !!button?.width && !!sidebar?.width && button.left >= 0 && button.left < innerWidth
  Object.assign(pop.style, {
    width: `${Math.min(WIDTH, innerWidth - 32)}px`,
    maxHeight: `${innerHeight - 96}px`,
    left: `${isThere ? Math.max(sidebar!.left + 8, 8) : 16}px`,
    bottom: `${isThere ? innerHeight - button!.top + 6 : 16}px`,
  })
}
