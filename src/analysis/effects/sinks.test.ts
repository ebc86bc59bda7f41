import { expect, test } from 'vitest'
import type { EffectOp } from '../../../common/records/findings.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { addNode, Edges, fileId, fileLabel } from '../reading/map.ts'
import type { Run } from '../reading/run.ts'
import { addSinks } from './sinks.ts'

test('connects files to the targets of their effects, and marks new and unknown tables', () => {
  const op = (kind: string, target: string, verb: string, change: EffectOp['change'] = 'added') =>
    ({ kind, target, verb, change, file: 'a.ts', fn: 'save' }) as EffectOp
  const ops = [
    op('write', 'table:orders', 'INSERT'),
    op('write', 'table:orders', 'INSERT', 'removed'),
    op('schema', 'table:refunds', 'CREATE TABLE'),
    op('read', 'table:ghosts', 'SELECT'),
    op('read', 'table:alembicversion', 'SELECT'),
    op('external', 'http:pay.example', 'POST'),
    op('env', 'env:PORT', 'READ'),
  ]
  const atlas = { tables: [{ name: 'Orders' }] }
  const run = { nodes: new Map<string, MapNode>(), edges: new Edges(), reviewed: [{ ops }], atlas }
  const look = { type: 'file', layer: 'data', status: 'modified' } as const
  addNode(run, { id: fileId('a.ts'), ...look, ...fileLabel('a.ts'), file: 'a.ts' })
  addSinks(run as unknown as Run)
  const sinks = [...run.nodes.values()].flatMap((node) =>
    node.type === 'sink' ? `${node.label}, ${node.sub}, ${node.tableState}` : [],
  )
  expect(sinks).toEqual([
    'orders, table, undefined',
    'refunds, table, new',
    'ghosts, table, unknown',
    'alembicversion, table, undefined',
    'pay.example, external service, undefined',
  ])
  expect(Array.from(run.edges, ({ label }) => label)).toEqual([
    'INSERT',
    '\u2212INSERT',
    'CREATE TABLE',
    'SELECT',
    'SELECT',
    'POST',
  ])
})
