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

/** Marks texts without changing the elements around them. The style sheet has a color for each name. */
const ALL = 'found'
const CURRENT = 'found-now'

export function startFind(): void {
  on('input', '#findInput', (field) => {
    findState.findText = (field as HTMLInputElement).value
    at = 0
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
  highlightFinds()
}

/** Moves the cursor to the current match, so that the user can continue there. */
export function closeFind(): void {
  const found = places[at]?.startContainer.parentElement?.closest<HTMLElement>('#pane .diff[data-diff] [data-ck]')
  findState.findText = ''
  byId('findbar').hidden = true
  highlightFinds()
  if (!found) return
  setDiffCursor(found, false)
  currentDiff()?.focus({ preventScroll: true })
}

/** With more lines than this, marking takes longer than the next key press. It then waits until the user pauses. */
const LONG = 1000
const PAUSE_MS = 120
let marking: ReturnType<typeof setTimeout> | undefined

function markSoon(): void {
  clearTimeout(marking)
  const pane = byId('pane')
  const isLong = drawPiece(pane) || pane.getElementsByClassName('ln').length > LONG
  if (isLong) marking = setTimeout(markOnceDrawn, PAUSE_MS)
  else highlightFinds()
}

/** Draws the rest of the pane in several tasks, so that the page reacts in the meantime. */
function markOnceDrawn(): void {
  if (drawPiece(byId('pane'))) marking = setTimeout(markOnceDrawn)
  else highlightFinds()
}

/** Marks all matches in the pane, and scrolls to the current one. */
export function highlightFinds(): void {
  clearTimeout(marking)
  marking = undefined
  const pane = byId('pane')
  const { findText } = findState
  if (findText) drawNow(pane)
  places = findText && findOpen() ? findTexts(pane, findText) : []
  at = Math.max(0, Math.min(at, places.length - 1))
  CSS.highlights.set(ALL, new Highlight(...places))
  showPresent()
}

/** Goes to the next (1) or previous (-1) match, and wraps around at the ends. */
function stepFind(step: 1 | -1): void {
  if (marking) highlightFinds()
  if (places.length === 0) return
  at = (at + step + places.length) % places.length
  showPresent()
}

function showPresent(): void {
  const place = places[at]
  const count = document.getElementById('findCount')
  if (count) count.textContent = findState.findText && (place ? `${at + 1}/${places.length}` : 'No matches')
  const current = new Highlight(...(place ? [place] : []))
  current.priority = 1
  CSS.highlights.set(CURRENT, current)
  const words = document.createRange()
  if (!place?.startContainer.isConnected) return
  words.setStart(place.startContainer, place.startOffset)
  words.setEnd(place.endContainer, place.endOffset)
  scrollIntoPane(place.startContainer.parentElement!, words.getBoundingClientRect())
}
