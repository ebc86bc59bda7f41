import { agentName } from '../../core/change/change-words.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { type LineSelection, reviewState } from '../../core/state/review-state.ts'
import { exportedPage } from '../../core/state/state.ts'
import { flag } from '../../core/state/storage.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { isExplained } from './why.ts'

const selTipShown = flag('quillmap-seltip', false)

/** The user's first selection ever, which has a tip below it. */
let first: LineSelection | undefined

/** Renders the actions for the selected lines. Empty while their explanation is open. */
export function selectionChipHtml(): Html {
  const { lineSel } = reviewState
  if (!lineSel || isExplained(lineSel)) return html``
  if (!selTipShown.on) {
    selTipShown.on = true
    first = lineSel
  }
  const off = aidsState.storyOff
  const why = off ? 'Needs AI summaries · Turn on' : 'Explain these lines'
  const hasTip = lineSel === first
  return html`<div class="selchip${hasTip && ' tip'}"><div class="pop"><div role="toolbar" aria-label="Selected lines">${
    !exportedPage &&
    html`<button data-selwhy data-tip="${why}" data-key="${!off && 'y'}">Why?${off && ' · off'}${keysHtml('y')}</button>`
  }<button data-selask data-tip="Ask a question, or say what to change · queued or sent now" data-key="a">Ask ${agentName() || 'the agent'}${keysHtml('a')}</button><span class="esc">Esc</span></div>${hasTip && html`<p>Tip: drag or shift-click line numbers to select more</p>`}</div></div>`
}
