import { expect, test } from 'vitest'
import type { MapNode } from '../../../common/records/map.ts'
import { apiWord, GENERATED, nodeKind } from './vocabulary.ts'

test.each<[kind: string, node: object]>([
  ['entry', { type: 'entry', layer: 'entry' }],
  ['ext', { type: 'sink', sinkKind: 'http' }],
  ['file', { type: 'sink', sinkKind: 'cache' }],
  ['ui', { type: 'file', ui: 'hook', layer: 'service' }],
  ['handler', { type: 'file', layer: 'entry', col: 4 }],
  ['file', { type: 'file', layer: 'migration', col: 4 }],
  ['data', { type: 'file', layer: 'other', col: 4 }],
  ['file', { type: 'file', layer: 'other', col: 5 }],
])('%s is the kind of %j', (kind, node) => {
  expect(nodeKind(node as MapNode)).toBe(kind)
})

test.each([
  ['route', 'http', 'GET'],
  ['mutation procedure', 'rpc', 'Mutation'],
  ['workflow', 'job', 'Workflow'],
  ['job', 'job', 'Cron'],
  ['query', undefined, 'Query'],
] as const)('an entry point is called a %s for %s and %s', (word, api, root) => {
  expect(apiWord({ api, root })).toBe(word)
})

test.each([
  ['web/yarn.lock', true],
  ['src/__generated__/a.ts', true],
  ['src/api.generated.ts', true],
  ['src/distance/a.ts', false],
  ['yarn.lock.md', false],
])('%s is generated: %s', (path, generated) => {
  expect(GENERATED.test(path)).toBe(generated)
})
