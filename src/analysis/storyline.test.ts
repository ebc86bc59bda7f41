import { expect, test } from 'vitest'
import type { DiffLine } from '../../common/records/diff.ts'
import type { EffectOp, EntryPoint } from '../../common/records/findings.ts'
import type { MapEdge } from '../../common/records/map.ts'
import { isWiring } from './entries/wiring.ts'
import type { ChangedFile } from './reading/run.ts'
import { type StoryInput, storyline } from './storyline.ts'

const changed = (path: string, layer = 'other', lines: string[] = ['work()'], more: Partial<ChangedFile> = {}) => {
  const added = lines.map((text, at): DiffLine => ({ t: '+', text, newNo: at + 1 }))
  const hunks = [{ header: '', oldStart: 0, newStart: 1, lines: added }]
  const file = { path, oldPath: path, status: 'modified' as const, hunks, added: lines.length, removed: 0 }
  return { ...file, content: '', layer, ops: [], fns: [], ...more }
}
const entry = (key: string, more: Partial<StoryInput['entries'][number]> = {}) => {
  const [root = '', field = ''] = key.split(' ')
  const change = 'added' as EntryPoint['change']
  return { key, root, field, file: 'routes.ts', line: 1, change, calls: [{ file: 'routes.ts', fn: key }], ...more }
}
const op = (file: string, fn: string, more: Partial<EffectOp> = {}): EffectOp => {
  const effect = { kind: 'write', target: 'table:orders', verb: 'INSERT', line: 100, change: 'added' as const }
  return { ...effect, file, fn, code: '', ...more }
}
const call = (from: string, to: string, calls?: MapEdge['calls']): MapEdge => ({
  from,
  to,
  kind: 'call',
  fns: [],
  ...(calls && { calls }),
})
const story = (input: Partial<StoryInput>) =>
  storyline({
    entries: [],
    edges: [],
    ops: [],
    files: [],
    isGenerated: (path) => path.startsWith('gen/'),
    isWiring,
    ...input,
  })

test('sorts entry points by weight, and then by key', () => {
  const entries = [
    entry('GET /b', { change: 'handler changed' }),
    entry('GET /a', { change: 'handler changed' }),
    entry('GET /called', { change: 'handler changed' }),
    entry('GET /via', { change: 'behaviour changed via save()' }),
    entry('POST /new'),
  ]
  const edges = [call('file:web/unchanged.ts', 'op:GET /called')]
  expect(story({ entries, edges }).entries).toEqual(['POST /new', 'GET /called', 'GET /a', 'GET /b', 'GET /via'])
})

test('counts effects only if the functions in between lead to them', () => {
  const local = new Map([['place', ['store']]])
  const files = [
    changed('orders.ts', 'service', undefined, { callPairs: { byFile: new Map(), local, named: new Set() } }),
    changed('db.ts', 'data'),
  ]
  const entries = [
    entry('POST /idle', { calls: [{ file: 'orders.ts', fn: 'list' }] }),
    entry('POST /place', { calls: [{ file: 'orders.ts', fn: 'place' }] }),
  ]
  const ops = [op('db.ts', 'insert')]
  const known = call('file:orders.ts', 'file:db.ts', [{ from: 'store', to: 'insert' }])
  expect(story({ files, entries, ops, edges: [known] }).entries).toEqual(['POST /place', 'POST /idle'])
  // If the calls between two files are unknown, every function of the first one may lead to the second.
  expect(story({ files, entries, ops, edges: [call('file:orders.ts', 'file:db.ts')] }).entries).toEqual([
    'POST /idle',
    'POST /place',
  ])
})

test('assigns a tier to every changed file', () => {
  const files = [
    changed('a.test.ts', 'test', ['import x']),
    changed('gen/client.ts', 'service'),
    changed('package.json', 'config'),
    changed('index.ts', 'entry', ['import a', '', '  ']),
    changed('__init__.py', 'service', []),
    changed('routes.ts'),
    changed('orders.ts', 'service'),
    changed('mail.ts', 'other', undefined, { ops: [op('mail.ts', 'send', { kind: 'external' })] }),
    changed('models.ts', 'data', undefined, { ops: [op('models.ts', 'x', { kind: 'schema' })] }),
  ]
  expect(story({ files, entries: [entry('GET /a')] }).tiers).toEqual({
    'a.test.ts': 'test',
    'gen/client.ts': 'plumbing',
    'package.json': 'plumbing',
    'index.ts': 'plumbing',
    '__init__.py': 'plumbing',
    'routes.ts': 'core',
    'orders.ts': 'core',
    'mail.ts': 'core',
    'models.ts': 'supporting',
  })
})
