import { addTo } from '../../../common/group-by.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { isAffectedContext, pendingFiles, unique } from '../../core/change/change-words.ts'
import { storyFile } from '../../core/change/open-story.ts'
import { openMustRisks, riskPlaces, riskSummary } from '../../core/risk-model.ts'
import { renderAll } from '../../core/state/redraw.ts'
import { changedOnly, mapLayout, minimapOn, reviewState } from '../../core/state/review-state.ts'
import { pageState, treeFlags } from '../../core/state/state.ts'
import { tourState, walkSteps } from '../../core/walk-model.ts'
import { byId } from '../../kit/markup/elements.ts'
import { plural } from '../../kit/pieces/text.ts'
import { edgeKind } from '../../kit/pieces/vocabulary.ts'
import { graphOfNodes, pathEdges, pathFocus, type RouteGraph } from '../flow/focus.ts'
import { nodeIssues } from '../issues/collect.ts'
import { issueTitle } from '../issues/words.ts'
import type { Fold, MapLink, ViewEdge, ViewGraph } from '../model/map-records.ts'
import { entryFile, selectNode, setSelectionPath } from '../model/selection.ts'
import { hoverState, mapFilters, showWiring } from '../model/state.ts'
import { commentsSummary } from '../talk/cards/summary.ts'
import { type BoxFacts, type BoxLights, mapBox } from './boxes.ts'
import { clearMap, mountMap } from './drawing/view.tsx'
import { chapterFiles, mapKey, toggleFold } from './filters.ts'
import { foldUiCallers } from './layout/fold.ts'
import { visibleGraph, wiringFiles } from './layout/graph.ts'
import { layOut, type MapLayout } from './layout/layout.ts'
import { showZoom } from './zoom-bar.ts'

/** The content and the layout of the map. Reused until the analysis or the filters change. */
interface Structure {
  analysis: Analysis
  key: string
  graph: ViewGraph
  folds: ReadonlyMap<string, Fold>
  layout: MapLayout
  /** The number of effects of each node. */
  effects: ReadonlyMap<string, number>
}

/** Documents, settings and tests have no boxes. */
const NOT_MAPPED = 'This change has no code to map. Its files are in the reading order.'

let known: Structure | undefined

function structureOf(analysis: Analysis): Structure {
  const chapter = chapterFiles()
  const key = JSON.stringify([mapKey(), showWiring.on, [...(chapter ?? [])], [...mapFilters.moreOpen]])
  if (known?.analysis === analysis && known.key === key) return known
  const filters = {
    changedOnly: changedOnly.on,
    showWiring: showWiring.on,
    hiddenKinds: mapFilters.hiddenKinds,
    chapter,
  }
  const visible = visibleGraph(analysis, filters, isAffectedContext)
  const { graph, folds } = changedOnly.on
    ? { graph: visible, folds: new Map<string, Fold>() }
    : foldUiCallers(visible, pageState.openId ?? '', mapFilters.moreOpen)
  known = { analysis, key, graph, folds, layout: layOut(graph), effects: countEffects(analysis) }
  return known
}

function countEffects(analysis: Analysis): Map<string, number> {
  const nodes = nodesById(analysis)
  const effects = new Map<string, Set<string>>()
  for (const { from, to } of analysis.edges) {
    if (nodes.get(to)?.type === 'sink') effects.set(from, (effects.get(from) ?? new Set()).add(to))
  }
  return new Map([...effects].map(([id, sinks]) => [id, sinks.size]))
}

export function hiddenNodes(analysis: Analysis): number {
  return structureOf(analysis).graph.hidden
}

export function renderMap(): void {
  const { analysis } = pageState
  if (!analysis) {
    clearMap(byId('map'))
    return
  }
  const { graph, folds, layout, effects } = structureOf(analysis)
  const { nodes, places, columns } = layout
  mapFilters.folds = folds
  Object.assign(mapLayout, {
    layoutPositions: places,
    layoutNodes: folds.size > 0 ? nodes.filter((node) => !folds.has(node.id)) : nodes,
    layoutEdges: graph.edges,
  })
  const walk = walkedFiles()
  const focus = litGraph(analysis, walk.steps)
  const links = rankLinks(analysis, layout.links, focus)
  const { fileGroup } = reviewState
  const group = fileGroup && new Set(fileGroup.files.map((path) => `file:${path}`).filter((id) => places.has(id)))
  const facts = { ...gatherFacts(), folds, effects }
  const lights: BoxLights = {
    selected: pageState.selectedId,
    path: new Set(pageState.selectedPath),
    group,
    focus: focus?.nodes ?? null,
    hoveredFile: treeFlags.treeHoverFile,
    ...walk,
    verbs: litVerbs(links),
  }
  mountMap(byId('map'), {
    mapKey: mapKey(),
    boxes: nodes.map((node) => mapBox(node, places.get(node.id)!, facts, lights)),
    links: links.map(toMapLink),
    empty: whyEmpty(analysis),
    dim: nodes.some(({ id }) => (group ?? focus?.nodes)?.has(id)),
    columns,
    focusId: pageState.hoverChain ? null : pageState.selectedId,
    focusIds: group && [...group],
    minimap: minimapOn.on,
    onSelect: (id) => (folds.has(id) ? toggleFold(id) : selectNode(id)),
    onPane: clearSelection,
    onZoom: showZoom,
  })
}

function whyEmpty(analysis: Analysis): string {
  if (analysis.nodes.length === 0) return NOT_MAPPED
  const { size } = wiringFiles(analysis)
  const isFiltered = changedOnly.on || showWiring.on || mapFilters.hiddenKinds.size > 0 || chapterFiles()
  if (isFiltered || size === 0) return 'Everything on this map is hidden.'
  return `This change only wires things together. “+${plural(size, 'wiring file')}” above shows where.`
}

function clearSelection(): void {
  if (pageState.selectedPath.length === 0) return
  setSelectionPath([])
  renderAll()
}

/** Returns the files of the open walkthrough, and those of its previous steps. */
function walkedFiles(): Pick<BoxLights, 'steps' | 'walked'> {
  const { tour } = tourState
  const files = tour && !tour.sub ? walkSteps().map((step) => step.file) : []
  return { steps: new Set(files), walked: new Set(files.slice(0, Math.max(0, (tour?.step ?? 0) - 1))) }
}

/** Returns what to highlight, or null for nothing. */
function litGraph(analysis: Analysis, steps: ReadonlySet<string>): RouteGraph | null {
  const { selectedId, selectedPath, hoverChain } = pageState
  const withSelected = (ids: Iterable<string>) => graphOfNodes(analysis, selectedId ? [...ids, selectedId] : ids)
  if (hoverState.hoverIds) return withSelected(hoverState.hoverIds)
  if (hoverChain) return pathFocus(analysis, hoverChain)
  if (steps.size > 0 && !chapterFiles()) return withSelected([...steps].map((path) => `file:${path}`))
  return pathFocus(analysis, selectedPath)
}

interface RankedLink extends ViewEdge {
  rank: MapLink['rank']
}

function rankLinks(analysis: Analysis, links: readonly ViewEdge[], focus: RouteGraph | null): RankedLink[] {
  const chain = pathEdges(analysis, pageState.hoverChain ?? pageState.selectedPath, focus)
  return links.map((link) => {
    const isIn = (edges: ReadonlySet<number>) => link.indices.some((at) => edges.has(at))
    return { ...link, rank: focus && isIn(focus.edges) ? (isIn(chain) ? 2 : 1) : 0 }
  })
}

function toMapLink({ from, to, kind, indirect, rank }: RankedLink): MapLink {
  return { id: `${from}|${to}`, source: from, target: to, kind: edgeKind(kind), indirect, rank }
}

/** Returns the labels of highlighted links, by the node that they lead to. */
function litVerbs(links: readonly RankedLink[]): Map<string, string[]> {
  const verbs = new Map<string, string[]>()
  for (const { to, labels, rank } of links) if (rank > 0) verbs.set(to, unique([...(verbs.get(to) ?? []), ...labels]))
  return verbs
}

function gatherFacts(): Omit<BoxFacts, 'folds' | 'effects'> {
  return {
    pending: pendingFiles(),
    answered: answeredNodes(pageState.comments),
    mustRisks: mustRisksByFile(),
    storyFile,
    issuesOf: nodeIssues,
    issueTitle,
    fileOf: (node) => (node.type === 'entry' ? entryFile(node)?.file : node.type === 'file' ? node.file : undefined),
  }
}

function answeredNodes(comments: readonly Comment[]): Set<string> {
  const byNode = new Map<string, Comment[]>()
  for (const comment of comments) {
    const { nodeId, file } = comment.target
    const ids = unique([nodeId, file && `file:${file}`])
    for (const id of ids) if (id) addTo(byNode, id, comment)
  }
  const isAnswered = (about: Comment[]) => commentsSummary(about)?.state === 'new'
  return new Set([...byNode].flatMap(([id, about]) => (isAnswered(about) ? id : [])))
}

/** Returns the text of each file's first risk that must be fixed before merging. */
function mustRisksByFile(): Map<string, string> {
  const texts = new Map<string, string>()
  for (const risk of openMustRisks()) {
    const text = `Before you merge · ${riskSummary(risk)}`
    for (const { file } of riskPlaces(risk)) if (!texts.has(file)) texts.set(file, text)
  }
  return texts
}
