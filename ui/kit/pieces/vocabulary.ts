import { isKnownEffect, type KnownEffect } from '../../../common/effect-kinds.ts'
import { COLUMNS, type Column } from '../../../common/map-columns.ts'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { EntryNode, MapEdge, MapNode, SinkNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import type { RiskKind } from '../../../common/records/risks.ts'

/** The kind of a box on the map. It determines the icon and the color. */
export type NodeKind = 'entry' | 'ui' | 'handler' | 'service' | 'data' | 'table' | 'ext' | 'event' | 'file'

export const kindLabels: Record<NodeKind, string> = {
  entry: 'Entry point',
  ui: 'UI',
  handler: 'Handler',
  service: 'Service',
  data: 'Data access',
  table: 'Table',
  ext: 'External call',
  event: 'Event',
  file: 'File',
}

/** The kinds by layer. Layers that only a profile defines get their kind from the column. */
const LAYER_KINDS: Record<Layer, NodeKind | undefined> = {
  ui: 'ui',
  service: 'service',
  data: 'data',
  entry: 'handler',
  test: 'file',
  config: 'file',
  docs: 'file',
  migration: 'file',
  schema: 'file',
  other: 'file',
}
const SINK_KINDS: Record<SinkNode['sinkKind'], NodeKind | undefined> = {
  table: 'table',
  http: 'ext',
  event: 'event',
  file: 'file',
  cache: 'file',
  custom: 'file',
}
const COLUMN_KINDS: Record<Column, NodeKind> = {
  ui: 'ui',
  entries: 'handler',
  handlers: 'handler',
  services: 'service',
  data: 'data',
  effects: 'file',
}

export function nodeKind(node: MapNode): NodeKind {
  if (node.type === 'entry') return 'entry'
  if (node.type === 'sink') return SINK_KINDS[node.sinkKind] ?? 'file'
  const column = COLUMNS[node.col]
  return (node.ui && 'ui') || LAYER_KINDS[node.layer] || (column ? COLUMN_KINDS[column] : 'file')
}

/** The definition of "op" in texts on the page. */
export const OP_MEANS = 'what the application can be asked for, such as a route, a mutation or a job'

/** Returns the usual word for an entry point: "route", "mutation procedure", "job". */
export function apiWord({ api, root }: Pick<EntryNode, 'api' | 'root'>): string {
  switch (api) {
    case 'http':
      return 'route'
    case 'rpc':
      return `${root.toLowerCase()} procedure`
    case 'action':
      return 'server action'
    case 'job':
      return root === 'Workflow' ? 'workflow' : 'job'
    default:
      // After an update, the engine may send values that an open page doesn't know.
      api satisfies undefined
      return root.toLowerCase()
  }
}

export const sinkLabels: Record<SinkNode['sinkKind'], string | undefined> = {
  table: 'Table',
  http: 'HTTP call',
  file: 'File',
  event: 'Event',
  cache: 'Cache',
  custom: 'Effect',
}

export const COLUMN_LABELS: Record<Column, string> = {
  ui: 'UI',
  entries: 'Entry points',
  handlers: 'Handlers',
  services: 'Services',
  data: 'Data access',
  effects: 'Effects',
}

export type EdgeKind = KnownEffect | 'call'

/** Returns how to draw a connection. Effects with a kind from a profile look like calls. */
export const edgeKind = (kind: MapEdge['kind']): EdgeKind => (isKnownEffect(kind) ? kind : 'call')

/** The map's legend, in order. `dash` is the `stroke-dasharray` of the line. */
export const EDGE_LEGEND: { kind: EdgeKind; text: string; ink: string; width: number; dash?: string }[] = [
  { kind: 'write', text: 'Writes', ink: '--q-ink-2', width: 2 },
  { kind: 'read', text: 'Reads', ink: '--q-ink-3', width: 1, dash: '3 3' },
  { kind: 'external', text: 'Calls an external service', ink: '--q-ink-2', width: 1.5, dash: '8 4' },
  { kind: 'file', text: 'Writes a file', ink: '--q-ink-2', width: 1.25, dash: '6 2 1 2' },
  { kind: 'event', text: 'Emits an event', ink: '--q-ink-2', width: 1, dash: '1 3' },
  { kind: 'call', text: 'Calls code', ink: '--q-ink-3', width: 1 },
]

export const riskKindLabels: Record<RiskKind, string> = {
  security: 'Security',
  data: 'Data loss',
  money: 'Money',
  breaks: 'Breaks',
  behavior: 'Behavior',
}

/** The steps of a change's first analysis, by `AnalysisProgress.step`. */
export const ANALYSIS_STEPS = ['Reading changes', 'Parsing files', 'Tracing data flow', 'Checking patterns']

const GENERATED =
  /(^|\/)(pnpm-lock\.yaml|package-lock\.json|[^/]+\.lockb?)$|(^|\/)(__generated__|generated-schema)\/|\.generated\.|\.snap$/

/**
 * Whether a changed file is generated. Such files are listed separately, and left out of the review order and of
 * walkthroughs. A folder called `dist` may also contain code.
 */
export const isGenerated = ({ path, unread }: Pick<AnalysisFile, 'path' | 'unread'>): boolean =>
  GENERATED.test(path) || (unread === true && /(^|\/)dist\//.test(path))

/** Extensions that mark a name in running text as a file: "utils.ts" is one, "order.total" is code. */
export const EXTS = new Set(
  (
    'ts tsx mts cts js jsx mjs cjs json jsonc md mdx yml yaml toml ini cfg conf env sql graphql gql prisma py pyi rb ' +
    'rake erb go mod rs java kt kts scala swift m mm c h cc cpp hpp cs php vue svelte astro css scss sass less html ' +
    'htm xml sh bash zsh fish proto tf hcl lua dart ex exs erl clj r jl txt lock gradle properties plist tsv csv ipynb'
  ).split(' '),
)
