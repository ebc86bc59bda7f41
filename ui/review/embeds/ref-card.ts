import { filesByPath } from '../../core/change/change-index.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { fileName, plural } from '../../kit/pieces/text.ts'
import { lineCount, lineStartStates, renderTokens, tokenizeLine } from '../../text/highlight.ts'
import { highlightLanguage } from '../../text/languages.ts'
import { type FileRef, linesOf } from '../../text/refs.ts'
import { loadFileLines, whileOpen } from '../model/worktree-files.ts'
import { CONTEXT_LINES, isInChange, openFileRef } from './ref-chips.ts'

const CHIP = '.fref[data-file]'

const HOVER_MS = 350
const FOCUS_MS = 150
/** Delay for another chip while the card is visible. */
const NEXT_MS = 60
const HIDE_MS = 180

const FIRST_LINES = 8
const MOST_ROWS = 16

const WIDTH = 560
const EDGE = 12
const GAP = 6

let refCard: HTMLElement | undefined
/** The chip that the card is about. */
let refFor: HTMLElement | undefined
let refShowTimer: ReturnType<typeof setTimeout> | undefined
let refHideTimer: ReturnType<typeof setTimeout> | undefined

const isShown = () => refCard?.classList.contains('on') === true

function refOfElement({ dataset }: HTMLElement): FileRef {
  const { file = '', line, end } = dataset
  return { path: file, line: Number(line) || undefined, end: Number(end) || undefined }
}

/** Renders the preview of a reference. Without lines, the file can't be read. */
export function refCardHtml(ref: FileRef, lines: readonly string[] | undefined): Html {
  const { path, line, end } = ref
  const name = fileName(path)
  const changed = isInChange(path)
  const head = html`<div class="rch"><span class="rcp"><span class="rcd"><bdi>${path.slice(0, -name.length)}</bdi></span><b>${name}</b></span>${line && html`<span class="rcl">${linesOf(ref)}</span>`}${changed && html`<span class="rct">in this change</span>`}<button type="button" class="btn" data-refopen data-file="${path}" data-line="${line ?? ''}" data-end="${end ?? ''}">${changed ? 'Open file' : 'Open in editor'}</button></div>`
  if (!lines) return html`${head}<p class="rce">Couldn’t read this file.</p>`
  const count = lineCount(lines)
  if (line && line > count) {
    return html`${head}<p class="rce">Line ${line} is past the end of this file (${plural(count, 'line')}).</p>`
  }
  return html`${head}${codeHtml(ref, lines, count)}`
}

function codeHtml({ path, line, end }: FileRef, lines: readonly string[], count: number): Html {
  const last = end ?? line ?? 0
  const from = line ? Math.max(1, line - CONTEXT_LINES) : 1
  const to = Math.min(count, line ? last + CONTEXT_LINES : FIRST_LINES)
  const shownTo = Math.min(to, from + MOST_ROWS - 1)
  const language = highlightLanguage(path)
  const states = lineStartStates(lines, language)
  const added = addedIn(path)
  const rows = lines.slice(from - 1, shownTo).map((text, at) => {
    const no = from + at
    const { toks } = tokenizeLine(text, language, states[no - 1]!)
    const isMeant = line !== undefined && no >= line && no <= last
    return html`<div class="rcr${isMeant && ' on'}${added.has(no) && ' a'}"><span class="no">${no}</span><span class="c">${text ? renderTokens(toks) : ' '}</span></div>`
  })
  const more = to - shownTo
  return html`<div class="rcb lang-${language}">${rows}</div>${more > 0 && html`<p class="rcmore">${plural(more, 'more line')}</p>`}`
}

function addedIn(path: string): ReadonlySet<number | undefined> {
  const hunks = (pageState.analysis && filesByPath(pageState.analysis).get(path)?.hunks) ?? []
  return new Set(hunks.flatMap(({ lines }) => lines.flatMap(({ t, newNo }) => (t === '+' ? newNo : []))))
}

async function showRefCard(chip: HTMLElement): Promise<void> {
  if (exportedPage || !chip.isConnected) return
  const ref = refOfElement(chip)
  const { openId } = pageState
  const lines = await whileOpen(openId, loadFileLines(ref.path, 'source')).catch(() => undefined)
  if (pageState.openId !== openId || !chip.isConnected || refFor !== chip) return
  refCard ??= makeCard()
  draw(refCard, refCardHtml(ref, lines))
  place(refCard, chip)
  refCard.classList.add('on')
}

function makeCard(): HTMLElement {
  const card = document.createElement('div')
  card.id = 'refcard'
  card.className = 'pop'
  card.role = 'dialog'
  card.ariaLabel = 'Code'
  document.body.append(card)
  return card
}

function place(card: HTMLElement, chip: HTMLElement): void {
  const { left, top, bottom } = chip.getBoundingClientRect()
  const width = Math.min(WIDTH, innerWidth - 2 * EDGE)
  card.style.width = `${width}px`
  card.style.left = `${Math.max(EDGE, Math.min(left - EDGE, innerWidth - width - EDGE))}px`
  const height = card.offsetHeight
  const hasRoom = innerHeight - bottom - EDGE >= height
  card.style.top = `${hasRoom ? bottom + GAP : Math.max(EDGE, top - GAP - height)}px`
}

function showRefCardSoon(chip: HTMLElement, delay: number): void {
  clearTimeout(refHideTimer)
  refHideTimer = undefined
  if (chip === refFor) return
  clearTimeout(refShowTimer)
  refFor = chip
  refShowTimer = setTimeout(() => void showRefCard(chip), isShown() ? NEXT_MS : delay)
}

function hideRefCard(atOnce: boolean): void {
  clearTimeout(refShowTimer)
  clearTimeout(refHideTimer)
  const hide = () => {
    refHideTimer = undefined
    refFor = undefined
    refCard?.classList.remove('on')
  }
  if (atOnce || !isShown()) hide()
  else refHideTimer = setTimeout(hide, HIDE_MS)
}

function open(el: HTMLElement, event: Event): void {
  event.preventDefault()
  hideRefCard(true)
  void openFileRef(refOfElement(el))
}

/** Handles keys for chips and their card. Runs before all shortcuts. */
export function refKeys(event: KeyboardEvent): void {
  const { key, target, altKey, ctrlKey, metaKey } = event
  const chip = target instanceof HTMLElement && target.matches(CHIP) ? target : undefined
  const isOpening = chip && (key === 'Enter' || key === ' ') && !(altKey || ctrlKey || metaKey)
  if (isOpening) open(chip, event)
  else if (key === 'Escape' && isShown()) hideRefCard(true)
  else return
  event.stopImmediatePropagation()
}

export function startRefCard(): void {
  on('click', `${CHIP}, [data-refopen]`, open)
  document.addEventListener('pointerover', ({ target }) => {
    const el = target as Element
    const chip = el.closest<HTMLElement>(CHIP)
    if (chip) showRefCardSoon(chip, HOVER_MS)
    else if (refCard?.contains(el)) {
      clearTimeout(refHideTimer)
      refHideTimer = undefined
    } else if (refFor && !refHideTimer && refFor !== document.activeElement) hideRefCard(false)
  })
  document.documentElement.addEventListener('pointerleave', () => refFor && hideRefCard(false))
  on('focusin', CHIP, (chip) => {
    if (chip.matches(':focus-visible')) showRefCardSoon(chip, FOCUS_MS)
  })
  on('focusout', CHIP, (_, event) => {
    if (!refCard?.contains((event as FocusEvent).relatedTarget as Node | null)) hideRefCard(false)
  })
  document.addEventListener('scroll', () => isShown() && hideRefCard(true), true)
}
