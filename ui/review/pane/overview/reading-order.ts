import { changesTable } from '../../../../common/effect-kinds.ts'
import type { Analysis } from '../../../../common/records/analysis.ts'
import type { EntryNode } from '../../../../common/records/map.ts'
import type { StoryFile } from '../../../../common/records/story.ts'
import { nodesById } from '../../../core/change/change-index.ts'
import { shortPath, unique } from '../../../core/change/change-words.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { panelSectionHtml } from '../../../kit/pieces/sections.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { nodeKind } from '../../../kit/pieces/vocabulary.ts'
import { plainText } from '../../../text/inline.ts'
import { edgesOut, findNode } from '../../flow/analysis-index.ts'
import type { RouteGraph } from '../../flow/focus.ts'
import { fileKindWord } from '../../model/file-kind.ts'
import { flowRouteHtml, type RouteStop, routeHtml } from '../../parts/routes.ts'

const READING_ORDER_SHOWN = 8

interface ReadingOrder {
  analysis: Analysis
  /** In reading order. */
  files: readonly string[]
  traces: ReadonlyMap<string, RouteGraph>
  all: boolean
  storyFile(path: string): StoryFile | undefined
  isViewed(path: string): boolean
}

/** Empty without files. */
export function readingOrderHtml(order: ReadingOrder): Html {
  const { analysis, files, traces, all } = order
  if (files.length === 0) return html``
  const stop = (path: string) => stopOf(order, path)
  const flows = separateFlows(analysis, files, traces)
  const shown = all ? files : files.slice(0, READING_ORDER_SHOWN)
  const hidden = files.length - shown.length
  const body = flows
    ? html`${flows.map(({ entry, sinks, files }) => flowRouteHtml({ entry: entry.label, sinks, stops: files.map(stop) }))}${otherFiles(order, flows)}`
    : html`${routeHtml(shown.map(stop))}${hidden > 0 && html`<button id="readAll" class="more">+${hidden} more</button>`}`
  return panelSectionHtml('Reading order', body, plural(files.length, 'file'))
}

interface Flow {
  entry: EntryNode
  sinks: string[]
  files: string[]
}

function otherFiles(order: ReadingOrder, flows: readonly Flow[]): Html {
  const told = new Set(flows.flatMap((flow) => flow.files))
  const rest = order.files.filter((path) => !told.has(path))
  return rest.length
    ? html`<div class="flowroute"><h4>Other files</h4>${routeHtml(rest.map((path) => stopOf(order, path)))}</div>`
    : html``
}

/** Returns a flow for each entry point, or undefined unless there are several that have no files in common. */
export function separateFlows(
  analysis: Analysis,
  files: readonly string[],
  traces: ReadonlyMap<string, RouteGraph>,
): Flow[] | undefined {
  const taken = new Set<string>()
  const flows: Flow[] = []
  for (const entry of analysis.nodes) {
    const trace = entry.type === 'entry' && traces.get(entry.id)
    const own = trace ? files.filter((path) => trace.nodes.has(`file:${path}`)) : []
    if (!trace || own.length === 0) continue
    if (own.some((path) => taken.has(path))) return undefined
    for (const path of own) taken.add(path)
    flows.push({ entry, sinks: sinksOf(analysis, trace), files: own })
  }
  return flows.length > 1 ? flows : undefined
}

function sinksOf(analysis: Analysis, trace: RouteGraph): string[] {
  const nodes = nodesById(analysis)
  const labels = [...trace.nodes].flatMap((id) => {
    const node = nodes.get(id)
    return node?.type === 'sink' ? [node.label] : []
  })
  return unique(labels)
}

function stopOf({ analysis, storyFile, isViewed }: ReadingOrder, path: string): RouteStop {
  const id = `file:${path}`
  const node = findNode(analysis, id)
  const told = storyFile(path)
  const tables = writtenTables(analysis, id)
  const second = [
    plainText(told?.change ?? told?.role ?? ''),
    tables.length > 0 && `writes ${tables.slice(0, 3).join(', ')}`,
  ]
  return {
    path,
    name: shortPath(path),
    kind: node?.type === 'file' ? fileKindWord(node) : 'File',
    second: second.filter(Boolean).join(' · '),
    done: isViewed(path),
    glyph: node && nodeKind(node),
  }
}

function writtenTables(analysis: Analysis, id: string): string[] {
  const edges = (edgesOut(analysis).get(id) ?? []).map((at) => analysis.edges[at]!)
  const labels = edges
    .filter((edge) => changesTable(edge.kind))
    .map((edge) => nodesById(analysis).get(edge.to))
    .flatMap((node) => (node?.type === 'sink' ? [node.label] : []))
  return unique(labels)
}
