import type { ChangeKind } from '../../../common/file-statuses.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { changedOnly } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { plural } from '../../kit/pieces/text.ts'
import { sinkLabels } from '../../kit/pieces/vocabulary.ts'
import { higherLayers } from '../higher-layers.ts'
import { fileKindWord } from '../model/file-kind.ts'
import { nodeById, setSelectionPath } from '../model/selection.ts'
import { mapFilters, showWiring } from '../model/state.ts'
import { mapControls } from './drawing/view.tsx'
import { CHANGE_KINDS, chapterFiles, chapterKey, openChapter, setChangedOnly, toggleKind } from './filters.ts'
import { changeKind, isContextFile, wiringFiles } from './layout/graph.ts'
import { hiddenNodes } from './render.ts'
import { placeTools, startTools, toolsHtml } from './tools.ts'

const KIND_LABELS: Record<ChangeKind, string> = { added: 'Added', modified: 'Modified', deleted: 'Deleted' }
const MOST_SHORT = 3

/** The full toolbar as it was last rendered. Empty after its width has changed. */
let shown = ''
/** The change for which the browser's state was last requested. */
let browsed: string | null = null

export function renderMapToolbar(): void {
  const { mainView } = aidsState
  if (mainView === 'browser' && browsed !== pageState.openId) {
    browsed = pageState.openId
    higherLayers.refreshBrowser()
  }
  const whole = toolbarHtml(0)
  if (whole.text === shown) return
  shown = whole.text
  const bar = byId('crumbs')
  draw(bar, whole)
  for (let level = 1; level <= MOST_SHORT && bar.scrollWidth > bar.clientWidth + 1; level++)
    draw(bar, toolbarHtml(level))
  placeTools()
}

/** The higher the level, the shorter the toolbar. The last one has only the views and the menu. */
function toolbarHtml(level: number): Html {
  const { analysis } = pageState
  if (!analysis) return html``
  const views = !exportedPage && viewsHtml()
  if (aidsState.mainView === 'browser') return html`${views}`
  return html`${views}${level < MOST_SHORT && html`${chapterHtml(level)}${trailHtml(level)}${kindsHtml(analysis, level)}`}<span class="space"></span>${
    askingReset() &&
    html`<span>Reset layout? <button id="resetYes" class="link">Yes</button> · <button id="resetNo" class="link">No</button></span>`
  }${level < MOST_SHORT && html`${changedOnlyHtml(analysis, level)}${wiringHtml(analysis)}`}${toolsHtml()}`
}

function viewsHtml(): Html {
  const { mainView } = aidsState
  const active = mainView === 'map' && higherLayers.agentBrowsing()
  const tip = 'Watch the agent test in Quillo’s browser'
  const view = (id: string, name: 'map' | 'browser', label: Html) =>
    html`<button id="${id}" role="tab" class="${mainView === name && 'on'}" aria-selected="${String(mainView === name)}" data-tip="${name === 'browser' && tip}">${label}</button>`
  const browser = html`Browser${active && html`<i class="dot work" role="img" aria-label="active"></i>`}`
  return html`<span class="seg" role="tablist">${view('segMap', 'map', html`Map`)}${view('segBrowser', 'browser', browser)}</span>`
}

function chapterHtml(level: number): Html | null {
  const chapter = openChapter()
  if (!chapter) return null
  const no = chapter.part + 1
  const files = chapterFiles()
  if (!files) return html`<button id="chapOnly" class="link">Only walkthrough ${no}</button>`
  const place = level < 2 ? `${no} of ${chapter.parts.length}` : `${no}/${chapter.parts.length}`
  return html`<span class="chap">${level === 0 && 'Walkthrough '}${place}${level < 2 && ` · ${plural(files.size, 'file')}`} <button id="chapAll" class="link" data-tip="The map shows only this walkthrough’s files, the routes into them and what they write">Show all</button></span>`
}

/** The path of selected nodes, if there are several. Their names are shortened only at the higher levels. */
function trailHtml(level: number): Html | null {
  const { selectedPath } = pageState
  if (selectedPath.length < 2) return null
  const crumbs = selectedPath.flatMap((id, at) => {
    const node = nodeById(id)
    if (!node) return []
    const isLast = at === selectedPath.length - 1
    const title = node.type === 'sink' ? node.label : node.file || node.label
    return html`${at > 0 && html`<span class="sep">›</span>`}<button class="crumb${isLast && ' cur'}" data-crumb="${at}" title="${title}"><small>${crumbKind(node)}</small> ${node.label}</button>`
  })
  return html`<span class="trail${level >= 2 && ' tight'}">${crumbs}</span>`
}

function crumbKind(node: MapNode): string {
  if (node.type === 'entry') return node.root
  if (node.type === 'sink') return sinkLabels[node.sinkKind] ?? 'SINK'
  return fileKindWord(node)
}

function kindsHtml(analysis: Analysis, level: number): Html | null {
  const { hiddenKinds } = mapFilters
  const chapter = chapterFiles()
  const kinds = analysis.nodes.filter((node) => !chapter || chapter.has(node.id)).map(changeKind)
  const chips = CHANGE_KINDS.map((kind) => ({ kind, count: kinds.filter((other) => other === kind).length })).filter(
    ({ kind, count }) => count > 0 || hiddenKinds.has(kind),
  )
  if (chips.length < 2) return null
  return html`<span class="kinds">${chips.map(({ kind, count }) => {
    const isShown = !hiddenKinds.has(kind)
    const label = KIND_LABELS[kind]
    return html`<button class="${isShown && 'on'}" data-kind="${kind}" aria-pressed="${String(isShown)}" aria-label="${label} ${count}" data-tip="${isShown ? 'Hide' : 'Show'} ${label.toLowerCase()} files">${level === 0 && html`<b>${label}</b> `}<span>${count}</span></button>`
  })}</span>`
}

function changedOnlyHtml(analysis: Analysis, level: number): Html {
  const { on } = changedOnly
  const useless = !on && !analysis.nodes.some(isContextFile)
  const tip = useless ? 'Every file on the map is changed' : 'Hide the unchanged files the flow passes through'
  const hidden = on && !chapterFiles() && mapFilters.hiddenKinds.size === 0 ? hiddenNodes(analysis) : 0
  return html`<label class="only" data-tip="${tip}" data-key="u"><input type="checkbox" id="changedOnly" checked="${on && ''}" disabled="${useless && ''}">${level === 0 ? 'Changed files only' : 'Changed only'}</label>${
    hidden > 0 && html`<span class="hid">${hidden} hidden</span>`
  }`
}

function wiringHtml(analysis: Analysis): Html | null {
  const { size } = wiringFiles(analysis)
  if (size === 0) return null
  const [label, tip] = showWiring.on
    ? ['Fold wiring', 'Fold the files that only wire things together']
    : [`+${plural(size, 'wiring file')}`, 'Files whose change only wires things together: imports, mounting a router']
  return html`<button id="showWiring" data-tip="${tip}">${label}</button>`
}

const ASK_MS = 4000
let askUntil = 0

const askingReset = () => askUntil > Date.now()

function askReset(): void {
  askUntil = Date.now() + ASK_MS
  renderMapToolbar()
  setTimeout(renderMapToolbar, ASK_MS + 50)
}

function answerReset(reset: boolean): void {
  askUntil = 0
  renderMapToolbar()
  if (reset) mapControls.resetLayout()
}

function showChapter(whole: boolean): void {
  const chapter = openChapter()
  mapFilters.chapterShownAll = whole && chapter ? chapterKey(chapter) : ''
}

/** Handlers of the toolbar's filters, by selector. */
const FILTERS: Record<string, (el: HTMLElement) => void> = {
  '#chapAll': () => showChapter(true),
  '#chapOnly': () => showChapter(false),
  '#crumbs [data-kind]': ({ dataset }) => toggleKind(dataset.kind as ChangeKind),
  '#showWiring': () => {
    showWiring.on = !showWiring.on
  },
}

export function startToolbar(): void {
  for (const [match, run] of Object.entries(FILTERS)) {
    on('click', match, (el) => {
      run(el)
      redraw('map')
      renderMapToolbar()
    })
  }
  on('change', '#changedOnly', () => {
    setChangedOnly(!changedOnly.on)
    renderMapToolbar()
  })
  on('click', '[data-crumb]', ({ dataset }) => {
    setSelectionPath(pageState.selectedPath.slice(0, Number(dataset.crumb) + 1))
    renderAll()
  })
  on('click', '#resetYes', () => answerReset(true))
  on('click', '#resetNo', () => answerReset(false))
  startTools(askReset)
  new ResizeObserver(() => {
    shown = ''
    renderMapToolbar()
  }).observe(byId('crumbs'))
}
