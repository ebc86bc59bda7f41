import { fill } from '../../core/ports.ts'
import type { ReviewChoices, ReviewState } from '../../core/review-port.ts'
import { pageState } from '../../core/state.ts'
import { effectPhrases, tableShapeLine } from '../flow/data-effects.ts'
import { gotoAttention, reviewFileOrder } from './attention.ts'
import { codeFileOf, nodeById, openFileAt, selectNode, setSelectionPath } from './selection.ts'
import {
  changedOnly,
  diffState,
  flowTree,
  hoverState,
  issuesState,
  mapFilters,
  mapLayout,
  mapToolbarState,
  minimapOn,
  nodeDetailState,
  panelFlags,
  paneState,
  shotsState,
  threadsState,
  whyState,
  wideMode,
} from './state.ts'
import { fileLines, forgetFileLines, loadFileLines } from './worktree-files.ts'

const switches = {
  get changedOnly() {
    return changedOnly.on
  },
  get minimap() {
    return minimapOn.on
  },
  get wide() {
    return wideMode.on
  },
  get flowTree() {
    return flowTree.on
  },
  set flowTree(on) {
    flowTree.on = on
  },
}

/** The record that holds each part of the state, under the same name. */
const HOLDERS = {
  lineSel: whyState,
  fileGroup: hoverState,
  hoverIds: hoverState,
  issueSel: issuesState,
  issuesMore: issuesState,
  showDismissed: issuesState,
  homeFilter: issuesState,
  chapter: mapToolbarState,
  agentTab: paneState,
  agentOpened: paneState,
  agentShots: shotsState,
  agentMenu: paneState,
  agentMore: paneState,
  nodeMenu: panelFlags,
  reachPop: issuesState,
  legendOpen: mapToolbarState,
  toolMore: mapToolbarState,
  flowTree: switches,
  sendTo: nodeDetailState,
  openSections: paneState,
  openedThreads: threadsState,
  moreOpen: mapFilters,
  sinceCache: diffState,
  changedOnly: switches,
  minimap: switches,
  wide: switches,
  mapZoom: mapLayout,
  layoutNodes: mapLayout,
  layoutPositions: mapLayout,
  layoutEdges: mapLayout,
} satisfies { [Name in keyof ReviewState]: { [Same in Name]: ReviewState[Name] } }

const state = Object.defineProperties(
  {},
  Object.fromEntries(
    Object.entries(HOLDERS).map(([name, holder]) => [
      name,
      { enumerable: true, get: () => (holder as Record<string, unknown>)[name] },
    ]),
  ),
) as ReviewState

function choose(choices: Partial<ReviewChoices>): void {
  for (const [name, value] of Object.entries(choices)) {
    const holder = HOLDERS[name as keyof ReviewChoices] as Record<string, unknown>
    // The room goes on to change its sets and maps, and leaves the caller's alone.
    holder[name] = value instanceof Set ? new Set(value) : value instanceof Map ? new Map(value) : value
  }
}

/** Offers the other rooms what belongs to neither map, pane nor diff alone. */
export function fillPort(): void {
  fill('review', {
    state: () => state,
    choose,
    setSelectionPath,
    selectNode,
    nodeById,
    codeFileOf,
    openFileAt,
    reviewFileOrder,
    gotoAttention,
    forgetFileLines,
    sourceLines: fileLines,
    loadRefSource: (file) =>
      loadFileLines(file, 'source').then(
        () => true,
        () => false,
      ),
    effectPhrases: (ids, edges) => (pageState.A ? effectPhrases(pageState.A, ids, edges) : []),
    tableShapeLine: (table) => (pageState.A ? tableShapeLine(pageState.A, table) : ''),
  })
}
