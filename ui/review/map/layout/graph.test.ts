import { expect, test } from 'vitest'
import type { ChangeKind } from '../../../../common/file-statuses.ts'
import type { Analysis } from '../../../../common/records/analysis.ts'
import type { Impact } from '../../../../common/records/findings.ts'
import type { FileNode, MapEdge, MapNode } from '../../../../common/records/map.ts'
import { sampleChange } from '../../../../test/support/page/sample-change.ts'
import type { ViewGraph } from '../../model/map-records.ts'
import { foldUiCallers } from './fold.ts'
import { chapterNodes, type GraphFilters, visibleGraph } from './graph.ts'
import { layOut } from './layout.ts'

const ALL: GraphFilters = { changedOnly: false, showWiring: true, hiddenKinds: new Set(), chapter: null }
const show = (analysis: Analysis, filters: Partial<GraphFilters> = {}) =>
  visibleGraph(analysis, { ...ALL, ...filters }, () => false)

const file = (id: string, more: Partial<FileNode> = {}): FileNode => {
  return { id, type: 'file', file: id, label: id, sub: '', layer: 'service', status: 'modified', col: 3, ...more }
}
const edge = (from: string, to: string, kind: MapEdge['kind'] = 'call', label?: string): MapEdge => {
  return { from, to, kind, fns: [], ...(label && { label }) }
}
const change = (nodes: MapNode[], edges: MapEdge[]): Analysis => ({ ...sampleChange(), nodes, edges, files: [] })
const table = (id: string): MapNode => {
  return { id, type: 'sink', label: id, sub: '', layer: 'sink', col: 5, sinkKind: 'table', status: 'context' }
}

test('combines the ways through hidden files into links', () => {
  const near = { status: 'context' } as const
  const analysis = change(
    [file('ui'), file('hub', near), file('deep', near), file('other'), table('t'), table('lost')],
    [
      edge('ui', 'hub'),
      edge('hub', 'deep'),
      edge('deep', 'hub'),
      edge('hub', 't', 'read', 'SELECT'),
      edge('deep', 't', 'write', 'UPDATE'),
      edge('ui', 'other'),
      edge('other', 'gone'),
    ],
  )
  const { nodes, edges, hidden } = show(analysis, { changedOnly: true })
  expect(nodes.map((node) => node.id)).toEqual(['ui', 'other', 't'])
  expect(hidden).toBe(3)
  expect(edges).toEqual([
    { from: 'ui', to: 'other', kind: 'call', labels: [], indirect: false, ways: 1, indices: [5] },
    {
      from: 'ui',
      to: 't',
      kind: 'write',
      labels: ['SELECT', 'UPDATE'],
      indirect: true,
      ways: 2,
      indices: [0, 3, 1, 4],
    },
  ])
  expect(show(analysis).nodes).toHaveLength(6)
})

test('never shows unchanged files that are unaffected, and can hide kinds of change and wiring', () => {
  const analysis = sampleChange()
  const looksOn: Impact = { kind: 'unaffected', uses: '', symbols: [] }
  analysis.nodes.push(file('onlooker', { status: 'context', impact: looksOn }))
  analysis.edges.push(edge('onlooker', 'file:src/services/OrderService.ts'))
  analysis.storyline.tiers['src/handlers/redeemGiftCard.ts'] = 'plumbing'
  const shownFiles = (filters: Partial<GraphFilters>) =>
    show(analysis, filters).nodes.flatMap((node) => (node.type === 'file' ? node.label : []))
  const all = shownFiles({})
  expect(all).not.toContain('onlooker')
  expect(shownFiles({ showWiring: false })).toEqual(all.filter((label) => label !== 'redeemGiftCard.ts'))
  const hiddenKinds = new Set<ChangeKind>(['added'])
  expect(shownFiles({ hiddenKinds })).toEqual(['placeOrder.ts', 'OrderService.ts', 'orderRepository.ts'])
})

test('keeps the entry points and effects of a part of the change, but no changed file of another part', () => {
  const part = new Set(['file:src/services/OrderService.ts', 'file:src/repositories/orderRepository.ts'])
  const kept = chapterNodes(sampleChange(), part, (node) => node.label === 'placeOrder.ts')
  expect([...kept].sort()).toEqual(
    [...part, 'file:src/handlers/placeOrder.ts', 'op:Mutation.placeOrder', 'sink:table:orders'].sort(),
  )
})

test('combines the less important callers of a screen in one box until it is opened', () => {
  const ui = { layer: 'ui', col: 0 } as const
  const callers = ['e', 'd', 'c', 'b', 'a'].map((id) => file(id, { ...ui, status: 'context' }))
  const edges = [...callers.map(({ id }) => edge(id, 'screen')), edge('e', 'second')]
  const graph = show(change([file('screen', ui), file('second', ui), ...callers], edges))
  const closed = foldUiCallers(graph, 'main', new Set())
  expect(closed.graph.nodes.map((node) => node.label)).toEqual(['screen', 'second', 'e', 'b', 'a', '+2 more'])
  expect(closed.graph.edges.at(-1)).toMatchObject({ from: 'more:screen', to: 'screen', kind: 'call' })
  expect(closed.folds.get('more:screen')).toEqual({ key: 'main|screen', names: ['c', 'd'], open: false })
  expect(closed.graph.hidden).toBe(2)
  const open = foldUiCallers(graph, 'main', new Set(['main|screen']))
  expect(open.graph.nodes.map((node) => node.label)).toEqual([
    'screen',
    'second',
    'e',
    'd',
    'c',
    'b',
    'a',
    'Show fewer',
  ])
  expect(open.graph.edges).toHaveLength(6)
})

test('places callers on the left and boxes next to their callers, and omits empty columns', () => {
  const at = (id: string, col: number) => file(id, { col })
  const link = (from: string, to: string) => {
    return { from, to, kind: 'call' as const, labels: [], indirect: false, ways: 1, indices: [] }
  }
  const graph: ViewGraph = {
    nodes: [at('a', 0), at('b', 0), at('alone', 3), at('ofB', 3), at('ofA', 3), at('nowhere', -1)],
    edges: [link('a', 'ofA'), link('b', 'ofB'), link('ofA', 'ofB'), link('a', 'nowhere')],
    hidden: 0,
  }
  const { places, links, columns } = layOut(graph)
  expect(columns).toEqual([
    { label: 'UI', x: 16 },
    { label: 'Services', x: 264 },
  ])
  expect(Object.fromEntries(places)).toMatchObject({
    ofA: { x: 264, y: 30 },
    ofB: { x: 264, y: 106 },
    alone: { x: 264, y: 182 },
  })
  // Neighbors in a column need no line.
  expect(links.map((each) => each.to)).toEqual(['ofA', 'ofB'])

  const unknown = layOut({ nodes: [at('a', 0), at('newer', 99)], edges: [], hidden: 0 })
  expect(unknown.places.get('newer')).toEqual({ x: 264, y: 30 })
})
