import type { ListOption, PageQuestion } from '../../../common/records/browser.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { send } from './control.ts'
import { onStage, screenEl, stageEl } from './stream/screen.ts'
import { liveState, shownUrl } from './stream/tabs.ts'

type Dialog = Exclude<PageQuestion, { kind: 'list' }>

const MOST_ROWS = 12

let shown: PageQuestion | undefined

const boxEl = () => byId('bvAsk') as HTMLFormElement

const layer: Layer = {
  el: () => (shown ? boxEl() : null),
  close(why) {
    // A click elsewhere closes a list, but a dialog stays until it is answered.
    if (why === 'escape' || (why === 'outside' && shown?.kind === 'list')) answer(false)
  },
}

/** Handles the user's answers to the watched page. */
export function startQuestions(): void {
  on('submit', '#bvAsk', (_, event) => {
    event.preventDefault()
    answer(true)
  })
  on('click', '#bvAskNo', () => answer(false))
  on('click', '#bvList option', () => answer(true))
  on('keydown', '#bvList', (_, event) => {
    if ((event as KeyboardEvent).key !== 'Enter') return 'pass'
    event.preventDefault()
    answer(true)
  })
}

/** Shows what the page asks, or nothing. Takes the focus only if the user has control and isn't writing elsewhere. */
export function showQuestion(question: PageQuestion | undefined): void {
  if (JSON.stringify(question) === JSON.stringify(shown)) return
  const box = boxEl()
  const hadFocus = box.contains(document.activeElement)
  shown = question
  box.hidden = !question
  box.className = question?.kind === 'list' ? 'pop list' : 'pop'
  draw(box, question ? questionHtml(question) : html``)
  if (!question) {
    closeLayer(layer)
    if (hadFocus) screenEl().focus({ preventScroll: true })
    return
  }
  placeAt(box, question)
  if (!liveState.inControl || isWritingElsewhere()) return
  openLayer(layer)
  box.querySelector<HTMLElement>('select, input, .primary')?.focus({ preventScroll: true })
}

function isWritingElsewhere(): boolean {
  const { activeElement } = document
  return activeElement?.matches('input, textarea') === true && !byId('browserView').contains(activeElement)
}

function answer(accept: boolean): void {
  if (!shown) return
  if (shown.kind === 'list') send({ type: 'pick', at: accept ? byList().selectedIndex : -1 })
  else send({ type: 'answer', accept, text: boxEl().querySelector('input')?.value })
  showQuestion(undefined)
}

const byList = () => byId('bvList') as HTMLSelectElement

export function questionHtml(question: PageQuestion): Html {
  return question.kind === 'list' ? listHtml(question) : dialogHtml(question)
}

function dialogHtml({ kind, text, typed = '' }: Dialog): Html {
  const { host } = new URL(shownUrl() || location.href)
  const leaves = kind === 'beforeunload'
  return html`<b>${leaves ? 'Leave this page?' : `${host || 'This page'} says`}</b><p class="said">${
    leaves ? 'What you entered there may not be saved.' : text
  }</p>${kind === 'prompt' && html`<input class="field" aria-label="Your answer" value="${typed}">`}<div class="acts">${
    kind !== 'alert' && html`<button type="button" id="bvAskNo" class="btn">${leaves ? 'Stay' : 'Cancel'}</button>`
  }<button class="btn primary">${leaves ? 'Leave' : 'OK'}</button></div>`
}

function listHtml({ options, at }: Extract<PageQuestion, { kind: 'list' }>): Html {
  const groups = new Set(options.map(({ group }) => group)).size
  const size = Math.max(2, Math.min(MOST_ROWS, options.length + groups - 1))
  const rows = options.map(
    ({ label, disabled }, index) =>
      html`<option disabled="${disabled && ''}" selected="${index === at && ''}">${label || ' '}</option>`,
  )
  return html`<select id="bvList" size="${size}" aria-label="Options">${inGroups(options, rows)}</select>`
}

/** Wraps consecutive options of the same group in one. */
function inGroups(options: readonly ListOption[], rows: readonly Html[]): Html[] {
  const starts = options.flatMap(({ group }, at) => (at === 0 || group !== options[at - 1]!.group ? at : []))
  return starts.map((from, at) => {
    const own = rows.slice(from, starts[at + 1])
    const { group } = options[from]!
    return group ? html`<optgroup label="${group}">${own}</optgroup>` : html`${own}`
  })
}

/** Places a list below its field, or above it if there is more room. */
function placeAt(box: HTMLElement, question: PageQuestion): void {
  if (question.kind !== 'list') {
    box.removeAttribute('style')
    return
  }
  const { x, y, w, h } = onStage(question.box)
  const { clientWidth, clientHeight } = stageEl()
  const [below, above] = [clientHeight - y - h, y]
  const isBelow = below >= box.offsetHeight || below >= above
  box.style.minWidth = `${Math.round(w)}px`
  box.style.maxHeight = `${Math.round(isBelow ? below : above)}px`
  box.style.left = `${Math.max(0, Math.min(Math.round(x), clientWidth - box.offsetWidth))}px`
  box.style.top = `${Math.round(isBelow ? y + h : y - Math.min(box.offsetHeight, above))}px`
}
