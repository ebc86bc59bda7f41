import { isKnownEffect, type KnownEffect } from '../../../common/effect-kinds.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { unique } from '../../core/change/change-words.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { menuGroupHtml } from '../../kit/pieces/sections.ts'
import { plural } from '../../kit/pieces/text.ts'
import { OP_MEANS } from '../../kit/pieces/vocabulary.ts'
import { edgesIn, edgesOut } from './analysis-index.ts'
import { entriesReaching, entryTraces } from './focus.ts'

/** A count in the Reaches strip, with the nodes that it includes. */
export interface ReachCount {
  key: 'ops' | 'effects' | 'reads' | 'callers'
  label: string
  title: string
  /** Explains the word in the label, if the title doesn't. */
  means?: string
  groups: ReachGroup[]
}

export interface ReachGroup {
  name: string
  items: ReachItem[]
}

export interface ReachItem {
  id: string
  label: string
  sub?: string
  dim?: boolean
}

const EFFECT_GROUPS = ['Tables', 'External', 'Events', 'Files', 'Cache'] as const

type EffectGroup = (typeof EFFECT_GROUPS)[number] | 'Reads'

/** The group in which each kind of effect is counted. Environment variables aren't on the map. */
const GROUPS: Record<KnownEffect, EffectGroup | null> = {
  write: 'Tables',
  schema: 'Tables',
  read: 'Reads',
  external: 'External',
  file: 'Files',
  event: 'Events',
  cache: 'Cache',
  env: null,
}

/** Counts what leads to a node and what it reaches. `changedOnly` leaves out unchanged callers. */
export function reachesGroups(analysis: Analysis, node: MapNode, options: { changedOnly: boolean }): ReachCount[] {
  const effects = effectEdges(analysis, node)
  const sinks = (name: EffectGroup): ReachGroup => {
    const own = effects.filter(({ kind }) => isKnownEffect(kind) && GROUPS[kind] === name)
    const ids = unique(own.map((edge) => edge.to))
    return { name, items: ids.map((id) => sinkItem(analysis, id, effects)) }
  }
  const ops = node.type === 'entry' ? [] : entriesReaching(analysis, node.id)
  const counts: (Omit<ReachCount, 'label'> & { mark: string; word: string })[] = [
    {
      key: 'ops',
      mark: '',
      word: 'op',
      title: 'Operations whose flow reaches this',
      means: OP_MEANS,
      groups: [{ name: 'Operations', items: ops.map(({ id, label, root }) => ({ id, label, sub: root })) }],
    },
    {
      key: 'effects',
      mark: '● ',
      word: 'effect',
      title: 'Tables it writes, services it calls, events and files',
      groups: EFFECT_GROUPS.map(sinks),
    },
    { key: 'reads', mark: '○ ', word: 'read', title: 'Tables it reads', groups: [sinks('Reads')] },
    {
      key: 'callers',
      mark: '← ',
      word: 'caller',
      title: 'Files that call into it',
      groups: [{ name: 'Callers', items: node.type === 'file' ? callers(analysis, node.id, options.changedOnly) : [] }],
    },
  ]
  return counts.flatMap(({ mark, word, groups, ...count }) => {
    const filled = groups.filter((group) => group.items.length > 0)
    const items = filled.reduce((sum, group) => sum + group.items.length, 0)
    return items > 0 ? { ...count, label: mark + plural(items, word), groups: filled } : []
  })
}

/** Returns the edges to effects. For an entry point, these are on all of its routes. */
function effectEdges(analysis: Analysis, node: MapNode): MapEdge[] {
  const nodes = nodesById(analysis)
  const route = node.type === 'entry' && entryTraces(analysis).get(node.id)?.edges
  const positions = [...(route || edgesOut(analysis).get(node.id) || [])]
  return positions.map((at) => analysis.edges[at]!).filter((edge) => nodes.get(edge.to)?.type === 'sink')
}

function sinkItem(analysis: Analysis, id: string, effects: readonly MapEdge[]): ReachItem {
  const verbs = effects.filter((edge) => edge.to === id).map((edge) => edge.label ?? edge.kind)
  return { id, label: nodesById(analysis).get(id)!.label, sub: unique(verbs).join(', ') }
}

/** Changed files come first. */
function callers(analysis: Analysis, id: string, changedOnly: boolean): ReachItem[] {
  const nodes = nodesById(analysis)
  const sources = (edgesIn(analysis).get(id) ?? []).map((at) => nodes.get(analysis.edges[at]!.from))
  const files = unique(sources).filter((node) => node?.type === 'file')
  const changed = files.filter((file) => file.status !== 'context')
  const others = changedOnly ? [] : files.filter((file) => file.status === 'context')
  return [
    ...changed.map(({ id, label }) => ({ id, label })),
    ...others.map(({ id, label }) => ({ id, label, sub: 'unchanged', dim: true })),
  ]
}

export function reachesStripHtml(
  counts: readonly ReachCount[],
  { open, canComment }: { open: string | null; canComment: boolean },
): Html {
  if (counts.length === 0 && !canComment) return html``
  const shown = counts.find((count) => count.key === open)
  return html`<div class="reaches">${counts.length > 0 && html`<span data-tip="What this has to do with the rest of the application">Reaches</span>`}${counts.map(
    ({ key, label, title, means }) =>
      html`<button class="${key === open && 'on'}" data-reach="${key}" data-tip="${means ? `${title}: ${means}` : title}" aria-expanded="${String(key === open)}">${label}</button>`,
  )}${
    canComment &&
    html`<button id="openComposer" class="link" data-tip="Comment on this file · or click a line number">Comment</button>`
  }</div>${shown && html`<div class="pop reachpop" role="listbox" aria-label="${shown.title}">${shown.groups.map((group) => groupHtml(group, shown.groups.length > 1 || group.name !== 'Operations'))}</div>`}`
}

function groupHtml({ name, items }: ReachGroup, named: boolean): Html {
  const options = html`${items.map(
    ({ id, label, sub, dim }) =>
      html`<button class="hrow${dim && ' dim'}" role="option" data-sel="${id}"><span class="name cut">${label}</span><span class="end">${sub}</span></button>`,
  )}`
  return named ? menuGroupHtml(name, options) : options
}
