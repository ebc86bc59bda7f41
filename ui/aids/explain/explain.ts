import { shortPath } from '../../core/change/change-words.ts'
import { fitChangeNames } from '../../core/change/fit-change-names.ts'
import { followLines } from '../../core/change/lines-now.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { nodeById, openFileAt, selectNode, setSelectionPath } from '../../review/model/selection.ts'
import { openThread } from '../../review/talk/card-controls.ts'
import { plainText } from '../../text/inline.ts'
import { openAiSheet } from '../ai-source/ai-sheet.ts'
import { turnAiOn } from '../ai-source/ai-source.ts'
import { explainTarget } from '../story/strip.ts'
import { askAboutChecks, expandAnswer } from './checks.ts'
import { explanationOf, followExplanations, isUnasked, loadExplanation } from './explanations.ts'
import { sheetHtml } from './sheet-view.ts'

export function startExplain(): void {
  followLines(followExplanations)
  const file = () => aidsState.explainOpen!.file
  on('click', ':is(#stripExplain, #stripDetail)', () => openExplain())
  on('click', '#explainClose', closeExplain)
  on('click', '#explainAi', () => (aidsState.aiDisabled ? void turnAiOn() : openAiSheet()))
  on('click', '#explainBelow', scrollOn)
  on('scroll', '#explainBody', showWhatIsBelow)
  /** Calls `run` with the value of the data attribute `name`. */
  const click = (name: string, run: (value: string, event: MouseEvent) => void) =>
    on('click', `#explainSheet [data-${name}]`, ({ dataset }, event) => run(dataset[name]!, event as MouseEvent))
  click('explain', (how) => loadExplanation(file(), { go: true, force: how === 'force' }))
  click('xline', (line) => openFileAt(file()!, Number(line), { compose: false }))
  click('xask', (at, { shiftKey }) => askAboutChecks(file(), [Number(at)], shiftKey))
  click('xaskall', (all, { shiftKey }) => askAboutChecks(file(), all.split(',').map(Number), shiftKey))
  click('xthread', openThread)
  click('cfile', (path) => openFileAt(path, undefined, { compose: false }))
  click('xfile', openConnected)
  click('xmore', (id) => {
    expandAnswer(id)
    drawSheet()
  })
}

/** Explains the subject of the strip. Without `ask`, only shows an existing text. */
export function openExplain(ask = true): void {
  const target = explainTarget()
  if (target === undefined) return
  aidsState.explainOpen = { file: target }
  aidsState.stripMore = false
  const { state, explanation } = explanationOf(target) ?? {}
  const isCurrent = state === 'ready' && !explanation?.stale && !isUnasked(target)
  if (ask ? !isCurrent && state !== 'loading' : isUnasked(target)) loadExplanation(target, { go: ask })
  redraw('strip')
  document.getElementById('explainSheet')?.focus({ preventScroll: true })
}

export function closeExplain(): void {
  const hadFocus = document.getElementById('explainSheet')?.contains(document.activeElement)
  aidsState.explainOpen = null
  redraw('strip')
  if (hadFocus) document.getElementById('stripExplain')?.focus({ preventScroll: true })
}

/** Switches the open sheet to the strip's new subject, or closes it. Call this after each drawing of the strip. */
export function followStripTarget(): void {
  if (aidsState.explainOpen) {
    const target = explainTarget()
    aidsState.explainOpen = target === undefined ? null : { file: target }
    if (target !== undefined && isUnasked(target)) loadExplanation(target)
  }
  drawSheet()
}

function drawSheet(): void {
  const { explainOpen } = aidsState
  const strip = byId('story')
  let el = document.getElementById('explainSheet')
  if (!explainOpen || !pageState.analysis) {
    el?.remove()
    return
  }
  if (!el) {
    el = document.createElement('section')
    el.id = 'explainSheet'
    el.tabIndex = -1
    el.setAttribute('role', 'dialog')
  }
  // In full screen, the strip moves into the pane, and the sheet has to follow.
  if (strip.nextElementSibling !== el) strip.after(el)
  const { file } = explainOpen
  el.setAttribute('aria-label', `Why · ${file === null ? 'this change' : shortPath(file)}`)
  el.style.setProperty('--top', `${strip.offsetTop + strip.offsetHeight}px`)
  if (draw(el, sheetHtml(file))) fitChangeNames(el)
  showWhatIsBelow()
}

/** Scroll distances up to this many pixels are ignored. */
const HARDLY = 2
const SHOWN_BY = 8
const FEW = 3

/** Updates the hints that there is more text above or below. */
function showWhatIsBelow(): void {
  const body = byId('explainBody')
  const { scrollTop, scrollHeight, clientHeight } = body
  body.classList.toggle('began', scrollTop > HARDLY)
  body.classList.toggle('goeson', scrollHeight - clientHeight - scrollTop > HARDLY)
  const bottom = body.getBoundingClientRect().bottom
  const items = [...body.querySelectorAll('li, .xcheck')]
  const hidden = items.filter((item) => item.getBoundingClientRect().top > bottom - SHOWN_BY).length
  const button = byId('explainBelow')
  button.hidden = hidden <= FEW
  button.textContent = `+${hidden} more ↓`
}

function scrollOn(): void {
  const body = byId('explainBody')
  const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth'
  body.scrollBy({ top: body.clientHeight * 0.8, behavior })
}

/**
 * Opens a file of a connection, or all of its files together from the explanation of the whole change. `place` is the
 * connection's index, "|" and the path.
 */
function openConnected(place: string): void {
  const [at, path] = [Number.parseInt(place, 10), place.slice(place.indexOf('|') + 1)]
  const { file } = aidsState.explainOpen!
  const { text, files } = explanationOf(file)!.explanation!.connects[at]!
  const known = files.filter((each) => nodeById(`file:${each}`))
  if (file !== null || known.length < 2) {
    selectNode(`file:${path}`)
    return
  }
  setSelectionPath([])
  reviewState.fileGroup = { text: `${plainText(text)} ${files.map(shortPath).join(' ')}`, files: known }
  renderAll()
}
