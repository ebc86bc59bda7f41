import { engineUrl } from '../../../common/engine-api.ts'
import type { AiOffState } from '../../../common/records/ai.ts'
import type { WhyReply } from '../../../common/records/explanations.ts'
import { agentName } from '../../core/change/change-words.ts'
import { walkableFiles } from '../../core/change/changes.ts'
import type { Moves } from '../../core/change/lines-now.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { currentWalkthrough, tourState } from '../../core/walk-model.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { DOT_SEP } from '../../kit/pieces/sections.ts'
import { linesLabel } from '../../kit/pieces/text.ts'
import { sinceHunks } from '../diff/since.ts'
import { inlineMarkdown } from '../embeds/agent-text.ts'
import { higherLayers } from '../higher-layers.ts'
import { currentDiff, cursorRow, scrollIntoPane } from '../model/scroll.ts'
import { hunksOf } from '../model/worktree-files.ts'
import { type LineRange, linesAround, rowLine } from './selection.ts'

export interface WhyCard extends LineRange {
  key: string
  /** The change's id. */
  change: string | null
  /** The line above the card: the last one, or the cursor's if the area around it is explained. */
  at: number
  isArea: boolean
  isOpen: boolean
  /** Whether its lines were edited after the request. */
  isOld: boolean
  state: 'loading' | 'ready' | 'error'
  /** The answer or the error. */
  text: string
}

/**
 * Includes closed cards, so that repeating a request shows the answer immediately. The card opened last is at the end.
 */
let cards: WhyCard[] = []

let count = 0

const openCards = () => cards.filter(({ change, isOpen }) => isOpen && change === pageState.openId)

/** Returns the card for exactly these lines, unless they were edited since. */
function cardFor({ file, from, to }: LineRange): WhyCard | undefined {
  return cards.find(
    (card) =>
      card.change === pageState.openId && card.file === file && card.from === from && card.to === to && !card.isOld,
  )
}

/** Whether a card for exactly these lines is open. */
export function isExplained(range: LineRange): boolean {
  return cardFor(range)?.isOpen === true
}

/** Keeps the explanations of the open change at their lines after an edit. */
export function followWhyCards({ path, find, follow, range }: Moves): void {
  for (const card of cards) {
    const { change, file, from, to, at } = card
    if (change !== pageState.openId) continue
    const isEdited = Array.from({ length: to - from + 1 }, (_, line) => find(file, from + line)).some(
      (line, place, lines) => line === undefined || line !== lines[0]! + place,
    )
    const isOld = card.isOld || isEdited
    const [first, last] = range(file, from, to)
    Object.assign(card, { file: path(file), from: first, to: last, at: follow(file, at), isOld })
  }
}

/** Explains why lines are part of the change: the given ones, the selected ones or those around the cursor. */
export function explainSelectedLines(range?: LineRange): void {
  if (exportedPage) return
  const chosen = range ?? reviewState.lineSel
  const asked = chosen ? { ...chosen, at: chosen.to, isArea: false } : areaAtCursor()
  if (asked) void explain(asked)
}

type Asked = LineRange & Pick<WhyCard, 'at' | 'isArea'>

/**
 * Returns the lines of the hunk around the cursor, up to the maximum length, or only the cursor's line outside of
 * hunks.
 */
function areaAtCursor(): Asked | undefined {
  const row = cursorRow()
  const line = rowLine(row)
  if (!line) return undefined
  const file = row!.dataset.file!
  const hunks = (sinceHunks(file) ?? hunksOf(file)).map(({ lines }) => lines.flatMap(({ newNo }) => newNo ?? []))
  const numbers = hunks.find((own) => own.includes(line)) ?? [line]
  return { file, ...linesAround(line, numbers[0]!, numbers.at(-1)!), at: line, isArea: true }
}

function rangeHasAddedLine({ file, from, to }: LineRange): boolean {
  return hunksOf(file).some(({ lines }) => lines.some(({ t, newNo = 0 }) => t === '+' && newNo >= from && newNo <= to))
}

async function explain({ file, from, to, at, isArea }: Asked): Promise<void> {
  if (aidsState.storyOff) {
    higherLayers.openAiSheet()
    return
  }
  const { openId } = pageState
  const known = cardFor({ file, from, to })
  const isKnown = known && known.state !== 'error'
  const card: WhyCard = isKnown
    ? known
    : {
        key: `${++count}`,
        change: openId,
        file,
        from,
        to,
        at,
        isArea,
        isOpen: true,
        isOld: false,
        state: 'loading',
        text: '',
      }
  cards = [...cards.filter((other) => other !== known), card]
  card.isOpen = true
  redraw('pane')
  scrollToCard(card)
  if (isKnown) return
  const reply = await askWhy(card)
  if (reply.state === 'off') cards = cards.filter((other) => other !== card)
  else {
    const text = reply.state === 'ready' ? reply.answer.text : reply.state === 'error' && reply.error
    Object.assign(card, { state: reply.state === 'ready' ? 'ready' : 'error', text: text || FAILED })
  }
  if (pageState.openId !== openId) return
  redraw('pane')
  if (reply.state === 'off') higherLayers.openAiSheet()
}

function scrollToCard({ key }: WhyCard): void {
  const el = byId('pane').querySelector(`[data-why="${key}"]`)
  if (el) scrollIntoPane(el)
}

const FAILED = "Couldn't explain these lines"

/** Requests an explanation, for a `step` of a walkthrough in a few words. Never rejects. */
export async function askWhy({ file, from, to }: LineRange, on?: 'step'): Promise<WhyReply | AiOffState> {
  try {
    return await getJson(engineUrl('GET /api/why', { ...openChange(), file, from, to, go: true, on }), '')
  } catch (error) {
    return { state: 'error', error: (error as Error).message }
  }
}

export function closeWhyCard(key: string): void {
  const card = whyCardOf(key)
  if (card) card.isOpen = false
  redraw('pane')
}

/** Returns the card opened last in the diff on screen, which Escape closes. */
export function lastWhyCard(): string | undefined {
  const path = currentDiff()?.dataset.diff
  return openCards().findLast((card) => card.file === path)?.key
}

export function whyCardOf(key: string): WhyCard | undefined {
  return cards.find((card) => card.key === key)
}

export function retryWhy(key: string): void {
  const card = whyCardOf(key)
  if (!card) return
  cards = cards.filter((other) => other !== card)
  void explain(card)
}

/** Renders the explanations of a file, by the line that each one is below. */
export function whyCardsHtml(file: string): ReadonlyMap<number, Html> {
  const shown = new Map<number, Html>()
  for (const card of openCards()) {
    if (card.file === file) shown.set(card.at, html`${shown.get(card.at)}${cardHtml(card)}`)
  }
  return shown
}

function cardHtml(card: WhyCard): Html {
  const { key, from, to, isArea } = card
  const close = card.state === 'loading' ? 'Cancel' : 'Close'
  const lines = linesLabel(from, to)
  return html`<section class="whycard" data-why="${key}"><div class="whyhead"><b>Why · ${isArea ? `this area (${lines})` : lines}${
    !rangeHasAddedLine(card) && ' (unchanged)'
  }</b>${
    canAddToWalk(card) && html`<button class="link" data-whyadd="${key}">Add to walk</button>${DOT_SEP}`
  }<button class="ibtn" data-whyclose="${key}" aria-label="${close}" data-tip="${close}">${icons.close}</button></div>${bodyHtml(card)}</section>`
}

function bodyHtml({ key, state, text, isOld }: WhyCard): Html {
  if (state === 'loading') {
    return html`<p class="thinking">${dashedRing(true)}Thinking… a few seconds</p><div class="skel"><i class="bar"></i><i class="bar"></i></div>`
  }
  if (state === 'error') {
    return html`<p>${text} · <button class="link" data-whyretry="${key}">Retry</button></p>`
  }
  return html`<p>${inlineMarkdown(text)}</p><button class="link" data-whyask="${key}">Ask ${agentName() || 'the agent'} about this</button>${isOld && html`<span class="hint"> · from before the last edit</span>`}`
}

/** The walkthrough of a single answer (`sub`) can't be edited. */
function canAddToWalk({ state, file }: WhyCard): boolean {
  if (state !== 'ready' || !currentWalkthrough() || tourState.tour?.sub) return false
  return walkableFiles().some(({ path }) => path === file)
}
