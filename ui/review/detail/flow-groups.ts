import type { FileStatus } from '../../../common/file-statuses.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapNode, SinkNode } from '../../../common/records/map.ts'
import { shortPath, unique } from '../../core/change/change-words.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { kindGlyph, severityDot } from '../../kit/pieces/icons.ts'
import { panelSectionHtml } from '../../kit/pieces/sections.ts'
import { compareNames, plural } from '../../kit/pieces/text.ts'
import { apiWord, type NodeKind, nodeKind } from '../../kit/pieces/vocabulary.ts'
import { findNode } from '../flow/analysis-index.ts'
import { dataEffectsOfChange, type TableWrite } from '../flow/data-effects.ts'
import { nodeIssues } from '../issues/collect.ts'
import { writePartsHtml } from '../parts/effect-rows.ts'
import { nodeGlyph } from '../parts/routes.ts'
import { joinIds } from '../parts/values.ts'
import type { FlowSteps } from './flow-steps.ts'

export const flowFolds = {
  /** Services without effects. */
  quiet: false,
  reads: false,
  /** Other entry points that lead here. */
  from: false,
}

const FILE_WORDS: Record<FileStatus | 'context', string> = {
  context: '',
  added: 'new',
  modified: 'changed',
  renamed: 'changed',
  deleted: 'removed',
}

/** Entry points also have other statuses. */
export const statusWord = ({ status }: MapNode): string =>
  Object.hasOwn(FILE_WORDS, status) ? FILE_WORDS[status as FileStatus] : 'changed'

export function nodeName(node: MapNode): string {
  return node.type === 'file' ? shortPath(node.file) : node.label
}

/** Everything downstream of a node, and the tables that the change writes there. */
interface Flow {
  start: MapNode
  steps: FlowSteps
  ways: ReadonlyMap<string, readonly string[]>
  reached: readonly MapNode[]
  tables: readonly SinkNode[]
  /** Written tables, each with its node. Several tables may share a node. */
  writes: readonly { write: TableWrite; node: SinkNode }[]
  written: ReadonlySet<string>
}

/** Renders everything downstream of a node: a summary in one line, and a section for each kind of node. */
export function flowGroups(analysis: Analysis, start: MapNode, steps: FlowSteps, ways: Flow['ways']) {
  const flow = readFlow(analysis, start, steps, ways)
  return { summary: summaryHtml(flow), sections: sectionsHtml(flow) }
}

function readFlow(analysis: Analysis, start: MapNode, steps: FlowSteps, ways: Flow['ways']): Flow {
  const reached = [...ways.keys()].map((id) => findNode(analysis, id)!)
  const tables = reached.filter((node) => isTableNode(node))
  const writes = dataEffectsOfChange(analysis, pageState.atlas).writes.flatMap((write) => {
    const node = tables.find(({ id }) => id === write.id) ?? tables.find((group) => group.tables?.includes(write.table))
    return node ? { write, node } : []
  })
  writes.sort((a, b) => compareNames(a.write.table, b.write.table))
  return { start, steps, ways, reached, tables, writes, written: new Set(writes.map(({ node }) => node.id)) }
}

function isTableNode(node: MapNode): node is SinkNode {
  return node.type === 'sink' && node.sinkKind === 'table'
}

const tableNames = (tables: readonly SinkNode[]) => unique(tables.flatMap((node) => node.tables ?? node.label))

/** Counts the effects downstream of a node. `effects` includes writes and reads. */
function countBelow({ steps, written }: Flow, node: MapNode) {
  const effects = steps.effectsBelow(node.id)
  const writes = effects.filter(({ id }) => written.has(id)).length
  return { node, effects: effects.length, writes, reads: effects.filter(isTableNode).length - writes }
}

type Counted = ReturnType<typeof countBelow>

const byName = (a: Counted, b: Counted) => compareNames(nodeName(a.node), nodeName(b.node))

function sectionsHtml(flow: Flow): Html {
  const { reached, tables, writes, written } = flow
  const others = reached.filter((node) => node.type === 'sink').filter((node) => !isTableNode(node))
  const reads = tables.filter(({ id }) => !written.has(id))
  return html`${
    writes.length > 0 &&
    panelSectionHtml(
      'Writes',
      html`${writes.map(({ write, node }) =>
        rowHtml(flow, node, { name: write.table, end: writePartsHtml(write.parts), second: viaHtml(flow, node) }),
      )}`,
      writes.length,
    )
  }${filesSection(flow, 'UI', 'ui')}${filesSection(flow, 'Handlers', 'handler')}${servicesSection(flow)}${filesSection(
    flow,
    'Data access',
    'data',
  )}${filesSection(flow, 'Other files', 'file')}${
    others.length > 0 &&
    panelSectionHtml('Other effects', html`${others.map((node) => effectHtml(flow, node))}`, others.length)
  }${reads.length > 0 && readsSection(flow, reads)}`
}

function reachedOfKind({ reached }: Flow, kind: NodeKind): MapNode[] {
  return reached.filter((node) => node.type !== 'sink' && nodeKind(node) === kind)
}

function filesSection(flow: Flow, title: string, kind: NodeKind): Html | false {
  const rows = reachedOfKind(flow, kind)
    .map((node) => countBelow(flow, node))
    .sort((a, b) => b.effects - a.effects || byName(a, b))
  const second = ({ node, effects, writes }: Counted) =>
    effects > 0 ? [plural(effects, 'effect'), writes > 0 && ` · ${plural(writes, 'write')}`] : viaHtml(flow, node)
  return (
    rows.length > 0 &&
    panelSectionHtml(
      title,
      html`${rows.map((row) => rowHtml(flow, row.node, { end: statusWord(row.node), second: html`${second(row)}` }))}`,
      rows.length,
    )
  )
}

function servicesSection(flow: Flow): Html | false {
  const all = reachedOfKind(flow, 'service')
    .map((node) => countBelow(flow, node))
    .sort((a, b) => b.writes - a.writes || b.effects - a.effects || byName(a, b))
  if (all.length === 0) return false
  const quiet = all.filter(({ effects }) => effects === 0)
  const shown = flowFolds.quiet ? all : all.filter(({ effects }) => effects > 0)
  const end = ({ writes, reads, effects }: Counted) => {
    if (writes > 0) return plural(writes, 'write')
    if (reads > 0) return 'reads'
    return effects > 0 && plural(effects, 'effect')
  }
  const count = quiet.length === all.length ? plural(quiet.length, 'service') : `${quiet.length} more`
  const names = quiet.slice(0, 2).map(({ node }) => nodeName(node))
  return panelSectionHtml(
    'Services',
    html`${shown.map((row) => rowHtml(flow, row.node, { end: end(row), second: viaHtml(flow, row.node) }))}${
      quiet.length > 0 &&
      !flowFolds.quiet &&
      html`<button id="flowQuiet" class="hrow"><span class="text cut">${count} with no data effects <small>${names.join(', ')}${quiet.length > 2 && '…'}</small></span><span class="end">›</span></button>`
    }`,
    all.length,
  )
}

function effectHtml(flow: Flow, node: MapNode): Html {
  const labels = flow.steps.into(node.id).flatMap(({ label }) => label ?? [])
  const words = unique(labels).slice(0, 2)
  return rowHtml(flow, node, { end: words.join(', '), second: viaHtml(flow, node) })
}

function readsSection({ ways }: Flow, tables: readonly SinkNode[]): Html {
  const open = flowFolds.reads
  return panelSectionHtml(
    'Reads',
    html`<button id="flowReads" class="hrow" aria-expanded="${String(open)}"><span>Reads ${plural(tableNames(tables).length, 'table')}</span><span class="end"><span class="chev">›</span></span></button>${
      open && html`<div class="chips">${tables.map((node) => chainChip(node, ways.get(node.id)!))}</div>`
    }`,
  )
}

function chainChip({ label }: MapNode, way: readonly string[]): Html {
  const chain = joinIds(way)
  return html`<button class="tchip" data-chain="${chain}" data-hover="${chain}">${label}</button>`
}

/** Names the nodes that lead directly to a node. */
function viaHtml({ start, steps, ways }: Flow, node: MapNode): Html {
  const before = unique(steps.into(node.id).map(({ from }) => from))
  const parents = before.filter((id) => id === start.id || ways.has(id))
  if (parents.length === 1 && parents[0] === start.id && node.type !== 'sink') {
    return html`called from ${start.type === 'entry' ? `the ${apiWord(start)}` : nodeName(start)}`
  }
  const names = parents.slice(0, 2).map((id) => nodeName(findNode(pageState.analysis!, id)!))
  const more = parents.length - names.length
  return html`via ${names.map((name, at) => [at > 0 && ' · ', html`<b>${name}</b>`])}${more > 0 && ` +${more}`}`
}

function rowHtml(
  { ways }: Flow,
  node: MapNode,
  { name = nodeName(node), end, second }: { name?: string; end: Html | string | false; second: Html },
): Html {
  const chain = joinIds(ways.get(node.id)!)
  return html`<button class="hrow fit" data-chain="${chain}" data-hover="${chain}" title="${node.type === 'sink' ? node.label : node.file}">${nodeGlyph(node)}<span class="name cut">${name}</span>${issueFlag(node)}<span class="end cut">${end}</span><small class="cut">${second}</small></button>`
}

/** Marks a node with its worst issue. Unchanged files have no mark. */
export function issueFlag(node: MapNode): Html | undefined {
  const issues = node.type === 'file' && node.status === 'context' ? [] : nodeIssues(node)
  if (!issues[0]) return undefined
  const concerns = issues.map((issue) => issue.concern).join(', ')
  return html`<span class="flag" title="${plural(issues.length, 'issue')}: ${concerns}">${severityDot(issues[0].sev)}</span>`
}

/** Singular and plural. */
const FLOW_NOUNS: Partial<Record<NodeKind, [string, string]>> = {
  ui: ['UI file', 'UI files'],
  handler: ['handler', 'handlers'],
  service: ['service', 'services'],
  data: ['data', 'data'],
  ext: ['external call', 'external calls'],
  event: ['event', 'events'],
}

function summaryHtml(flow: Flow): Html | undefined {
  const { reached, tables, writes } = flow
  const part = (kind: NodeKind, count: number) =>
    count > 0 ? html`${kindGlyph(kind)}<b>${count}</b> ${FLOW_NOUNS[kind]![count === 1 ? 0 : 1]}` : []
  const effects = (kind: NodeKind) => reached.filter((node) => node.type === 'sink' && nodeKind(node) === kind).length
  const named = tableNames(tables).length
  const parts = [
    ...(['ui', 'handler', 'service', 'data'] as const).map((kind) => part(kind, reachedOfKind(flow, kind).length)),
    named > 0
      ? html`${kindGlyph('table')}<b>${named}</b> ${named === 1 ? 'table' : 'tables'}${writes.length > 0 && `, ${writes.length} written`}`
      : [],
    part('ext', effects('ext')),
    part('event', effects('event')),
  ].flat()
  if (parts.length === 0) return undefined
  return html`<p class="fsum">${parts.map((each, at) => [at > 0 && html`<i>→</i>`, html`<span>${each}</span>`])}</p>`
}
