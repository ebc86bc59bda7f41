import { boxAround } from '../../../common/page-info.ts'
import type { CaptureResult } from '../../../common/records/browser.ts'
import type { PageBox, PageInfo } from '../../../common/records/page-notes.ts'
import { pageState } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'
import type { Point } from '../browser/stream/overlay.ts'
import { shownUrl } from '../browser/stream/tabs.ts'
import { saveOrDrop } from './keeping.ts'
import { drawAllNotes, drawNotes } from './marks.ts'
import { askPage, NOT_READ, type PageQuestion } from './places/ask-page.ts'
import { outlineCrop } from './places/note-crop.ts'
import { boxBetween, holds } from './places/note-place.ts'
import { refinePopup, writtenText } from './popup.ts'
import { type Begun, dropWriting, isChanged, isWriting, notesState } from './state.ts'

const SMALLEST_AREA = 8

/** A request that can start a note. */
type Capture = PageQuestion & { op: 'element' | 'area' | 'quote' }

/** Only one request of each kind runs at a time. */
const asking = { hover: false, text: false, capture: false }
let nextHover: Point | undefined

export function forgetPointer(): void {
  nextHover = undefined
  notesState.hover = undefined
  notesState.drag = undefined
  notesState.dragged = undefined
}

/** Starts a note about an element, or a drag. */
export function pressPointer(at: Point): void {
  const { mode, hover } = notesState
  if (isWriting()) saveOrDrop()
  else if (mode === 'element') {
    const { box, tag, component, file } = hover && holds(hover.box, at) ? hover : { box: { ...at, w: 0, h: 0 } }
    capture({ op: 'element', ...at }, { page: placeAt('element', box, { tag, component, file }), rects: [] })
  } else {
    notesState.drag = { from: at, to: at }
    notesState.dragged = undefined
  }
}

export function movePointer(at: Point): void {
  const { mode, drag } = notesState
  if (drag?.isOver) return
  if (drag) {
    notesState.drag = { ...drag, to: at }
    if (mode === 'text') void previewText()
    else drawNotes()
  } else if (mode === 'element' && !isWriting()) void pointAt(at)
}

/** Ends a drag, and starts a note about the selected text or area. */
export function releasePointer(at: Point): void {
  const { mode, drag, dragged } = notesState
  if (!drag || drag.isOver) return
  const { from } = drag
  notesState.drag = { from, to: at, isOver: true }
  if (mode === 'text') {
    const { quote, rects = [] } = dragged ?? {}
    const box = boxAround(rects)
    const page = box && placeAt('text', box, { quote })
    capture({ op: 'quote', x0: from.x, y0: from.y, x1: at.x, y1: at.y }, page && { page, rects })
    return
  }
  const box = boxBetween(from, at)
  if (box.w >= SMALLEST_AREA && box.h >= SMALLEST_AREA) {
    capture({ op: 'area', ...box }, { page: placeAt('area', box), rects: [] })
    return
  }
  notesState.drag = undefined
  drawNotes()
  toast('Drag a box around it')
}

export function leavePage(): void {
  notesState.hover = undefined
  nextHover = undefined
  drawNotes()
}

async function pointAt(at: Point): Promise<void> {
  if (asking.hover) {
    nextHover = at
    return
  }
  asking.hover = true
  const { hit } = (await askPage<'hover'>({ op: 'hover', ...at })) ?? {}
  asking.hover = false
  if (!notesState.isOn || notesState.mode !== 'element') return
  notesState.hover = hit
    ? { ...hit, label: `<${hit.component || hit.tag}>${isChanged(hit.file) ? ' ◆' : ''}` }
    : undefined
  drawNotes()
  const next = nextHover
  nextHover = undefined
  if (next) void pointAt(next)
}

async function previewText(): Promise<void> {
  const { drag } = notesState
  if (asking.text || !drag) return
  asking.text = true
  const { from, to } = drag
  const { hit } = (await askPage<'text'>({ op: 'text', x0: from.x, y0: from.y, x1: to.x, y1: to.y })) ?? {}
  asking.text = false
  if (!notesState.drag) return
  notesState.dragged = hit ?? undefined
  drawNotes()
  if (notesState.drag.to !== to) void previewText()
}

/**
 * Starts a note. If `known` describes the place, the popup opens at once, so that the user can write while the engine
 * reads the page. Otherwise, it opens afterwards.
 */
function capture(question: Capture, known?: Begun): void {
  if (asking.capture) return
  asking.capture = true
  if (known) {
    forgetPointer()
    begin(known)
  }
  notesState.reading = read(question, known)
}

async function read(question: Capture, known?: Begun): Promise<Begun | undefined> {
  const answer = await askPage(question)
  asking.capture = false
  if (!known) forgetPointer()
  if (!answer?.page) {
    toast(answer?.error ?? NOT_READ)
    // If the user has already written something, keep it without a screenshot.
    if (known && notesState.pending === known && !writtenText()) dropWriting()
    drawAllNotes()
    return undefined
  }
  const { page, rects } = answer as CaptureResult
  const note = { page, rects, crop: await outlineCrop(answer as CaptureResult) }
  // The user may have closed the popup.
  if (notesState.isOn && notesState.pending === known) begin(note)
  return note
}

function begin(note: Begun): void {
  Object.assign(notesState, { editing: undefined, pending: note, change: pageState.openId })
  drawAllNotes()
  refinePopup(note)
}

/** Describes a place before the engine has read it. */
function placeAt(kind: PageInfo['kind'], box: PageBox, more: Partial<PageInfo> = {}): PageInfo {
  const { w, h } = box
  return { ...more, kind, url: shownUrl(), viewport: { w: 0, h: 0 }, anchor: { node: 0, dx: 0, dy: 0, w, h }, box }
}
