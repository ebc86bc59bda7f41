import { followLines } from '../../../core/change/lines-now.ts'
import { findState } from '../../../core/state/state.ts'
import { on } from '../../../kit/events.ts'
import { draw } from '../../../kit/markup/draw.ts'
import { drawNow, drawPiece } from '../../../kit/markup/draw-later.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { setDiffCursor } from '../../diff/cursor.ts'
import { currentDiff, scrollIntoPane } from '../../model/scroll.ts'
import { findTexts } from './find-texts.ts'

/** The matches in the pane, in order, and the index of the current one. */
let places: StaticRange[] = []
let at = 0
/** The code line of the current match. Undefined for other matches, and if the line was deleted. */
let line: { file: string; no: number } | undefined

/** Marks texts without changing the elements around them. The style sheet has a color for each name. */
const ALL = 'found'
const CURRENT = 'found-now'

export function startFind(): void {
  followLines(({ path, find }) => {
    const no = line && find(line.file, line.no)
    line = no ? { file: path(line!.file), no } : undefined
  })
  on('input', '#findInput', (field) => {
    findState.findText = (field as HTMLInputElement).value
    markSoon()
  })
  on('keydown', '#findInput', (_, event) => takeKey(event as KeyboardEvent))
  on('click', '#findPrev', () => stepFind(-1))
  on('click', '#findNext', () => stepFind(1))
  on('click', '#findClose', closeFind)
}

function takeKey(event: KeyboardEvent): void {
  if (event.isComposing) return
  if (event.key === 'Enter') stepFind(event.shiftKey ? -1 : 1)
  else if (event.key === 'Escape') closeFind()
  else return
  event.preventDefault()
  event.stopPropagation()
}

export const findOpen = () => !byId('findbar').hidden

/** Opens the find bar below the pane. If it is already open, it keeps its text. */
export function openFind(): void {
  const bar = byId('findbar')
  bar.hidden = false
  draw(
    bar,
    html`<input id="findInput" class="field" value="${findState.findText}" placeholder="Find in this file" aria-label="Find in the panel" autocomplete="off" spellcheck="false"><span id="findCount" role="status"></span><button id="findPrev" class="ibtn" aria-label="Previous match" data-tip="Previous" data-key="⇧↵">↑</button><button id="findNext" class="ibtn" aria-label="Next match" data-tip="Next" data-key="↵">↓</button><button id="findClose" class="ibtn" aria-label="Close find">${icons.close}</button>`,
  )
  const field = byId('findInput') as HTMLInputElement
  field.focus({ preventScroll: true })
  field.select()
  findAgain(false)
}

/** Moves the cursor to the current match, so that the user can continue there. */
export function closeFind(): void {
  const found = places[at]?.startContainer.parentElement?.closest<HTMLElement>('#pane .diff[data-diff] [data-ck]')
  findState.findText = ''
  byId('findbar').hidden = true
  marking = findAll
  markNow()
  if (!found) return
  setDiffCursor(found, false)
  currentDiff()?.focus({ preventScroll: true })
}

/** With more lines than this, marking takes longer than the next key press. It then waits until the user pauses. */
const LONG = 1000
const PAUSE_MS = 120
let timer: ReturnType<typeof setTimeout> | undefined
/** Marks the matches. Set until the pane is drawn completely. */
let marking: (() => void) | undefined

function markSoon(): void {
  const pane = byId('pane')
  const isLong = drawPiece(pane) || pane.getElementsByClassName('ln').length > LONG
  markOnceDrawn(findFirst, isLong ? PAUSE_MS : undefined)
}

/** Draws the rest of the pane in several tasks, so that the page reacts in the meantime. */
function markOnceDrawn(mark: () => void, pause?: number): void {
  clearTimeout(timer)
  marking = mark
  if (pause !== undefined || drawPiece(byId('pane'))) timer = setTimeout(() => markOnceDrawn(mark), pause)
  else markNow()
}

function markNow(): void {
  clearTimeout(timer)
  const mark = marking
  marking = undefined
  mark?.()
}

function findFirst(): void {
  findAll()
  goTo(0)
}

/** Call this when the pane was redrawn. It only scrolls if the pane shows something else now. */
export function findAgain(isOther: boolean): void {
  if (findState.findText) markOnceDrawn(isOther ? findFirst : (marking ?? findCurrent))
}

function findCurrent(): void {
  findAll()
  at = Math.max(0, Math.min(at, places.length - 1))
  // An edit may have added matches above the current one.
  const onLine = places.findIndex(isOnLine)
  if (onLine >= 0 && !isOnLine(places[at]!)) at = onLine
  markCurrent()
}

function isOnLine(place: StaticRange): boolean {
  const { file, no } = lineOf(place) ?? {}
  return file !== undefined && file === line?.file && no === line.no
}

function lineOf(place: StaticRange): typeof line {
  const row = place.startContainer.parentElement?.closest<HTMLElement>('.ln[data-file]:not(.d)')
  return row ? { file: row.dataset.file!, no: Number(row.dataset.line) } : undefined
}

/** Marks all matches in the pane. */
function findAll(): void {
  const pane = byId('pane')
  const { findText } = findState
  if (findText) drawNow(pane)
  places = findText && findOpen() ? findTexts(pane, findText) : []
  CSS.highlights.set(ALL, new Highlight(...places))
  if (places.length === 0) markCurrent()
}

/** Goes to the next (1) or previous (-1) match, and wraps around at the ends. */
function stepFind(step: 1 | -1): void {
  markNow()
  if (places.length > 0) goTo((at + step + places.length) % places.length)
}

function goTo(next: number): void {
  at = next
  markCurrent()
  const place = places[at]
  if (!place) return
  const words = document.createRange()
  words.setStart(place.startContainer, place.startOffset)
  words.setEnd(place.endContainer, place.endOffset)
  const el = place.startContainer.parentElement!
  scrollIntoPane(el, words.getBoundingClientRect())
  scrollSideways(el.closest('.diff'), words.getBoundingClientRect())
}

/** Shows a place in a long line. */
function scrollSideways(diff: Element | null, { left, right }: DOMRect): void {
  const view = diff?.getBoundingClientRect()
  if (view && (left < view.left || right > view.right)) diff!.scrollLeft += left - view.left - view.width / 2
}

function markCurrent(): void {
  const place = places[at]
  const count = document.getElementById('findCount')
  if (count) count.textContent = findState.findText && (place ? `${at + 1}/${places.length}` : 'No matches')
  const current = new Highlight(...(place ? [place] : []))
  current.priority = 1
  CSS.highlights.set(CURRENT, current)
  line = place && lineOf(place)
}
