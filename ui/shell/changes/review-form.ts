import { currentRepo } from '../../core/change/changes.ts'
import { closeLayer, isOpen, type Layer, openLayer, placeAbove } from '../../core/layers/layers.ts'
import { exportedPage } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { folderName } from '../../kit/pieces/text.ts'
import { reveal } from '../layout/start.ts'
import { startReview } from './reviews.ts'

const MOST_WIDTH = 360
const UNKNOWN_WIDTH = 376

let ref = ''

export function startReviewForm(): void {
  on('click', '#newReview', () => (isOpen(layer) ? closeLayer(layer) : openReviewForm()))
  on('input', '#reviewRef', (field) => {
    ref = (field as HTMLInputElement).value
  })
  on('submit', '#reviewForm', (_, event) => {
    event.preventDefault()
    const wanted = ref.trim()
    if (!wanted) return
    closeLayer(layer)
    void startReview(wanted)
  })
}

const layer: Layer = {
  el: () => document.getElementById('reviewForm'),
  button: '#newReview',
  draw: drawReviewForm,
  close(why) {
    ref = ''
    if (why === 'escape') byId('newReview').focus()
  },
}

export function openReviewForm(): void {
  reveal('sidebar')
  openLayer(layer)
  byId('reviewRef').focus()
}

export function drawReviewForm(): void {
  if (exportedPage) return
  const open = isOpen(layer)
  draw(
    byId('sessmenu'),
    html`<button id="newReview" class="fbtn" aria-expanded="${String(open)}" aria-label="New review" data-tip="Review a branch or pull request" data-key="⇧⌘N">${icons.plus}<span>New review</span></button>${open && formView()}`,
  )
  if (!open) return
  const side = byId('sessmenu').closest('.side')?.clientWidth || UNKNOWN_WIDTH
  placeAbove(byId('reviewForm'), byId('newReview'), { width: Math.min(side - 16, MOST_WIDTH), align: 'left' })
}

function formView(): Html {
  const repo = currentRepo()
  return html`<form id="reviewForm" class="pop" role="dialog" aria-labelledby="reviewTitle">
    <b id="reviewTitle">Review a branch or PR${repo && ` in ${folderName(repo)}`}</b>
    <p>Quillo checks it out separately, so your own checkout isn’t touched.</p>
    <input id="reviewRef" class="field" value="${ref}" placeholder="Branch, #123 or PR URL" aria-label="Branch, PR number or PR URL" autocomplete="off" spellcheck="false">
    <div class="acts"><small>PR numbers and URLs need a GitHub origin.</small><button class="btn primary">Review</button></div>
  </form>`
}
