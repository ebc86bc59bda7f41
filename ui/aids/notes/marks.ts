import type { PageBox, PageInfo } from '../../../common/records/page-notes.ts'
import { redraw } from '../../core/state/redraw.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { onStage, screenEl, stageEl } from '../browser/stream/screen.ts'
import { browserShown } from '../browser/stream/tabs.ts'
import { boxHtml, type NoteEntry, notePinHtml } from './note-view.ts'
import { boxBetween } from './places/note-place.ts'
import { drawPopup } from './popup.ts'
import { isHere, isWriting, type NoteMode, noteEntries, notePlace, notesState } from './state.ts'

const MODES: Record<NoteMode, [label: string, hint: string]> = {
  element: ['Element', 'Point at what you mean'],
  text: ['Text', 'Drag across the text'],
  area: ['Area', 'Drag a box around it'],
}
/** In pixels. Pins that are closer than this would overlap. */
const SAME_CORNER = 8

/** Returns how many pins are already at the corner of a box, and counts a new one. */
type PinsAt = (page: PageInfo, box: PageBox) => number

/** Adds the elements for notes to the stage. */
export function addNoteLayers(): void {
  const add = (id: string, more: Partial<HTMLElement> = {}) =>
    stageEl().append(Object.assign(document.createElement('div'), { id, hidden: true, ...more }))
  add('bvMarks')
  add('bvBanner', { role: 'toolbar', ariaLabel: 'Annotate' })
  add('bvNote', { role: 'dialog' })
}

/** Redraws the notes on the page and in the tray. */
export function drawAllNotes(): void {
  // This also updates the number of drafts in the toolbar.
  if (browserShown()) redraw('browser')
  if (notesState.isOn) redraw('pane')
}

/** Draws the marks and pins on the watched page, the bar with the modes, and the open note. */
export function drawNotes(): void {
  const { isOn, mode } = notesState
  stageEl().classList.toggle('annotating', isOn)
  stageEl().dataset.mode = isOn ? mode : ''
  const all = noteEntries()
  const pinsAt = countPins()
  const shown = [
    ...all.filter(isHere).map((entry) => entryHtml(entry, pinsAt)),
    ...pendingHtml(all.length + 1, pinsAt),
    ...pointerHtml(),
  ].filter((mark) => mark !== undefined)
  const marks = byId('bvMarks')
  marks.hidden = shown.length === 0
  draw(marks, html`${shown}`)
  const banner = byId('bvBanner')
  banner.hidden = !isOn
  if (isOn) draw(banner, bannerHtml())
  drawPopup(all)
}

function countPins(): PinsAt {
  const corners = new Map<string, number>()
  return ({ kind }, { x, y, w }) => {
    const corner = [kind === 'text', Math.round((x + w) / SAME_CORNER), Math.round(y / SAME_CORNER)].join()
    const before = corners.get(corner) ?? 0
    corners.set(corner, before + 1)
    return before
  }
}

function entryHtml(entry: NoteEntry, pinsAt: PinsAt): Html | undefined {
  const { id, page, state } = entry
  const place = notePlace(entry)
  const box = place && onStage(place)
  if (!box || !isOnScreen(box)) return undefined
  const isOpen = id === notesState.editing || id === notesState.openResolved
  const look = `${page.kind === 'text' ? 'nlit' : `nmark ${page.kind}`}${state === 'sent' ? ' dim' : ''}`
  const mark = state !== 'resolved' && boxHtml(look, page.kind === 'text' ? box : grown(box))
  return html`${mark}${notePinHtml(entry, box, isOpen, pinsAt(page, box))}`
}

/** Renders the mark and the pin of a new note. */
function pendingHtml(n: number, pinsAt: PinsAt): Html[] {
  if (!notesState.pending || !isHere(notesState.pending)) return []
  const { page, rects } = notesState.pending
  const box = onStage(page.box)
  return [
    page.kind === 'text'
      ? html`${rects.map((rect) => boxHtml('nlit', onStage(rect)))}`
      : boxHtml(`nmark ${page.kind}`, grown(box)),
    notePinHtml({ n, page, state: 'draft', text: '' }, box, true, pinsAt(page, box)),
  ]
}

/** Renders the element under the pointer, or the selection during a drag. */
function pointerHtml(): Html[] {
  const { isOn, mode, hover, drag, dragged } = notesState
  const shown: Html[] = []
  if (isOn && hover && !isWriting()) {
    const box = onStage(hover.box)
    shown.push(
      boxHtml('nhover', box),
      html`<span class="nlabel" style="left: ${box.x}px; top: ${box.y < 26 ? box.y + 4 : box.y - 22}px">${hover.label}</span>`,
    )
  }
  if (drag && mode === 'area') shown.push(boxHtml('nmark area', onStage(boxBetween(drag.from, drag.to))))
  for (const rect of dragged?.rects ?? []) shown.push(boxHtml('nlit', onStage(rect)))
  return shown
}

/** Marks outside of the visible part of the page would appear next to a device's screen. */
function isOnScreen({ y, h }: PageBox): boolean {
  const { offsetTop, offsetHeight } = screenEl()
  return y + h > offsetTop && (y < offsetTop + offsetHeight || offsetHeight === 0)
}

const grown = ({ x, y, w, h }: PageBox, by = 3): PageBox => ({ x: x - by, y: y - by, w: w + 2 * by, h: h + 2 * by })

const bannerHtml = () =>
  html`<span>${MODES[notesState.mode][1]}</span>${Object.entries(MODES).map(([name, [label]]) => html`<button class="btn" data-note-mode="${name}" aria-pressed="${String(name === notesState.mode)}">${label}</button>`)}<button class="btn" data-note-mode="">Done${keysHtml('Esc')}</button>`
