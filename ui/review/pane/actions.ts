import { toggleLayer } from '../../core/layers/layers.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { toggleViewed } from '../../core/viewed.ts'
import { on } from '../../kit/events.ts'
import { toggle } from '../../kit/toggle.ts'
import { gotoAttention } from '../attention/attention.ts'
import { toggleWide } from '../map/wide.ts'
import { changedFileOf, openFileAt, selectedNode, selectNode, setSelectionPath } from '../model/selection.ts'
import { flowTree, issuesState, paneState } from '../model/state.ts'
import { rememberFold } from '../parts/folds.ts'
import { splitIds, splitPlace } from '../parts/values.ts'
import { lightMap } from './light-map.ts'
import { closePopovers, nodeMenu, reachItems, toggleReach } from './popovers.ts'
import { chooseTab, type RowTab } from './tab-row.ts'

/** With `attribute`, `run` gets the value of this data attribute. */
type Action = [type: string, match: string, run: (value: string, el: HTMLElement) => void, attribute?: string]

const drawPane = () => redraw('pane')
const IN_PANE = ':is(#pane, #phead)'

const ACTIONS: Action[] = [
  ['click', '#tabs [data-t]', (tab) => chooseTab(tab as RowTab), 't'],

  // Navigation
  ['click', '#pane [data-sel]', (id) => selectNode(id, 'code'), 'sel'],
  [
    'click',
    `${IN_PANE} .loc[data-file]`,
    (file, { dataset }) =>
      openFileAt(file, Number(dataset.line) || undefined, { isRemoved: dataset.removed !== undefined }),
    'file',
  ],
  ['click', `${IN_PANE} [data-impact-open]`, (file) => openFileAt(file), 'impactOpen'],
  ['click', '#pane [data-cfile]', (file) => openFileAt(file, undefined, { compose: false }), 'cfile'],
  ['click', `${IN_PANE} [data-file-line]`, openPlace, 'fileLine'],
  ['click', '#pane [data-attn]', (kind) => gotoAttention(1, kind as 'issue' | 'answer' | 'comment'), 'attn'],
  ['click', '#pane [data-step]', (step) => gotoAttention(step === '1' ? 1 : -1), 'step'],

  // Highlighting on the map
  ['enter', '#pane [data-hover]', (ids) => lightMap({ chain: [...pageState.selectedPath, ...splitIds(ids)] }), 'hover'],
  ['enter', '#pane [data-hover-ids]', (id) => lightMap({ chain: [id] }), 'hoverIds'],
  ['enter', '#pane [data-reach]', (key) => lightMap({ ids: reachItems(key) }), 'reach'],
  ['leave', '#pane :is([data-hover], [data-hover-ids], [data-reach])', () => lightMap({})],

  // Overview
  ['toggle', '#pane [data-fold]', (key, el) => rememberFold(key, (el as HTMLDetailsElement).open), 'fold'],
  ['click', '#readAll', () => set(paneState, { readAll: true })],
  ['click', '#homeAllNew', () => set(paneState, { homeAllNew: true })],
  ['click', '#readsToggle', () => set(paneState, { readsOpen: !paneState.readsOpen })],
  ['click', '#issuesMore', () => set(issuesState, { issuesMore: true })],
  ['click', '#showDismissed', () => set(reviewState, { showDismissed: !reviewState.showDismissed })],
  ['click', '#showAll', () => set(reviewState, { homeFilter: null })],
  ['click', '#pane [data-wfiles]', toggleWrites, 'wfiles'],
  ['click', '#pane [data-unclamp]', unclamp, 'unclamp'],

  // Header
  ['click', '#closeIssue', closeIssue],
  ['click', '#closeGroup', closeGroup],
  ['click', '#closeSel', stepBack],
  ['click', '#viewedToggle', toggleSelectedViewed],
  ['click', '#fullToggle', toggleWide],
  ['click', '#nodeMenu', () => toggleLayer(nodeMenu)],
  ['click', '#nmWide', () => fromMenu(toggleWide)],
  ['click', '#nmTree', () => fromMenu(toggleFlowTree)],
  ['click', '#pane [data-reach]', toggleReach, 'reach'],
]

export function startActions(): void {
  for (const [type, match, run, attribute] of ACTIONS) {
    on(type, match, (el) => run((attribute && el.dataset[attribute]) ?? '', el))
  }
}

function set<T extends object>(state: T, values: Partial<T>): void {
  Object.assign(state, values)
  drawPane()
}

function openPlace(value: string): void {
  const { file, line } = splitPlace(value)
  reviewState.issueSel = null
  openFileAt(file, line, { compose: false })
}

function toggleWrites(table: string): void {
  const { expandedWrites } = paneState
  toggle(expandedWrites, table)
  drawPane()
}

function unclamp(id: string, button: HTMLElement): void {
  document.getElementById(id)?.classList.remove('clamp')
  button.remove()
}

export function closeIssue(): void {
  reviewState.issueSel = null
  renderAll()
}

export function closeGroup(): void {
  reviewState.fileGroup = null
  renderAll()
}

export function stepBack(): void {
  setSelectionPath(pageState.selectedPath.slice(0, -1))
  renderAll()
}

function toggleSelectedViewed(): void {
  const node = selectedNode()
  const path = node && changedFileOf(node)
  if (path) toggleViewed(path)
}

export function fromMenu(run: () => void): void {
  closePopovers()
  run()
  drawPane()
}

function toggleFlowTree(): void {
  flowTree.on = !flowTree.on
}
