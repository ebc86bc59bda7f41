import { filesByPath } from '../../core/change/change-index.ts'
import { changeOpen, currentChange } from '../../core/change/changes.ts'
import { openStory } from '../../core/change/open-story.ts'
import { closeLayer, isOpen, type Layer, openLayer } from '../../core/layers/layers.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { onReplaced } from '../../core/state/per-change.ts'
import { redraw, renderAll, setView } from '../../core/state/redraw.ts'
import { mapLayout, reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { readText, writeText } from '../../core/state/storage.ts'
import { tourState } from '../../core/walk-model.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { copyText } from '../../kit/toast.ts'
import { reviewFileOrder } from '../../review/attention/attention.ts'
import { issueByKey, issueCounts } from '../../review/issues/collect.ts'
import { nodeById, selectedNode, selectNode, setSelectionPath } from '../../review/model/selection.ts'
import { aiNudge, startAiNudge } from '../ai-source/ai-nudge.ts'
import { askFileWhy, fileWhy, forgetFileWhys, lookUpFileWhy } from './file-why.ts'
import { pendingEditsStatus } from './status.ts'
import { landedNote, loadStory, renewedAt } from './store.ts'
import { stripModel } from './strip-model.ts'
import type { StripFacts, StripModel } from './strip-record.ts'
import { stripHtml } from './strip-view.ts'

const FOLDED = 'quillmap-strip-collapsed'

/** The current content of the strip. */
let shown: StripModel | undefined

/** Whether there is more to show in the popover. */
export const hasMore = () => shown?.more !== undefined

/** `drawn` is called after each drawing of the strip. */
export function startStrip(drawn: () => void): void {
  aidsState.stripCollapsed = readText(FOLDED) === '1'
  setView('strip', () => {
    drawStrip()
    drawn()
  })

  onReplaced(forgetFileWhys)
  startAiNudge()
  on('click', '#stripWhat', (_, { target }) => {
    // Links in the line must still work.
    if (!(target as Element).closest('a')) toggleMore()
  })
  on('click', '#stripMoreLink', toggleMore)
  on('keydown', '#stripWhat', (el, event) => {
    const { key } = event as KeyboardEvent
    if (event.target !== el || (key !== 'Enter' && key !== ' ')) return
    event.preventDefault()
    toggleMore()
  })
  for (const id of ['storyRetry', 'stripOutdated']) on('click', `#${id}`, () => void loadStory(pageState.openId!, true))
  on('click', '#stripFold', toggleStripFold)
  on('click', '#stripAsk', () => void askFileWhy(shown!.ask!, true))
  on('click', '#story [data-sel]', ({ dataset }) => selectNode(dataset.sel!))
  on('click', '#stripCopy', copyMore)
  on('click', '#story [data-bullet]', ({ dataset }) => openBullet(Number(dataset.bullet)))
}

function drawStrip(): void {
  const el = byId('story')
  const facts = gatherFacts()
  const { issueSel, fileGroup } = reviewState
  const issue = issueSel === null ? undefined : issueByKey(issueSel)
  const group = pageState.selectedId ? null : fileGroup
  const model = facts && stripModel(facts, { issue, group, node: selectedNode() })
  if (!model?.more || model.key !== shown?.key) aidsState.stripMore = false
  const status = facts && pendingEditsStatus(facts, landedNote())
  shown = model && status ? { ...model, status } : model
  el.hidden = !shown
  draw(el, shown ? stripHtml(shown, lookOf()) : html``)
  if (!aidsState.stripMore) closeLayer(moreLayer)
  else if (!isOpen(moreLayer)) openLayer(moreLayer)
  if (shown?.ask !== undefined && !exportedPage) lookUpFileWhy(shown.ask)
}

function lookOf() {
  const target = explainTarget()
  return {
    folded: aidsState.stripCollapsed,
    moreOpen: aidsState.stripMore,
    explains: target === undefined ? undefined : target === null ? ('change' as const) : ('file' as const),
    working: openStory()?.state === 'working',
    saved: exportedPage,
  }
}

/** Returns undefined without an analyzed change that has files. */
function gatherFacts(): StripFacts | undefined {
  const { analysis, comments } = pageState
  const change = currentChange()
  if (!analysis || !change || !changeOpen() || analysis.files.length === 0) return undefined
  return {
    analysis,
    change,
    story: openStory(),
    now: Date.now(),
    order: reviewFileOrder(),
    walking: tourState.tour !== null,
    positions: mapLayout.layoutPositions,
    issues: issueCounts(change.id, change.summary),
    openComments: comments.filter(({ status }) => status === 'open').length,
    nudge: aiNudge(),
    renewedAt,
    fileWhy,
  }
}

/** Returns the path of the file that can be explained, null for the whole change, or undefined if there is neither. */
export function explainTarget(): string | null | undefined {
  if (!shown || exportedPage || !changeOpen()) return undefined
  if (shown.key === 'pr') return null
  const path = shown.key.startsWith('file:') ? shown.key.slice('file:'.length) : undefined
  return path !== undefined && filesByPath(pageState.analysis!).has(path) ? path : undefined
}

export function toggleStripFold(): void {
  aidsState.stripCollapsed = !aidsState.stripCollapsed
  writeText(FOLDED, aidsState.stripCollapsed ? '1' : '0')
  redraw('strip')
}

const moreLayer: Layer = {
  el: () => document.getElementById('stripMore'),
  button: '#story',
  cascade: true,
  close: () => aidsState.stripMore && showMore(false),
}

export function showMore(on: boolean): void {
  aidsState.stripMore = on
  redraw('strip')
}

function toggleMore(): void {
  if (shown?.more) showMore(!aidsState.stripMore)
}

function copyMore(): void {
  const { subject = '', subjectTip = subject } = shown!
  const lines = [...document.querySelectorAll('#stripMore :is(dt, dd)')].map((el) => el.textContent)
  void copyText([subjectTip, ...lines].join('\n'), 'Copied')
}

/** Shows the files that a point of the summary is about. */
function openBullet(at: number): void {
  const { text, files } = openStory()!.bullets![at]!
  const known = files.filter((path) => nodeById(`file:${path}`))
  if (known.length === 1) {
    selectNode(`file:${known[0]}`)
    return
  }
  if (known.length === 0) return
  const order = reviewFileOrder()
  setSelectionPath([])
  aidsState.stripMore = false
  reviewState.fileGroup = {
    text,
    files: [...order.filter((path) => known.includes(path)), ...known.filter((path) => !order.includes(path))],
  }
  renderAll()
}
