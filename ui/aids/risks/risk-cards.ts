import type { Risk } from '../../../common/records/risks.ts'
import { agentName, unique } from '../../core/change/change-words.ts'
import { currentChange, movedAt, workingAgent } from '../../core/change/changes.ts'
import {
  firstChangedLine,
  isOpenRisk,
  type PlaceLink,
  placeLink,
  type RiskLink,
  riskFileLink,
  riskLine,
  riskMark,
  riskPlaces,
  riskState,
  shownRisks,
  stepCoversRisk,
} from '../../core/risk-model.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { pageState } from '../../core/state/state.ts'
import { currentStep, tourState } from '../../core/walk-model.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { panelSectionHtml } from '../../kit/pieces/sections.ts'
import { riskKindLabels } from '../../kit/pieces/vocabulary.ts'
import { currentFixAction } from '../../review/talk/sending/send-action.ts'
import { plainText } from '../../text/inline.ts'
import { riskAnchor, riskArea } from './risk-area.ts'
import { possessive, riskFixState, riskStatus } from './risk-status.ts'
import { riskView } from './state.ts'

const MUSTS_SHOWN = 2

type LinkOf = (risk: Risk) => RiskLink

const agentNow = () => {
  const change = currentChange()
  if (!change) return { name: agentName(), working: false }
  return { name: agentName(), working: workingAgent(change) !== undefined, movedAt: movedAt(change) }
}

/** Renders a line by a model. Only code is formatted, because the line may be inside of a button. */
function lineHtml(text: string): Html {
  if (!text.includes('`')) return html`${text}`
  return html`${text.split(/`([^`]+)`/).map((part, at) => (at % 2 === 1 ? html`<code>${part}</code>` : part))}`
}

/** Renders the state of the search for risks, unless the risks on screen make it clear. `shown` is their number. */
export function riskStatusHtml(shown: number, files = pageState.analysis?.files.length ?? 0): Html {
  const status = aidsState.aiDisabled ? undefined : riskStatus(riskState(), agentNow(), { files, shown })
  if (!status) return html``
  const { mark, text, tip, action } = status
  const sign = mark === 'done' ? html`<span class="plus">✓</span>` : dashedRing(mark === 'turns')
  return html`<p class="rstatus" data-tip="${tip}">${sign}<span>${text}${
    action === 'retry' && html` · <button class="link" data-rretry>Retry</button>`
  }${action === 'look' && html` · <button class="link" data-rlook>Look now</button>`}</span></p>`
}

/** Renders the risks to fix before merging, at the top of the overview. */
export function renderMustRisks(): Html {
  const shown = shownRisks()
  const musts = shown.filter(({ tier }) => tier === 'must')
  if (musts.length === 0) return html``
  return html`<section class="psec">${riskStatusHtml(shown.length)}${mustRiskCardsHtml(musts, riskFileLink)}</section>`
}

/** Renders the first open risks as cards, and settled ones as single lines. */
export function mustRiskCardsHtml(risks: readonly Risk[], linkOf: LinkOf): Html {
  const open = risks.filter(isOpenRisk)
  const shown = riskView.allMustsShown ? open : open.slice(0, MUSTS_SHOWN)
  const hidden = open.length - shown.length
  return html`${shown.map((risk) => mustRiskHtml(risk, linkOf(risk)))}${
    hidden > 0 && html`<button class="more" data-rmore>+${hidden} more before you merge</button>`
  }${risks.filter((risk) => !isOpenRisk(risk)).map((risk) => mustRiskHtml(risk))}`
}

/** `path` is set in the diff of a file, where the card shows the whole text. */
function mustRiskHtml(risk: Risk, link?: RiskLink, path?: string): Html {
  const { key, kind, headline, text, verify, state, fixedAt } = risk
  if (state === 'fixed') {
    const agent = agentName()
    const tip = `Fixed${agent && ` in ${possessive(agent)} last edit`}: ${plainText(text)}`
    return html`<div class="rfold" data-risk="${key}"><span class="rbox">✓</span><span class="cut" data-tip="${tip}">Fixed · ${lineHtml(headline)}</span>${
      fixedAt && placeHtml(placeLink(fixedAt.file, fixedAt.line))
    }</div>`
  }
  if (riskMark(key) === 'checked') {
    const tip = `${riskKindLabels[kind]}: ${plainText(text)}`
    return html`<div class="rfold" data-risk="${key}">${riskCheckbox(risk)}<span class="cut" data-tip="${tip}">${lineHtml(headline)}</span></div>`
  }
  const places = otherPlaces(risk, path)
  const note = noteOf(risk)
  return html`<article class="rcard" data-risk="${key}"><p class="rlabel"><b>!</b>Before you merge<span>· ${riskKindLabels[kind]}</span>${
    link && html`<button class="tlink" data-rgo="${key}" data-tip="${link.tip}">${link.label} ›</button>`
  }</p>${
    path === undefined
      ? html`<p class="rhead" data-tip="${plainText(text)}">${lineHtml(headline)}</p>`
      : html`<p>${lineHtml(text)}</p>${verifyHtml(verify)}`
  }${places.length > 0 && alsoHtml(places)}${note && html`<p class="rnote">${note}</p>`}<div class="riskacts">${fixHtml(key)}${markButton(key, 'checked')}${markButton(key, 'wrong')}</div></article>`
}

/** In the diff of a file, returns the places in other files. Elsewhere, returns all but the first, which is linked. */
function otherPlaces(risk: Risk, path: string | undefined): PlaceLink[] {
  const places = riskPlaces(risk).flatMap((place, at) => {
    const isElsewhere = path === undefined ? at > 0 : place.file !== path
    return isElsewhere ? placeLink(place.file, at === 0 ? riskLine(risk) : firstChangedLine(place)) : []
  })
  // Several places may have the same line.
  return [...new Map(places.map((place) => [`${place.file}:${place.line}`, place])).values()]
}

function alsoHtml(places: readonly PlaceLink[]): Html {
  const links = places.map((place, at) => html`${at > 0 && ', '}${placeHtml(place)}`)
  const files = unique(places.map(({ file }) => file)).length
  return html`<p class="rnote">Also in ${files > 1 && `${files} files: `}${links}</p>`
}

function placeHtml({ file, line, label }: PlaceLink): Html {
  return html`<button class="link" data-rfile="${file}" data-rline="${line}" data-tip="Open ${file}${line && `:${line}`}">${label}</button>`
}

/** Returns a note if the risk may be outdated, or is still there after a fix. */
function noteOf({ key, state }: Risk): string | undefined {
  if (state === 'unconfirmed') return `Its line changed${riskState()?.state === 'working' ? ' · re-checking' : ''}`
  const fix = fixOf(key)
  if (fix?.state === 'still') return fix.text
  return riskState()?.stale && `From before ${possessive(agentName())} latest edit`
}

function fixOf(key: string) {
  const request = pageState.comments.findLast(({ source }) => source?.kind === 'risk' && source.key === key)
  return riskFixState(request, riskState(), agentNow())
}

function fixHtml(key: string): Html {
  const fix = fixOf(key)
  if (fix && fix.state !== 'still') {
    return html`<span class="rfix">${fix.state === 'fixing' && dashedRing(true)}${fix.text}</span>`
  }
  const isSending = riskView.fixesUnderWay.has(`${pageState.openId}|${key}`)
  return html`<button class="btn" data-rfix="${key}" disabled="${isSending && ''}">${currentFixAction().label}</button>`
}

const MARKS = { checked: 'Mark checked', wrong: 'Not a problem' }

function markButton(key: string, mark: keyof typeof MARKS): Html {
  return html`<button class="tlink" data-rmark="${key}" data-to="${mark}">${MARKS[mark]}</button>`
}

function verifyHtml(verify: string | undefined): Html | undefined {
  return verify ? html`<p class="rverify">${icons.search}<span>${lineHtml(verify)}</span></p>` : undefined
}

function riskCheckbox({ key, tier }: Risk): Html {
  const isChecked = riskMark(key) === 'checked'
  const does = isChecked ? 'Mark not checked' : 'Mark checked'
  return html`<button class="rbox ${tier}" role="checkbox" aria-checked="${String(isChecked)}" data-rmark="${key}" data-to="${isChecked ? '' : 'checked'}" aria-label="${does}" data-tip="${does}">${isChecked && '✓'}</button>`
}

/** Renders the risks that are worth a check. */
export function renderWorthChecking(): Html {
  const shown = shownRisks()
  const checks = shown.filter(({ tier }) => tier === 'check')
  // Otherwise, `renderMustRisks` shows it.
  const status = checks.length === shown.length ? riskStatusHtml(shown.length) : html``
  if (checks.length === 0) return status.text === '' ? status : html`<section class="psec">${status}</section>`
  return worthCheckingHtml(checks, riskFileLink, status)
}

export function worthCheckingHtml(checks: readonly Risk[], linkOf: LinkOf, status: Html, { clamp = false } = {}): Html {
  const done = checks.filter(({ key }) => riskMark(key) === 'checked').length
  const count = done === checks.length ? 'All checked' : `${done} of ${checks.length} checked`
  const rows = checks.map((risk) => worthRiskRowHtml(risk, linkOf(risk), clamp))
  return panelSectionHtml('Worth checking', html`${status}${rows}`, count)
}

function worthRiskRowHtml(risk: Risk, link: RiskLink, clamp: boolean): Html {
  const { key, file, headline, text } = risk
  const isChecked = riskMark(key) === 'checked'
  return html`<div class="rrow${isChecked && ' done'}">${riskCheckbox(risk)}<button class="hrow" data-rgo="${key}" data-hover-ids="file:${file}" data-tip="${link.tip}"><span class="text${clamp && ' clamp'}">${lineHtml(headline || text)}</span><span class="end">›</span></button></div>`
}

/** Renders the risks that the user has dismissed, with buttons to restore them. */
export function renderNotAProblem(): Html {
  const { risks, marks } = riskState() ?? {}
  const wrong = (risks?.risks ?? []).filter(({ key }) => marks?.[key] === 'wrong')
  if (aidsState.aiDisabled || wrong.length === 0) return html``
  const open = riskView.notAProblemOpen
  return html`<section class="psec"><button class="more" data-rwrong aria-expanded="${String(open)}">Not a problem (${wrong.length}) · ${open ? 'Hide' : 'Show'}</button>${
    open &&
    wrong.map(
      ({ key, headline, text }) =>
        html`<div class="rfold"><span class="cut" data-tip="${plainText(text)}">${lineHtml(headline)}</span><button class="link" data-rmark="${key}" data-to="">Restore</button></div>`,
    )
  }</section>`
}

/** Returns the cards for one hunk of a file, by the new line that they are shown above. 0 is above the hunk. */
export function riskCardsForFile(
  path: string,
  hunk: number,
  hunks: number,
  lines: readonly number[],
): ReadonlyMap<number, Html> {
  const blocks = new Map<number, Html>()
  if (tourState.tour?.sub) return blocks
  const step = currentStep()
  const file = { file: path, hunks, step: step?.file === path ? step.hunks : [] }
  const own = shownRisks().filter((risk) => riskArea(riskPlaces(risk), file) === hunk)
  const anchors = own.map((risk) => riskAnchor(risk.file === path, riskLine(risk), lines))
  for (const anchor of new Set(anchors)) {
    const there = own.filter((_, at) => anchors[at] === anchor)
    const cards = there.map((risk) => (risk.tier === 'must' ? mustRiskHtml(risk, undefined, path) : riskItemHtml(risk)))
    blocks.set(anchor, html`<div class="below">${cards}</div>`)
  }
  return blocks
}

function riskItemHtml(risk: Risk): Html {
  const { key, headline, text, verify } = risk
  const isOpen = riskView.openRiskItems.has(key)
  const step = currentStep()
  const onStep = step !== undefined && stepCoversRisk(step, risk)
  const isChecked = riskMark(key) === 'checked'
  return html`<div class="ritem${isChecked && ' done'}" data-risk="${key}">${riskCheckbox(risk)}<div><button class="rtoggle" data-ropen="${key}" aria-expanded="${String(isOpen)}" data-tip="${isOpen ? 'Hide details' : 'Show details'}" data-key="${onStep && 'e'}">${lineHtml(isOpen ? text : headline || text)} <span class="chev">›</span></button>${
    isOpen &&
    html`${verifyHtml(verify)}<div class="riskacts">${!isChecked && markButton(key, 'checked')}<button class="tlink" data-rask="${key}">Ask ${agentName() || 'the agent'}</button>${markButton(key, 'wrong')}</div>`
  }</div></div>`
}
