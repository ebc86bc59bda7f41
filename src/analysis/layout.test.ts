import { expect, test } from 'vitest'
import type { MapNode } from '../../common/records/map.ts'
import type { Layer } from '../../common/records/profile.ts'
import { inStoryOrder, setColumns, tellApart } from './layout.ts'
import { addNode, Edges, fileId, fileLabel } from './reading/map.ts'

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

test('places callers to the left of what they call, if their layers allow it', () => {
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

test('distinguishes files with the same name, and sorts the entry points among the nodes', () => {
  const { nodes } = mapOf({ 'src/orders/index.ts': 'other', 'src/billing/index.ts': 'other', 'index.ts': 'other' })
  tellApart(nodes.values())
  const labels = Array.from(nodes.values(), ({ label }) => label)
  expect(labels).toEqual(['orders/index.ts', 'billing/index.ts', 'index.ts'])

  const list = ['op:a', 'file:x', 'op:b', 'op:c'].map((id) => ({ id, type: id.startsWith('op') ? 'entry' : 'file' }))
  const ordered = inStoryOrder(list as MapNode[], ['c', 'a'])
  expect(ordered.map(({ id }) => id)).toEqual(['op:c', 'file:x', 'op:a', 'op:b'])
})
