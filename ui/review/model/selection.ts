import type { DiffHunk } from '../../../common/records/diff.ts'
import type { FileNode, MapNode } from '../../../common/records/map.ts'
import { filesByPath, nodesById } from '../../core/change/change-index.ts'
import type { Moves } from '../../core/change/lines-now.ts'
import { renderAll } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { layoutState, type PanelTab, pageState } from '../../core/state/state.ts'
import { tourState, walkSteps } from '../../core/walk-model.ts'
import { toast } from '../../kit/toast.ts'
import { edgesOut, findNode } from '../flow/analysis-index.ts'
import { pathFocus, type RouteGraph } from '../flow/focus.ts'
import { higherLayers } from '../higher-layers.ts'
import { currentDiff, cursorRow, focusComposer, scrollIntoPane } from './scroll.ts'
import { diffState, hoverState, issuesState, nodeDetailState } from './state.ts'
import { defaultTab } from './tabs.ts'

/** Also returns nodes for changed files that aren't on the map. */
export function nodeById(id: string | null): MapNode | undefined {
  return id !== null && pageState.analysis ? findNode(pageState.analysis, id) : undefined
}

export function selectedNode(): MapNode | undefined {
  return nodeById(pageState.selectedId)
}

/** Returns what the selected path highlights. Null without a selection. */
export function focusGraph(): RouteGraph | null {
  return pageState.analysis && pathFocus(pageState.analysis, pageState.selectedPath)
}

export function focusedFiles(): string[] {
  const nodes = focusGraph()?.nodes
  return (pageState.analysis?.nodes ?? []).flatMap((node) =>
    node.type === 'file' && nodes?.has(node.id) ? node.file : [],
  )
}

/** Returns the file node that an entry point leads to. */
export function entryFile(node: MapNode): FileNode | undefined {
  const { analysis } = pageState
  if (!analysis || node.type !== 'entry') return undefined
  for (const at of edgesOut(analysis).get(node.id) ?? []) {
    const target = nodesById(analysis).get(analysis.edges[at]!.to)
    if (target?.type === 'file') return target
  }
  return undefined
}

/** Returns the file that the Code tab shows for a node. */
export function codeFileOf(node: MapNode): string | undefined {
  return issuesState.codeFile ?? ownFile(node)
}

/** Returns the same file if the change contains it. Marking a node as viewed applies to this file. */
export function changedFileOf(node: MapNode): string | undefined {
  const path = codeFileOf(node)
  return path !== undefined && pageState.analysis && filesByPath(pageState.analysis).has(path) ? path : undefined
}

/** Returns the file that the Code tab shows for the selected node. */
export function currentFile(): string | undefined {
  const node = selectedNode()
  return node && codeFileOf(node)
}

/** Returns the selected node's own file. For an entry point, this is where it is declared. */
export function selectedFile(): string | undefined {
  const node = selectedNode()
  return node && ownFile(node)
}

function ownFile(node: MapNode): string | undefined {
  return node.type === 'sink' ? undefined : node.file
}

/** Selects a path of nodes, and resets the state of the previous selection. Doesn't redraw the page. */
export function setSelectionPath(ids: readonly string[]): void {
  if (ids.length) reviewState.fileGroup = null
  pageState.selectedPath = [...ids]
  pageState.selectedId = ids.at(-1) ?? null
  pageState.target = null
  pageState.hoverChain = null
  hoverState.hoverIds = null
  layoutState.composing = false
  reviewState.issueSel = null
  Object.assign(issuesState, { codeFile: null, issuesMore: false, reachPop: null })
  nodeDetailState.peek = []
  diffState.asked = null
}

/** Keeps a renamed file selected. */
export function followSelected({ path }: Moves): void {
  const now = (id: string) => (id.startsWith('file:') ? `file:${path(id.slice('file:'.length))}` : id)
  const { selectedId, autoViewedSel } = pageState
  pageState.selectedPath = pageState.selectedPath.map(now)
  pageState.selectedId = selectedId && now(selectedId)
  pageState.autoViewedSel = autoViewedSel && now(autoViewedSel)
}

/**
 * Selects a node like a click on its box: a highlighted node extends the path, and one that is on the path shortens it.
 * If the open walkthrough has a step in the node's file, goes to this step instead.
 */
export function selectNode(id: string, tab?: PanelTab): void {
  const { analysis } = pageState
  if (!analysis) return
  const node = nodeById(id)
  const step = walkStepIn(node)
  if (step) {
    higherLayers.goToStep(step)
    return
  }
  if (!node) {
    selectBoxless(id)
    return
  }
  reviewState.agentTab = false
  setSelectionPath(
    nextPath(pageState.selectedPath, id, tab !== undefined, pathFocus(analysis, pageState.selectedPath)?.nodes),
  )
  const selected = selectedNode()
  if (selected) pageState.tab = tab ?? defaultTab(selected, analysis)
  renderAll()
}

/** Returns the number of the walkthrough's first step in a node's file, from 1, or 0 if there is none. */
function walkStepIn(node: MapNode | undefined): number {
  const file = node && ownFile(node)
  if (!file || !tourState.tour) return 0
  return walkSteps().findIndex((step) => step.file === file) + 1
}

/** Opens a file without a box, or the entry point that it contains. Does nothing for an effect. */
function selectBoxless(id: string): void {
  if (id.startsWith('file:')) openFileAt(id.slice('file:'.length), undefined, { compose: false })
}

/**
 * Returns the selected path after a click on a node. Another click on the last one removes it, unless a tab was
 * requested.
 */
export function nextPath(
  path: readonly string[],
  id: string,
  tabAsked: boolean,
  focus: ReadonlySet<string> | undefined,
): string[] {
  const at = path.indexOf(id)
  if (at >= 0) return path.slice(0, at === path.length - 1 && !tabAsked ? at : at + 1)
  return focus?.has(id) ? [...path, id] : [id]
}

/**
 * Opens a file of the change. A line becomes the target of a new comment, unless `compose` is false. For a removed line,
 * set `isRemoved` and pass its earlier number.
 */
export function openFileAt(
  path: string,
  line?: number,
  { isRemoved = false, compose = !isRemoved }: { isRemoved?: boolean; compose?: boolean } = {},
): void {
  const node =
    nodeById(`file:${path}`) ?? pageState.analysis?.nodes.find((each) => each.type === 'entry' && each.file === path)
  if (!node) {
    toast(`${path} isn't on the map`)
    return
  }
  setSelectionPath([node.id])
  if (codeFileOf(node) !== path) issuesState.codeFile = path
  pageState.tab = 'code'
  reviewState.agentTab = false
  if (line) {
    const code = compose ? codeAt(filesByPath(pageState.analysis!).get(path)?.hunks ?? [], line) : undefined
    pageState.target = code === undefined ? null : { file: path, line, code }
    diffState.diffCursors.set(path, `${isRemoved ? 'o' : 'l'}:${line}`)
    diffState.asked = { path, line }
  }
  renderAll()
  const row = cursorRow()
  if (!row) return
  scrollIntoPane(row)
  if (compose && pageState.target) focusComposer()
  else currentDiff()!.focus({ preventScroll: true })
}

/** Returns the text of a line. Prefers the current line to a removed one with the same number. */
export function codeAt(hunks: readonly DiffHunk[], no: number): string | undefined {
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const line = lines.find((each) => each.newNo === no) ?? lines.find((each) => each.oldNo === no)
  return line?.text.trim()
}

/** Shows only the comments in the overview. Doesn't redraw the page. */
export function chooseComments(): void {
  setSelectionPath([])
  reviewState.agentTab = false
  reviewState.homeFilter = 'comments'
}
