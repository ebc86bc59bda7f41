import { expect, test } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode, FileNode, MapEdge, MapNode, SinkNode } from '../../../common/records/map.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { entriesReaching, entryTraces, pathEdges, pathFocus } from './focus.ts'

const entry = (id: string, calls: EntryNode['calls'] = []) => ({ id, type: 'entry', calls }) as MapNode
const file = (id: string, more: Partial<FileNode> = {}) => ({ id, type: 'file', file: id, ...more }) as MapNode
const table = (id: string) => ({ id, type: 'sink', sinkKind: 'table' }) as SinkNode
const edge = (from: string, to: string, more: Partial<MapEdge> = {}): MapEdge => ({
  from,
  to,
  kind: 'call',
  fns: [],
  ...more,
})
const change = (nodes: MapNode[], edges: MapEdge[]) => ({ nodes, edges, files: [], ops: [] }) as unknown as Analysis

const traced = (analysis: Analysis, id: string) => [...entryTraces(analysis).get(id)!.nodes].slice(1)

test("follows calls between functions, also within a file, and leaves out functions that aren't called", () => {
  const analysis = change(
    [
      entry('place', [{ file: 'service', fn: 'place' }]),
      entry('cancel', [{ file: 'service', fn: 'cancel' }]),
      entry('unread'),
      file('handlers'),
      file('service', { localCalls: { place: ['check'], constructor: ['cancel'] }, fnNames: ['place', 'cancel'] }),
      file('mail', { fnNames: ['send'] }),
      ...['orders', 'stock', 'refunds', 'log'].map(table),
    ],
    [
      ...['place', 'cancel', 'unread'].map((id) => edge(id, 'handlers')),
      edge('handlers', 'service', {
        calls: [
          { from: 'a', to: 'place' },
          { from: 'b', to: 'cancel' },
        ],
      }),
      edge('handlers', 'log', { kind: 'write', fns: ['other'] }),
      edge('service', 'orders', { kind: 'write', fns: ['place'] }),
      edge('service', 'stock', { kind: 'read', fns: ['check'] }),
      edge('service', 'refunds', { kind: 'write', fns: ['cancel'] }),
      edge('service', 'mail', { calls: [{ from: 'cancel', to: 'send' }] }),
      edge('service', 'gone'),
    ],
  )
  expect(traced(analysis, 'place')).toEqual(['handlers', 'service', 'orders', 'stock'])
  expect(traced(analysis, 'cancel')).toEqual(['handlers', 'service', 'refunds', 'mail'])
  // The calls of this entry point are unknown, so it may reach everything.
  expect(traced(analysis, 'unread')).toHaveLength(7)
  expect(entriesReaching(analysis, 'refunds').map((node) => node.id)).toEqual(['cancel', 'unread'])
})

test('includes the effects of a handler, but not of other code in the same file', () => {
  const place = (id: string, line: number, calls: string[] = []) =>
    ({
      ...entry(
        id,
        calls.map((fn) => ({ file: 'routes', fn })),
      ),
      file: 'routes',
      line,
    }) as MapNode
  const ops = [
    { target: 'log', line: 2, fn: 'log' },
    { target: 'carts', line: 11, fn: null },
    { target: 'orders', line: 21, fn: 'order' },
    { target: 'refunds', line: 31, fn: 'refund' },
  ].map((op) => ({ ...op, file: 'routes', change: 'added' }))
  const analysis = {
    ...change(
      [
        place('inline', 10),
        place('decorated', 20, ['log']),
        place('named', 25, ['refund']),
        file('routes', { localCalls: { order: ['log'] }, fnNames: ['log', 'order', 'refund'] }),
        ...ops.map((op) => table(`sink:${op.target}`)),
      ],
      [
        ...['inline', 'decorated', 'named'].map((id) => edge(id, 'routes')),
        ...ops.map(({ target, fn }) => edge('routes', `sink:${target}`, { kind: 'write', fns: fn ? [fn] : [] })),
      ],
    ),
    ops,
  } as Analysis
  expect(traced(analysis, 'inline')).toEqual(['routes', 'sink:carts'])
  expect(traced(analysis, 'decorated')).toEqual(['routes', 'sink:log', 'sink:orders'])
  expect(traced(analysis, 'named')).toEqual(['routes', 'sink:refunds'])
  const whole = change(
    [entry('resolved', [{ file: 'mail', fn: 'send' }]), file('resolver', { fnNames: ['resolve'] }), table('orders')],
    [edge('resolved', 'resolver'), edge('resolver', 'orders', { kind: 'write', fns: ['resolve'] })],
  )
  expect(traced(whole, 'resolved')).toEqual(['resolver', 'orders'])
})

test('follows a file again when another function of it is reached', () => {
  const analysis = change(
    [entry('e'), ...['a', 'b'].map((id) => file(id)), file('shared', { fnNames: ['one', 'two'] }), table('t')],
    [
      edge('e', 'b'),
      edge('e', 'a'),
      edge('a', 'shared', { calls: [{ from: null, to: 'one' }] }),
      edge('b', 'shared', { calls: [{ from: null, to: 'two' }] }),
      edge('shared', 't', { kind: 'write', fns: ['two'] }),
    ],
  )
  expect(traced(analysis, 'e')).toContain('t')
})

test('narrows the routes with each selected node, and starts again with a node outside of them', () => {
  const analysis = sampleChange()
  const names = (ids: string[]) => {
    const focus = pathFocus(analysis, ids)
    return analysis.nodes.filter((node) => focus?.nodes.has(node.id)).map((node) => node.label)
  }
  const [orders, giftCards] = ['sink:table:orders', 'file:src/services/GiftCardService.ts'] as const
  const upper = ['redeemGiftCard', 'redeemGiftCard.ts', 'GiftCardService.ts', 'orderRepository.ts', 'orders']
  expect(pathFocus(analysis, [])).toBeNull()
  expect(names([orders]).sort()).toEqual([...upper, 'placeOrder', 'placeOrder.ts', 'OrderService.ts'].sort())
  expect(names([orders, giftCards])).toEqual(upper)
  expect(names([orders, 'sink:table:giftcards'])).toEqual(names(['sink:table:giftcards']))
  const path = ['op:Mutation.redeemGiftCard', orders]
  const chain = pathEdges(analysis, path, pathFocus(analysis, path))
  expect([...chain].map((at) => analysis.edges[at]!.to)).toEqual([
    'file:src/handlers/redeemGiftCard.ts',
    giftCards,
    'file:src/repositories/orderRepository.ts',
    orders,
  ])
})
