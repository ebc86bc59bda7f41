import { expect, test } from 'vitest'
import type { MapNode } from '../../../common/records/map.ts'
import { apiWord, isGenerated, nodeKind } from './vocabulary.ts'

test.each<[kind: string, node: object]>([
  ['entry', { type: 'entry', layer: 'entry' }],
  ['ext', { type: 'sink', sinkKind: 'http' }],
  ['file', { type: 'sink', sinkKind: 'cache' }],
  ['ui', { type: 'file', ui: 'hook', layer: 'service' }],
  ['handler', { type: 'file', layer: 'entry', col: 4 }],
  ['file', { type: 'file', layer: 'migration', col: 4 }],
  ['file', { type: 'file', layer: 'other', col: 3 }],
  ['data', { type: 'file', layer: 'warehouse', col: 4 }],
])('returns the kind %s for %j', (kind, node) => {
  expect(nodeKind(node as MapNode)).toBe(kind)
})

test.each([
  ['route', 'http', 'GET'],
  ['mutation procedure', 'rpc', 'Mutation'],
  ['workflow', 'job', 'Workflow'],
  ['job', 'job', 'Cron'],
  ['query', undefined, 'Query'],
] as const)('calls an entry point a %s if api is %s and root is %s', (word, api, root) => {
  expect(apiWord({ api, root })).toBe(word)
})

test.each([
  ['web/yarn.lock', true],
  ['Cargo.lock', true],
  ['src/__generated__/a.ts', true],
  ['src/api.generated.ts', true],
  ['web/dist/a.js', true],
  ['src/distance/a.ts', false],
  ['yarn.lock.md', false],
])('detects whether %s is generated: %s', (path, generated) => {
  expect(isGenerated({ path, unread: true })).toBe(generated)
})
