import { beforeEach, expect, test } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Impact, ImpactUse } from '../../../common/records/findings.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { pageState } from '../state/state.ts'
import {
  contextKindLabel,
  impactSentence,
  isAffectedContext,
  joinFewAndMore,
  lowerFirst,
  shortPath,
} from './change-words.ts'

const related = (file: string) => ({ id: `file:${file}`, type: 'file', file, status: 'context' })
const caller = related('web/checkout.ts')
const idle = related('web/idle.ts')
const entry = { id: 'op:pay', type: 'entry', api: 'http', root: 'POST' }

beforeEach(() => {
  const files = ['src/a/widget.go', 'src/b/widget.go', 'src/app/index.go', 'src/lib/cart.ts', 'README.md', 'index.ts']
  pageState.analysis = {
    files: files.map((path) => ({ path })),
    nodes: [caller, idle, related('docs/README.md'), entry],
    edges: [{ from: caller.id, to: entry.id }],
  } as unknown as Analysis
})

test.each([
  ['src/a/widget.go', 'a/widget.go'],
  ['src/app/index.go', 'app/index.go'],
  ['other/+page.svelte', 'other/+page.svelte'],
  ['src/lib/cart.ts', 'cart.ts'],
  ['README.md', 'README.md'],
  ['docs/README.md', 'docs/README.md'],
  ['index.ts', 'index.ts'],
])('shortens the path %s to %s', (path, short) => {
  expect(shortPath(path)).toBe(short)
})

const use = (why: ImpactUse['why'], name: string, code = '') => ({ name, why, line: 1, code })
const impact = (kind: Impact['kind'], ...symbols: ImpactUse[]): Impact => ({ kind, uses: 'src/lib/cart.ts', symbols })

test.each([
  [
    'Breaks',
    true,
    impact('breaks', use('params', 'pay'), use('removed', 'refund')),
    'Uses `refund`, which this change removes',
  ],
  [
    'Could break',
    true,
    impact('breaks', use('changed', 'a'), use('params', 'pay')),
    'Calls `pay`, which now takes different parameters',
  ],
  [
    'Uses changed code',
    true,
    impact('affected', use('changed', 'pay', 'await pay(1)')),
    'Calls `pay`, which this change edits in cart.ts',
  ],
  [
    'Uses changed code',
    true,
    impact('affected', use('changed', 'Pay', 'x: Pay')),
    'Uses `Pay`, which this change edits in cart.ts',
  ],
  ['Doesn’t use the changes', false, impact('unaffected'), undefined],
])('describes an unchanged file: %s', (label, affected, impact, sentence) => {
  const node = { ...idle, impact } as MapNode
  expect([contextKindLabel(node), isAffectedContext(node)]).toEqual([label, affected])
  if (sentence) expect(impactSentence(impact)).toBe(sentence)
})

test('describes a file without an impact by whether it calls an entry point', () => {
  expect([caller, idle].map((node) => contextKindLabel(node as MapNode))).toEqual([
    'Calls the changed route',
    'Called by the change',
  ])
  expect([caller, idle].map((node) => isAffectedContext(node as MapNode))).toEqual([true, false])
})

test('shortens lists and lowercases the first letter', () => {
  expect([joinFewAndMore(['a', 'b']), joinFewAndMore(['a', 'b', 'c', 'd'])]).toEqual(['a, b', 'a, b +2'])
  expect([lowerFirst('Uses it'), lowerFirst('API calls'), lowerFirst('Über')]).toEqual(['uses it', 'API calls', 'über'])
})
