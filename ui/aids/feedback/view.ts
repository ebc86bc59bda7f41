import { FEEDBACK_KINDS, MAX_FEEDBACK } from '../../../common/feedback-kinds.ts'
import type { FeedbackContext } from '../../../common/records/feedback.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import type { FeedbackState } from './state.ts'
import { contextLine, contextRows, counter, KIND_LABEL } from './words.ts'

/** Abilities of the desktop app. */
export interface Abilities {
  capture: boolean
  diagnostics: boolean
}

export function renderFeedback(state: FeedbackState, context: FeedbackContext, can: Abilities): Html {
  const { text, kind, contact, wasCut, menu, sending, mode } = state
  const count = counter(text.length, wasCut)
  const status = statusOf(state)
  return html`<form id="feedbackForm">
    <div class="head"><h3>Send feedback</h3><button type="button" id="fbMore" class="ibtn" aria-label="More" aria-expanded="${String(menu)}">⋯</button></div>
    ${menu && menuHtml(can)}
    <textarea id="fbText" class="field" rows="4" maxlength="${MAX_FEEDBACK}" placeholder="What did you notice?" aria-label="What did you notice?" readonly="${sending && ''}">${'\n'}${text}</textarea>
    ${count && html`<p class="count${(wasCut || text.length >= MAX_FEEDBACK) && ' bad'}">${count}</p>`}
    <div class="fbkinds" role="radiogroup" aria-label="Kind of feedback">${FEEDBACK_KINDS.map(
      (each) =>
        html`<button type="button" id="fbKind-${each}" role="radio" data-fb-kind="${each}" aria-checked="${String(each === kind)}" tabindex="${each === (kind ?? 'bug') ? 0 : -1}">${KIND_LABEL[each]}</button>`,
    )}</div>
    ${can.capture && shotHtml(state)}${contextHtml(state, context)}
    <p class="status${status?.bad && ' bad'}" role="status" hidden="${!status && ''}" data-tip="${status?.tip}">${status?.text}</p>
    <div class="fbfoot"><label><input type="checkbox" id="fbContact" checked="${contact && ''}">Email me about this</label>${mode === 'none' ? html`<button type="button" id="fbSend" class="btn primary" data-fb="mail">Email instead</button>` : mode === 'signin' ? html`<button type="button" id="fbSend" class="btn primary" data-fb="signin">Sign in</button>` : sendButton(state)}</div>
  </form>`
}

function sendButton({ text, sending, failed }: FeedbackState): Html {
  const isBlank = text.trim() === ''
  const isOff = sending || isBlank || !navigator.onLine
  return html`<button id="fbSend" class="btn primary" disabled="${isOff && ''}" data-tip="${isBlank && 'Write something first'}">${sending ? 'Sending…' : [failed ? 'Retry' : 'Send', keysHtml('⌘↵')]}</button>`
}

const menuHtml = (can: Abilities) =>
  html`<div class="menu" id="fbMenu">${can.capture && html`<button type="button" data-fb="shoot">New screenshot</button>`}<button type="button" data-fb="mail">Email instead</button>${can.diagnostics && html`<button type="button" data-fb="diagnostics">Save diagnostics…</button>`}<hr><button type="button" data-fb="discard">Discard draft</button></div>`

function shotHtml({ shot, capturing, captureFailed }: FeedbackState): Html {
  if (shot?.on) {
    const [said, wish] = shot.showText ? ['Text shown', 'Hide text'] : ['Text hidden', 'Show text']
    return html`<div class="shot"><button type="button" id="fbThumb" data-fb="preview" aria-label="Preview the screenshot at full size"><img src="${shot.showText ? shot.shown : shot.hidden}" alt=""></button><span>Screenshot<small>${said}</small></span><button type="button" class="link" data-fb="text" data-tip="${wish}" data-key="⇧⌘H">${wish}</button><button type="button" class="ibtn" data-fb="shot" aria-label="Remove screenshot" data-tip="Remove screenshot" data-key="⇧⌘S">${icons.close}</button></div>`
  }
  if (capturing)
    return html`<div class="shot"><i class="taking"></i><span>Screenshot<small>Taking it…</small></span></div>`
  if (shot) return html`<button type="button" class="link" data-fb="shot" data-key="⇧⌘S">Add screenshot</button>`
  return captureFailed
    ? html`<p class="shot">Couldn't take a screenshot <button type="button" class="link" data-fb="shoot">Try again</button></p>`
    : html``
}

function contextHtml({ unfolded, email }: FeedbackState, context: FeedbackContext): Html {
  if (!unfolded) {
    return html`<button type="button" id="fbContext" class="ctx" data-fb="unfold" data-tip="What's sent with your note"><span class="cut">${contextLine(context)}</span>›</button>`
  }
  const rows = contextRows(context, email).map(([name, value]) => html`<dt>${name}</dt><dd>${value}</dd>`)
  return html`<div class="sent"><h4>Sent with your note <button type="button" id="fbContext" class="link" data-fb="unfold">Hide</button></h4><dl>${rows}</dl></div>`
}

function statusOf({ status, mode }: FeedbackState): FeedbackState['status'] {
  if (status) return status
  if (!navigator.onLine) return { text: "You're offline. Your note stays here." }
  if (mode === 'signin') return { text: 'Your sign-in expired. Sign in to send.', bad: true }
  return mode === 'none' ? { text: 'Sending needs a Quillo account.' } : undefined
}

export function renderPreview({ shot }: FeedbackState): Html {
  if (!shot) return html``
  const { showText, shown, hidden } = shot
  return html`<div role="dialog" aria-modal="true" aria-label="Screenshot preview"><div class="head"><b>Screenshot</b> · ${showText ? 'text shown' : 'text hidden'}<button type="button" id="fbPreviewText" class="btn" data-fb="text" data-key="⇧⌘H">${showText ? 'Hide text' : 'Show text'}</button><button type="button" id="fbPreviewDone" class="btn primary" data-fb="done">Done</button></div><img src="${showText ? shown : hidden}" alt="The screenshot that goes with your note"></div>`
}
