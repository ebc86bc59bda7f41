import { boxAround } from '../../../common/page-info.ts'
import type {
  AnnotateReplies,
  AnnotateRequest,
  CaptureResult,
  HoverHit,
  TextHit,
} from '../../../common/records/browser.ts'
import type { PageBox, PageInfo, PageNote } from '../../../common/records/page-notes.ts'
import { aidsState } from '../../core/aids-state.ts'
import { currentChange, latestAgent } from '../../core/changes.ts'
import { oneAtATime } from '../../core/one-at-a-time.ts'
import { sessionQuery } from '../../core/page-api.ts'
import { ports } from '../../core/ports.ts'
import { redraw } from '../../core/redraw.ts'
import { getJson, postJson, sendDelete } from '../../core/requests.ts'
import { exportedPage, pageState } from '../../core/state.ts'
import { draw as drawInto, fragment } from '../../kit/draw.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/html.ts'
import { keysHtml } from '../../kit/keys.ts'
import { plural } from '../../kit/text.ts'
import { toast } from '../../kit/toast.ts'
import { overlay, type Point } from '../browser/overlay.ts'
import { samePage } from '../browser/page-url.ts'
import { browserUrl } from '../browser/stream.ts'
import { liveState, shownUrl } from '../browser/tabs.ts'
import { outlineCrop } from './note-crop.ts'
import { boxBetween, holds, placeNote } from './note-place.ts'
import {
  boxHtml,
  type NoteEntry,
  noteChipHtml,
  notePinHtml,
  noteRowHtml,
  resolvedHtml,
  writingHtml,
} from './note-view.ts'
import { clearedNotes, clearNotes, isCleared } from './notes-cleared.ts'

const MODES = {
  element: ['Element', 'Point at what you mean'],
  text: ['Text', 'Drag across the text'],
  area: ['Area', 'Drag a box around it'],
} as const
const SMALLEST_AREA = 8
const LOCATE_MS = 120
/** Pins nearer than this would cover each other. */
const SAME_CORNER = 8
const NOT_READ = 'Couldn’t read the page there'
const NOT_KEPT = 'Couldn’t keep that note'

/** A question about the watched page, before it is said of which tab. */
type Asked = AnnotateRequest extends infer Each ? (Each extends unknown ? Omit<Each, 'tab'> : never) : never

/** A note that is being written. Its picture comes once the engine has read the place. */
type Begun = Pick<CaptureResult, 'page' | 'rects'> & { crop?: string }

/** Lets the reviewer point at things on the watched page and write what should change there. */
export function startNotes(): void {
  if (exportedPage) return
  let isOn = false
  let mode: keyof typeof MODES = 'element'
  let drafts: PageNote[] = []
  /** The note that is being written, and isn't kept yet; or the draft that is being changed. */
  let pending: Begun | undefined
  let editing: string | undefined
  /** The engine reads the place of a new note. */
  let reading = Promise.resolve()
  let openResolved: string | undefined
  let hover: (HoverHit & { label: string }) | undefined
  let located = new Map<string, PageBox | null>()
  /** It stays where it was let go until the engine has read what lies there. */
  let drag: { from: Point; to: Point; isOver?: true } | undefined
  let dragged: TextHit | undefined
  const busy = { hover: false, text: false, capture: false, locate: false }
  let nextHover: Point | undefined
  let locatedAt = 0

  const stage = document.getElementById('bvStage')!
  const add = (id: string, role?: string) =>
    stage.appendChild(Object.assign(document.createElement('div'), { id, hidden: true, ...(role && { role }) }))
  const [marks, banner, popup] = [add('bvMarks'), add('bvBanner', 'toolbar'), add('bvNote', 'dialog')]
  banner.ariaLabel = 'Annotate'

  const agent = () => {
    const change = currentChange()
    return change && latestAgent(change)
  }
  const isChanged = (file?: string) => !!file && pageState.A?.files.some(({ path }) => path === file) === true

  async function ask<Op extends keyof AnnotateReplies>(
    request: Asked & { op: Op },
  ): Promise<(Partial<AnnotateReplies[Op]> & { error?: string }) | undefined> {
    liveState.selfActionAt = Date.now()
    if (!liveState.activeTab) return undefined
    return postJson<AnnotateReplies[Op]>(browserUrl('/annotate'), { ...request, tab: liveState.activeTab }, NOT_READ)
  }

  // The notes of the change

  function entries(): NoteEntry[] {
    const cleared = clearedNotes(pageState.cur ?? '')
    const sent = pageState.comments.flatMap((comment): Omit<NoteEntry, 'n'>[] => {
      const { id, source, status, text, images } = comment
      if (source?.kind !== 'page' || isCleared(comment, cleared)) return []
      const state = status === 'resolved' ? 'resolved' : 'sent'
      return [{ id, page: source.page, state, text, ...(images?.[0] && { image: images[0] }), comment }]
    })
    const waiting = drafts.map(({ id, page, text, image }) => ({
      id,
      page,
      state: 'draft' as const,
      text,
      ...(image && { image }),
    }))
    return [...sent, ...waiting].map((entry, at) => ({ ...entry, n: at + 1 }))
  }

  const isHere = ({ page }: NoteEntry) => samePage(page.url, shownUrl())
  const placeOf = ({ id, page }: NoteEntry) => (id && located.has(id) ? located.get(id)! : page.box)

  const loadDrafts = oneAtATime(async (change) => {
    const notes = await getJson<PageNote[]>(`/api/notes${sessionQuery()}`).catch(() => [])
    if (change !== pageState.cur) return
    drafts = notes
    drawAll()
  })
  const load = () => (pageState.cur ? loadDrafts(pageState.cur) : Promise.resolve())

  // Drawing

  function drawAll(): void {
    // The toolbar counts the drafts, and draws this with the rest of the view.
    if (aidsState.mainView === 'browser') redraw('browser')
    if (isOn) redraw('pane')
  }

  const canvas = stage.querySelector('canvas')!

  function onStage({ x, y, w, h }: PageBox): PageBox {
    const scale = liveState.scale()
    return { x: canvas.offsetLeft + x * scale, y: canvas.offsetTop + y * scale, w: w * scale, h: h * scale }
  }

  /** What the page has scrolled away would lie beside the screen of a device. */
  const isOnScreen = ({ y, h }: PageBox) =>
    y + h > canvas.offsetTop && (y < canvas.offsetTop + canvas.offsetHeight || canvas.offsetHeight === 0)

  const grown = ({ x, y, w, h }: PageBox, by = 3): PageBox => ({ x: x - by, y: y - by, w: w + 2 * by, h: h + 2 * by })

  function draw(): void {
    stage.classList.toggle('annotating', isOn)
    stage.dataset.mode = isOn ? mode : ''
    const all = entries()
    const corners = new Map<string, number>()
    /** How many pins the corner has already where this one belongs. */
    const pinsAt = ({ kind }: PageInfo, { x, y, w }: PageBox) => {
      const corner = [kind === 'text', Math.round((x + w) / SAME_CORNER), Math.round(y / SAME_CORNER)].join()
      const before = corners.get(corner) ?? 0
      corners.set(corner, before + 1)
      return before
    }
    const shown: Html[] = all.filter(isHere).flatMap((entry) => {
      const place = placeOf(entry)
      if (!place) return []
      const box = onStage(place)
      if (!isOnScreen(box)) return []
      const isOpen = entry.id === editing || entry.id === openResolved
      const look = `${entry.page.kind === 'text' ? 'nlit' : `nmark ${entry.page.kind}`}${entry.state === 'sent' ? ' dim' : ''}`
      const mark = entry.state !== 'resolved' && boxHtml(look, entry.page.kind === 'text' ? box : grown(box))
      return [html`${mark}${notePinHtml(entry, box, isOpen, pinsAt(entry.page, box))}`]
    })
    if (pending) {
      const { page, rects } = pending
      const entry: NoteEntry = { n: all.length + 1, page, state: 'draft', text: '' }
      const box = onStage(page.box)
      shown.push(
        page.kind === 'text'
          ? html`${rects.map((rect) => boxHtml('nlit', onStage(rect)))}`
          : boxHtml(`nmark ${page.kind}`, grown(box)),
        notePinHtml(entry, box, true, pinsAt(page, box)),
      )
    }
    if (isOn && hover && !pending && !editing) {
      const box = onStage(hover.box)
      shown.push(
        boxHtml('nhover', box),
        html`<span class="nlabel" style="left: ${box.x}px; top: ${box.y < 26 ? box.y + 4 : box.y - 22}px">${hover.label}</span>`,
      )
    }
    if (drag && mode === 'area') shown.push(boxHtml('nmark area', onStage(boxBetween(drag.from, drag.to))))
    for (const rect of dragged?.rects ?? []) shown.push(boxHtml('nlit', onStage(rect)))
    marks.hidden = shown.length === 0
    drawInto(marks, html`${shown}`)
    banner.hidden = !isOn
    if (isOn) drawInto(banner, bannerHtml())
    drawPopup(all)
  }

  const bannerHtml = () =>
    html`<span>${MODES[mode][1]}</span>${Object.entries(MODES).map(([name, [label]]) => html`<button class="btn" data-note-mode="${name}" aria-pressed="${String(name === mode)}">${label}</button>`)}<button class="btn" data-note-mode="">Done${keysHtml('Esc')}</button>`

  /** Left alone while it is about the same note: it holds what is being typed. */
  function drawPopup(all: NoteEntry[]): void {
    const edited = all.find(({ id }) => id === editing)
    const done = all.find(({ id }) => id === openResolved)
    const key = pending ? 'new' : edited ? edited.id! : done ? `done:${done.id}` : ''
    if (popup.dataset.key === key) return
    popup.dataset.key = key
    popup.hidden = key === ''
    popup.ariaLabel = key.startsWith('done:') ? 'Resolved note' : 'Note'
    if (!key) return
    const page = pending?.page ?? (edited ?? done)!.page
    const view =
      pending || edited
        ? writingHtml(page, isChanged(page.file), edited?.text ?? '', !edited)
        : resolvedHtml(done!, all.filter(({ state }) => state === 'resolved').length)
    // Another note's popup begins anew.
    popup.replaceChildren()
    drawInto(popup, view)
    placePopup(edited || done ? (placeOf((edited ?? done)!) ?? page.box) : page.box)
    const field = popup.querySelector<HTMLElement>('#nText, #nClear')
    field?.focus({ preventScroll: true })
    if (field instanceof HTMLTextAreaElement) field.setSelectionRange(field.value.length, field.value.length)
  }

  function placePopup(beside: PageBox): void {
    const size = { w: popup.offsetWidth, h: popup.offsetHeight }
    const bottom = banner.hidden ? stage.clientHeight : banner.offsetTop
    const { left, top } = placeNote(onStage(beside), size, { w: stage.clientWidth, h: stage.clientHeight }, bottom)
    Object.assign(popup.style, { left: `${left}px`, top: `${top}px` })
  }

  const written = () => popup.querySelector<HTMLTextAreaElement>('#nText')?.value.trim() ?? ''

  // Writing

  function setOn(to: boolean): void {
    if (to === isOn) return
    isOn = to
    forgetPointer()
    openResolved = undefined
    if (!to) dropWriting()
    // The toolbar tells it, too.
    if (aidsState.mainView === 'browser') redraw('browser')
    else draw()
    redraw('pane')
  }

  function forgetPointer(): void {
    hover = undefined
    nextHover = undefined
    drag = undefined
    dragged = undefined
  }

  function dropWriting(): void {
    pending = undefined
    editing = undefined
  }

  let saving: Promise<boolean> | undefined

  /**
   * Keeps what stands in the popup. False when it could not be kept: then it stays open with its text. Whoever asks again
   * meanwhile, such as a press on the page, gets the same answer: the note would be there twice.
   */
  function save(): Promise<boolean> {
    saving ??= keep().finally(() => {
      saving = undefined
    })
    return saving
  }

  async function keep(): Promise<boolean> {
    const text = written()
    const path = `/api/notes${editing ? `/${editing}` : ''}${sessionQuery()}`
    let kept = true
    if (editing && !text) await sendDelete(path)
    else if (editing) kept = (await postJson(path, { text })).ok
    else if (pending && text) {
      await reading
      // Dropped, since nothing is there to note: that was said.
      if (!pending?.crop) return false
      const { page, crop } = pending
      kept = (await postJson(path, { text, page: isChanged(page.file) ? { ...page, changed: true } : page, crop })).ok
    }
    if (!kept) {
      toast(NOT_KEPT)
      return false
    }
    dropWriting()
    await load()
    return true
  }

  function saveOrDrop(): void {
    if (written()) void save()
    else {
      dropWriting()
      drawAll()
    }
  }

  async function send(): Promise<void> {
    if ((pending || editing) && written() && !(await save())) return
    if (drafts.length === 0) return
    const { ok } = await postJson(`/api/notes/send${sessionQuery()}`, { to: agent()?.key })
    if (!ok) {
      toast('Couldn’t send the notes')
      return
    }
    dropWriting()
    await load()
  }

  function clear(ids: readonly string[]): void {
    if (ids.length === 0) return
    if (!clearNotes(pageState.cur ?? '', ids)) {
      toast('Couldn’t clear that')
      return
    }
    if (openResolved && ids.includes(openResolved)) openResolved = undefined
    drawAll()
  }

  const resolvedIds = () => entries().flatMap(({ id, state }) => (state === 'resolved' && id ? id : []))

  function openEntry(id: string): void {
    const entry = entries().find((one) => one.id === id)
    openResolved = undefined
    if (entry?.state === 'draft') {
      pending = undefined
      editing = id
      drawAll()
    } else if (entry) {
      setOn(false)
      ports.review.openThread(id)
    }
  }

  // Pointing

  async function point(at: Point): Promise<void> {
    if (busy.hover) {
      nextHover = at
      return
    }
    busy.hover = true
    const { hit } = (await ask<'hover'>({ op: 'hover', ...at })) ?? {}
    busy.hover = false
    if (!isOn || mode !== 'element') return
    hover = hit ? { ...hit, label: `<${hit.component || hit.tag}>${isChanged(hit.file) ? ' ◆' : ''}` } : undefined
    draw()
    const next = nextHover
    nextHover = undefined
    if (next) void point(next)
  }

  async function previewText(): Promise<void> {
    if (busy.text || !drag) return
    busy.text = true
    const { from, to } = drag
    const { hit } = (await ask<'text'>({ op: 'text', x0: from.x, y0: from.y, x1: to.x, y1: to.y })) ?? {}
    busy.text = false
    if (!drag) return
    dragged = hit ?? undefined
    draw()
    if (drag.to !== to) void previewText()
  }

  /**
   * Begins a note. What is known of the place opens it at once, so that it can be written while the engine reads the page;
   * where nothing is known, it opens then.
   */
  function capture(request: Asked & { op: 'element' | 'area' | 'quote' }, known?: Begun): void {
    if (busy.capture) return
    busy.capture = true
    if (known) {
      forgetPointer()
      begin(known)
    }
    reading = read(request, known)
  }

  async function read(request: Asked & { op: 'element' | 'area' | 'quote' }, known?: Begun): Promise<void> {
    const answer = await ask(request)
    busy.capture = false
    if (!known) forgetPointer()
    if (!answer?.page) {
      toast(answer?.error ?? NOT_READ)
      if (known && pending === known) dropWriting()
      drawAll()
      return
    }
    const { page, rects } = answer as CaptureResult
    const crop = await outlineCrop(answer as CaptureResult)
    // The reviewer may have let go of it.
    if (isOn && pending === known) begin({ page, rects, crop })
  }

  function begin(note: Begun): void {
    editing = undefined
    pending = note
    drawAll()
    // What is written so far stays.
    const { page } = note
    popup.querySelector('.nchip')?.replaceWith(fragment(noteChipHtml(page, isChanged(page.file))))
    placePopup(page.box)
  }

  /** A place as far as the page knows it by itself. */
  const placeAt = (kind: PageInfo['kind'], box: PageBox, more: Partial<PageInfo> = {}): PageInfo => {
    const { w, h } = box
    return { ...more, kind, url: shownUrl(), viewport: { w: 0, h: 0 }, anchor: { node: 0, dx: 0, dy: 0, w, h }, box }
  }

  async function locatePins(): Promise<void> {
    const here = entries().filter(isHere)
    if (busy.locate || !liveState.activeTab || here.length === 0 || Date.now() - locatedAt < LOCATE_MS) return
    busy.locate = true
    locatedAt = Date.now()
    const own = liveState.selfActionAt
    const anchors = Object.fromEntries(here.map(({ id, page }) => [id!, page.anchor]))
    const { at } = (await ask<'locate'>({ op: 'locate', anchors })) ?? {}
    // Looking for pins is nothing that the reviewer does.
    liveState.selfActionAt = own
    busy.locate = false
    if (!at) return
    const before = JSON.stringify([...located])
    for (const [id, found] of Object.entries(at)) {
      const entry = here.find((one) => one.id === id)
      if (found && entry) entry.page.anchor.node = found.node
      located.set(id, found?.box ?? null)
    }
    if (JSON.stringify([...located]) === before) return
    draw()
    if (isOn) redraw('pane')
  }

  // The tray

  function trayHtml(): Html {
    const all = entries()
    const states = new Set(all.map(({ state }) => state))
    const rows = all.map((entry) =>
      noteRowHtml(entry, {
        isChanged: isChanged(entry.page.file),
        isEdited: entry.id === editing,
        tellsState: states.size > 1 || states.has('draft'),
        isElsewhere: !isHere(entry),
        isGone: isHere(entry) && located.get(entry.id!) === null,
      }),
    )
    if (pending) {
      const entry: NoteEntry = { n: all.length + 1, page: pending.page, state: 'draft', text: '' }
      const facts = { isEdited: true, tellsState: false, isElsewhere: false, isGone: false }
      rows.push(noteRowHtml(entry, { ...facts, isChanged: isChanged(pending.page.file) }))
    }
    return html`<div class="notes">${rows.length > 0 ? rows : html`<p class="hint">No notes yet. Click something on the page.</p>`}${footHtml(all)}</div>`
  }

  function footHtml(all: NoteEntry[]): Html {
    const to = agent()
    const who = to?.name ?? 'the agent'
    if (drafts.length > 0) {
      return html`<div class="nfoot"><button class="btn primary" data-notes="send">Send ${plural(drafts.length, 'note')}${to && ` to ${to.name}`}${keysHtml('⌘↵')}</button><small>Goes to ${who} as one message</small></div>`
    }
    if (all.length === 0) return html``
    const resolved = all.filter(({ state }) => state === 'resolved').length
    const isDone = resolved === all.length
    const title = !isDone ? `Sent to ${who}` : resolved === 1 ? 'All resolved' : `All ${resolved} resolved`
    const next = isDone
      ? 'Click a note to see what changed.'
      : !to
        ? 'Delivered when an agent starts here.'
        : to.state === 'idle' && to.kind !== 'cursor'
          ? `${who} gets them right away. Replies show in the Agent tab.`
          : 'It picks them up at its next step. Replies show in the Agent tab.'
    return html`<div class="nfoot"><b>${title}</b><small>${next}</small>${resolved > 0 && html`<button class="btn" data-notes="clear">${isDone ? 'Clear' : `Clear ${resolved} resolved`}</button>`}</div>`
  }

  Object.assign(overlay, {
    on: () => isOn,
    setOn,
    count: () => drafts.length,
    load: () => void load(),
    draw,
    send: () => void send(),
    locatePins: () => void locatePins(),
    trayTitle: () => (agent() ? `Notes for ${agent()!.name}` : 'Notes'),
    trayHtml,
    dismiss() {
      if (!openResolved) return false
      openResolved = undefined
      draw()
      return true
    },
    down(at: Point) {
      if (pending || editing) saveOrDrop()
      else if (mode === 'element') {
        const { box, tag, component, file } = hover && holds(hover.box, at) ? hover : { box: { ...at, w: 0, h: 0 } }
        capture({ op: 'element', ...at }, { page: placeAt('element', box, { tag, component, file }), rects: [] })
      } else {
        drag = { from: at, to: at }
        dragged = undefined
      }
    },
    move(at: Point) {
      if (drag?.isOver) return
      if (drag) {
        drag = { ...drag, to: at }
        if (mode === 'text') void previewText()
        else draw()
      } else if (mode === 'element' && !pending && !editing) void point(at)
    },
    up(at: Point) {
      if (!drag || drag.isOver) return
      const { from } = drag
      drag = { from, to: at, isOver: true }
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
      drag = undefined
      draw()
      toast('Drag a box around it')
    },
    leave() {
      hover = undefined
      nextHover = undefined
      draw()
    },
    navigated() {
      forgetPointer()
      openResolved = undefined
      located = new Map()
      locatedAt = 0
      if (pending || editing) saveOrDrop()
      drawAll()
      void locatePins()
    },
    reset() {
      isOn = false
      forgetPointer()
      dropWriting()
      openResolved = undefined
      located = new Map()
      drafts = []
      void load()
    },
  })

  on('click', '[data-note-mode]', ({ dataset }) => {
    if (!dataset.noteMode) {
      setOn(false)
      return
    }
    mode = dataset.noteMode as keyof typeof MODES
    hover = undefined
    draw()
  })
  on('click', '[data-pin]', ({ dataset }) => {
    const entry = entries().find(({ id }) => id === dataset.pin)
    if (entry?.state !== 'resolved') {
      if (entry) openEntry(entry.id!)
      return
    }
    dropWriting()
    openResolved = openResolved === entry.id ? undefined : entry.id
    draw()
  })
  on('click', '#nSave', () => void save())
  on('keydown', '#bvNote', (_, event) => {
    const { key, metaKey, ctrlKey } = event as KeyboardEvent
    if (key === 'Enter' && (metaKey || ctrlKey) && !openResolved) void save()
    else if (key === 'Escape') {
      dropWriting()
      openResolved = undefined
      drawAll()
    } else return
    event.preventDefault()
    event.stopPropagation()
  })
  on('click', '[data-note-done]', ({ dataset }) => {
    const id = openResolved!
    if (dataset.noteDone === 'open') openEntry(id)
    else clear(dataset.noteDone === 'all' ? resolvedIds() : [id])
  })
  on('click', '[data-note-delete]', ({ dataset }) => {
    if (editing === dataset.noteDelete) editing = undefined
    void sendDelete(`/api/notes/${dataset.noteDelete}${sessionQuery()}`).then(load)
  })
  on('click', '[data-note-clear]', ({ dataset }) => clear([dataset.noteClear!]))
  on('click', '[data-note-file]', ({ dataset }) => {
    setOn(false)
    ports.review.openFileAt(dataset.noteFile!, Number(dataset.line) || undefined, { compose: false })
  })
  on('click', '[data-note]', ({ dataset }) => {
    if (dataset.note) openEntry(dataset.note)
  })
  on('keydown', '[data-note]', (row, event) => {
    if (event.target === row && (event as KeyboardEvent).key === 'Enter') openEntry(row.dataset.note!)
  })
  on('click', '[data-notes]', ({ dataset }) => (dataset.notes === 'send' ? void send() : clear(resolvedIds())))
}
