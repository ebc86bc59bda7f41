import { expect, test } from 'vitest'
import type { EffectOp } from '../../common/records/findings.ts'
import type { MapNode } from '../../common/records/map.ts'
import type { Layer } from '../../common/records/profile.ts'
import { addSinks, inStoryOrder, setColumns, tellApart } from './layout.ts'
import { addNode, Edges, fileId, fileLabel, type Run } from './reading/run.ts'

function mapOf(files: Record<string, Layer | 'context data'>, calls: readonly [string, string][] = []) {
  const run = { nodes: new Map<string, MapNode>(), edges: new Edges() }
  for (const [path, kind] of Object.entries(files)) {
    const [layer = '', status] = kind.split(' ').reverse()
    const look = { type: 'file', layer, status: status === 'context' ? 'context' : 'modified' } as const
    addNode(run, { id: fileId(path), ...look, ...fileLabel(path), file: path })
  }
  for (const [from, to] of calls) run.edges.addEdge({ from: fileId(from), to: fileId(to), kind: 'call' })
  return run
}

test('places callers left of what they call, as far as their layers allow', () => {
  const run = mapOf(
    { ui: 'ui', view: 'ui', route: 'entry', service: 'service', helper: 'other', data: 'data', reader: 'context data' },
    [
      ['ui', 'view'],
      ['service', 'data'],
      ['service', 'helper'],
      ['service', 'route'],
      ['reader', 'service'],
    ],
  )
  setColumns(run, new Set(['route']))
  const columns = Object.fromEntries(Array.from(run.nodes.values(), ({ label, col }) => [label, col]))
  expect(columns).toEqual({ ui: 0, view: 0, route: 2, service: 3, helper: 4, data: 4, reader: 2 })
})

test('tells files of one name apart, and puts entry points in story order among the others', () => {
  const { nodes } = mapOf({ 'src/orders/index.ts': 'other', 'src/billing/index.ts': 'other', 'index.ts': 'other' })
  tellApart(nodes.values())
  const labels = Array.from(nodes.values(), ({ label }) => label)
  expect(labels).toEqual(['orders/index.ts', 'billing/index.ts', 'index.ts'])

  const list = ['op:a', 'file:x', 'op:b', 'op:c'].map((id) => ({ id, type: id.startsWith('op') ? 'entry' : 'file' }))
  const ordered = inStoryOrder(list as MapNode[], ['c', 'a'])
  expect(ordered.map(({ id }) => id)).toEqual(['op:c', 'file:x', 'op:a', 'op:b'])
})

test('gives each effect an edge to its sink, and says what is known of a table', () => {
  const op = (kind: string, target: string, verb: string, change: EffectOp['change'] = 'added') =>
    ({ kind, target, verb, change, file: 'a.ts', fn: 'save' }) as EffectOp
  const ops = [
    op('write', 'table:orders', 'INSERT'),
    op('write', 'table:orders', 'INSERT', 'removed'),
    op('schema', 'table:refunds', 'CREATE TABLE'),
    op('read', 'table:ghosts', 'SELECT'),
    op('external', 'http:pay.example', 'POST'),
    op('env', 'env:PORT', 'READ'),
  ]
  const run = { ...mapOf({ 'a.ts': 'data' }), reviewed: [{ ops }], atlas: { tables: [{ name: 'Orders' }] } }
  addSinks(run as unknown as Run)
  const sinks = [...run.nodes.values()].flatMap((node) =>
    node.type === 'sink' ? `${node.label}, ${node.sub}, ${node.tableState}` : [],
  )
  expect(sinks).toEqual([
    'orders, table, undefined',
    'refunds, table, new',
    'ghosts, table, unknown',
    'pay.example, external service, undefined',
  ])
  expect(Array.from(run.edges, ({ label }) => label)).toEqual([
    'INSERT',
    '\u2212INSERT',
    'CREATE TABLE',
    'SELECT',
    'POST',
  ])
})
