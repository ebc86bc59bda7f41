import type { AiOffState } from '../../../common/records/ai.ts'
import type { WhyReply } from '../../../common/records/explanations.ts'
import { agentName } from '../../core/change/change-words.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { fileHash } from '../../core/viewed.ts'
import { currentWalkthrough, tourState } from '../../core/walk-model.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { DOT_SEP } from '../../kit/pieces/sections.ts'
import { linesLabel } from '../../kit/pieces/text.ts'
import { GENERATED } from '../../kit/pieces/vocabulary.ts'
import { sinceHunks } from '../diff/since.ts'
import { inlineMarkdown } from '../embeds/agent-text.ts'
import { currentDiff, cursorRow } from '../model/scroll.ts'
import { upstairs } from '../upstairs.ts'
import { hunksOf, type LineRange, rowLine } from './selection.ts'

/** An explanation of some lines, under the last of them. */
export interface WhyCard extends LineRange {
  label: string
  state: 'loading' | 'ready' | 'error'
  /** The answer, or what went wrong. */
  text: string
}

/** By `whyKey`, also of cards that were closed: to ask again is to see the answer at once. */
const whyCardStates = new Map<string, WhyCard>()

/** The keys of open cards, in the order in which they were opened. */
const whyCards = new Set<string>()

/** An edit of the file makes it another one: the lines may say something else by now. */
function whyKey({ file, from, to }: LineRange): string {
  return [pageState.cur, file, fileHash(file), from, to].join('|')
}

/** The open cards of the open change, with their keys. */
function shownCards(): [key: string, card: WhyCard][] {
  return [...whyCards].flatMap((key) => {
    const card = whyCardStates.get(key)
    return card && whyKey(card) === key ? [[key, card]] : []
  })
}

/** These very lines are being explained. */
export function isExplained(range: LineRange): boolean {
  return whyCards.has(whyKey(range))
}

/** Asks why lines are part of the change: these, else the selected ones, else those around the cursor. */
export function explainSelectedLines(range?: LineRange): void {
  if (exportedPage) return
  const chosen = range ?? reviewState.lineSel
  const asked = chosen ?? areaAtCursor()
  if (!asked) return
  const { file, from, to } = asked
  const lines = linesLabel(from, to)
  const label = `Why · ${chosen ? lines : `this area (${lines})`}${rangeHasAddedLine(asked) ? '' : ' (unchanged)'}`
  void explain({ file, from, to, label })
}

/** The lines of the hunk that the cursor is in, else its line alone. */
function areaAtCursor(): LineRange | undefined {
  const row = cursorRow()
  const line = rowLine(row)
  if (!line) return undefined
  const file = row!.dataset.file!
  for (const { lines } of sinceHunks(file) ?? hunksOf(file)) {
    const numbers = lines.flatMap(({ newNo }) => newNo ?? [])
    if (numbers.includes(line)) return { file, from: numbers[0]!, to: numbers.at(-1)! }
  }
  return { file, from: line, to: line }
}

function rangeHasAddedLine({ file, from, to }: LineRange): boolean {
  return hunksOf(file).some(({ lines }) => lines.some(({ t, newNo = 0 }) => t === '+' && newNo >= from && newNo <= to))
}

async function explain(asked: Pick<WhyCard, 'file' | 'from' | 'to' | 'label'>): Promise<void> {
  if (aidsState.storyOff) {
    upstairs.openAiSheet()
    return
  }
  const { cur } = pageState
  const key = whyKey(asked)
  whyCards.add(key)
  const known = whyCardStates.get(key)?.state
  if (known === 'loading' || known === 'ready') {
    redraw('pane')
    return
  }
  whyCardStates.set(key, { ...asked, state: 'loading', text: '' })
  redraw('pane')
  const reply = await askWhy(asked)
  if (reply.state === 'off') {
    whyCards.delete(key)
    whyCardStates.delete(key)
  } else {
    const text = reply.state === 'ready' ? reply.answer.text : reply.state === 'error' && reply.error
    whyCardStates.set(key, { ...asked, state: reply.state === 'ready' ? 'ready' : 'error', text: text || FAILED })
  }
  if (pageState.cur !== cur) return
  redraw('pane')
  if (reply.state === 'off') upstairs.openAiSheet()
}

const FAILED = "Couldn't explain these lines"

/** Has the engine explain lines, for a step of a walkthrough in a few words. Never rejects. */
export async function askWhy({ file, from, to }: LineRange, on?: 'step'): Promise<WhyReply | AiOffState> {
  const query = new URLSearchParams({ file, from: `${from}`, to: `${to}`, go: '1', ...(on && { on }) })
  try {
    return await getJson(`/api/why${sessionQuery()}&${query}`, '')
  } catch (error) {
    return { state: 'error', error: (error as Error).message }
  }
}

export function closeWhyCard(key: string): void {
  whyCards.delete(key)
  redraw('pane')
}

/** The card opened last in the diff on screen: whoever presses Escape means what he sees. */
export function lastWhyCard(): string | undefined {
  const path = currentDiff()?.dataset.diff
  return shownCards().findLast(([, card]) => card.file === path)?.[0]
}

export function whyCardOf(key: string): WhyCard | undefined {
  return whyCardStates.get(key)
}

/** Asks again after a failure. */
export function retryWhy(key: string): void {
  const card = whyCardStates.get(key)
  if (card) void explain(card)
}

/** The explanations of a file's lines, by the line that each ends at. */
export function whyCardsHtml(file: string): ReadonlyMap<number, Html> {
  const cards = new Map<number, Html>()
  for (const [key, card] of shownCards()) {
    if (card.file === file) cards.set(card.to, html`${cards.get(card.to)}${cardHtml(key, card)}`)
  }
  return cards
}

function cardHtml(key: string, card: WhyCard): Html {
  const close = card.state === 'loading' ? 'Cancel' : 'Close'
  return html`<section class="whycard" data-why="${key}"><div class="whyhead"><b>${card.label}</b>${
    canAddToWalk(card) && html`<button class="link" data-whyadd="${key}">Add to walk</button>${DOT_SEP}`
  }<button class="ibtn" data-whyclose="${key}" aria-label="${close}" data-tip="${close}">${icons.close}</button></div>${bodyHtml(key, card)}</section>`
}

function bodyHtml(key: string, { state, text }: WhyCard): Html {
  if (state === 'loading') {
    return html`<p class="thinking">${dashedRing(true)}Thinking… a few seconds</p><div class="skel"><i class="bar"></i><i class="bar"></i></div>`
  }
  if (state === 'error') {
    return html`<p>${text} · <button class="link" data-whyretry="${key}">Retry</button></p>`
  }
  return html`<p>${inlineMarkdown(text)}</p><button class="link" data-whyask="${key}">Ask ${agentName() || 'the agent'} about this</button>`
}

/** What an agent changed in one answer has a walkthrough that nobody edits. */
function canAddToWalk({ state, file }: WhyCard): boolean {
  if (state !== 'ready' || !currentWalkthrough() || tourState.tour?.sub || GENERATED.test(file)) return false
  return hunksOf(file).length > 0
}
