import { fragment } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons, severityDot } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { DOT_SEP } from '../../kit/pieces/sections.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'
import { plainText } from '../../text/inline.ts'
import { ringIcon, type Status, statusWords } from './status.ts'
import { factsTip, type StripModel } from './strip-record.ts'

export interface StripLook {
  /** Whether the second line is hidden. */
  folded: boolean
  moreOpen: boolean
  /** The subject of the "Why?" link. Missing if nothing can be explained. */
  explains?: 'file' | 'change'
  /** Whether the story is being written. */
  working: boolean
  /** Whether this is a saved page, where nothing can be written. */
  saved: boolean
}

const LONGEST_STATUS = 32
/** Characters that fit in a line, including its status. */
const LINE_ROOM = 80

/** Reduces a long status next to a long line to its icon. */
export function fittingStatus({ status, l1, subject = '', silent, staleTip }: StripModel): Status | undefined {
  if (!status?.ring) return status
  const words = statusWords(status)
  const length = plainText(l1).length + (silent ? 0 : subject.length)
  const fits = words.length <= LONGEST_STATUS || length <= LINE_ROOM - words.length
  if (fits || status.action?.label === 'Retry') return status
  const tip = staleTip ? `${words} · ${staleTip}` : words
  const isUpdating = words.includes('updating')
  return {
    ring: { tip, turns: /updating|writing|analyzing|editing|detected/.test(words) },
    text: isUpdating ? 'updating' : '',
  }
}

export function stripHtml(model: StripModel, look: StripLook): Html {
  const { key, writer, l1, l1Muted, stale, more } = model
  const { moreOpen, folded } = look
  const line = plainText(l1)
  const tip = more ? (moreOpen ? 'Less' : 'More') : factsTip(line)
  // `draw` identifies elements by their data attributes, so another subject gets new ones, which fade in.
  return html`<span class="lab" data-tip="${writer}">What</span><div class="srow1"><div id="stripWhat" class="cut" aria-live="polite" role="${more && 'button'}" tabindex="${more && '0'}" aria-expanded="${more && String(moreOpen)}" data-tip="${tip}" data-key="${more && 'i'}"><span class="${l1Muted && 'muted'}${stale && ' old'}" data-l1="${key}">${subjectHtml(model)}${inlineMarkdown(l1)}</span></div>${endHtml(model, look)}</div>${
    !folded && secondLineHtml(model, look)
  }${more && moreOpen && moreHtml(more, look)}`
}

function subjectHtml({ subject, silent, subjectTip, mono, sev }: StripModel): Html {
  const name = !silent && subject
  return html`${sev && severityDot(sev)}${
    name && html`<span class="ssubj${mono && ' name'}" title="${subjectTip ?? name}">${name}</span> `
  }`
}

/** Renders the end of the first line: the status, a link to the explanation, and buttons to step through the files. */
function endHtml(model: StripModel, look: StripLook): Html {
  const { stepper, more } = model
  const { explains, folded } = look
  const status = fittingStatus(model)
  const before = status
    ? html` ${DOT_SEP} `
    : more && html`<button id="stripMoreLink" class="link">More</button> ${DOT_SEP} `
  const what = explains === 'file' ? 'this file' : 'this change'
  return html`${status && statusHtml(status)}${
    explains &&
    html`<span class="athand"><span>${before}<button id="stripExplain" class="link" data-tip="Why ${what} is the way it is: the points, how it connects, what to check">Why? · whole ${explains}</button></span></span>`
  }${stepper && stepperHtml(stepper)}<button id="stripFold" class="ibtn${folded && ' folded'}" aria-label="${folded ? 'Expand' : 'Collapse'}" data-tip="${folded ? 'Show two lines' : 'Collapse to one line'}" data-key="⇧I">${icons.chevronDown}</button>`
}

function stepperHtml({ at, of }: NonNullable<StripModel['stepper']>): Html {
  return html`<span class="stepper"><button class="ibtn" data-file-step="-1" aria-label="Previous file" data-tip="Previous file" data-key="⌥[">‹</button><button id="stepPick" data-tip="Pick a file">${at} / ${of}</button><button class="ibtn" data-file-step="1" aria-label="Next file" data-tip="Next file" data-key="⌥]">›</button></span>`
}

function statusHtml({ ring, lead, text, tip, since, action }: Status): Html {
  return html`<span class="sstat">${ring && ringIcon(ring.tip, ring.turns)}${
    lead && html`<span class="atrest">${lead}</span>`
  }<span data-tip="${tip}">${text}</span>${since && html`<span class="elapsed" data-since="${since}"></span>`}${
    action &&
    html`<span class="${action.label === 'Write now' && 'athand'}"> · <button id="storyRetry" class="link" data-tip="${action.tip}">${action.label}</button></span>`
  }</span>`
}

function secondLineHtml(model: StripModel, look: StripLook): Html {
  const { key, label2, ask, aside, stale, status } = model
  const isBeingWritten = status !== undefined && /updating|writing/.test(statusWords(status))
  const ends = [
    stale && !isBeingWritten && outdatedHtml(model.staleTip, look.saved),
    aside,
    ask !== undefined &&
      html`<button id="stripAsk" class="link" data-tip="Explain why this file changed (one quick AI call)">Ask why</button>`,
  ].filter((end) => end !== undefined && end !== false)
  return html`<span class="lab">${label2 ?? (ask !== undefined && 'Why')}</span><div class="srow2"><div class="cut" data-l2="${key}">${reasonHtml(model, look)}</div>${
    ends.length > 0 &&
    html`<span class="ends">${ends.map((end, at) => html`${at > 0 && html` ${DOT_SEP} `}${end}`)}</span>`
  }</div>`
}

function reasonHtml(
  { l2, l2Html, l2Muted, l1Muted, source, stale, queued }: StripModel,
  look: StripLook,
): Html | false {
  if (l2) {
    const tip = source ? `${plainText(l2)} · ${fragment(source).textContent}` : plainText(l2)
    return html`<span class="${l2Muted && 'muted'}${stale && ' old'}" data-tip="${tip}">${inlineMarkdown(l2)}</span>${source && html` <span class="ssrc">${source}</span>`}`
  }
  return l2Html ?? (look.working && l1Muted === true && !queued && html`<i class="bar" aria-hidden="true"></i>`)
}

const WRITTEN_BEFORE = 'Written for an earlier version of this change.'

function outdatedHtml(tip = WRITTEN_BEFORE, saved: boolean): Html {
  return saved
    ? html`<span data-tip="${tip}">outdated</span>`
    : html`<button id="stripOutdated" class="link" data-tip="${tip} Click to write it again now.">outdated</button>`
}

function moreHtml(more: Html, { explains }: StripLook): Html {
  return html`<div id="stripMore" class="pop" role="region" aria-label="More about this"><div class="stext">${more}</div><div class="acts"><button id="stripCopy" class="btn">Copy</button>${
    explains && html`<button id="stripDetail" class="btn">Why? · in detail ${keysHtml('↵')}</button>`
  }</div></div>`
}
