import { expect, test } from 'vitest'
import { runGit, scratchRepo, writeFiles } from '../../../../test/support/scratch.ts'
import { searchCode } from './code-search.ts'
import { evidenceFor } from './risk-evidence.ts'

const FILES = {
  'src/orders.ts': `export function placeOrder(order) {
  return save(order)
}

export function save(order) {
${'  step()\n'.repeat(100)}}
`,
  'src/checkout.ts': 'export function checkout(cart) {\n  placeOrder(cart)\n}\n',
  'src/access.go': 'package access\n\nfunc (s *Service) IsOwner(id string) bool {\n\treturn true\n}\n',
  'src/create-refund.ts': 'export default builder.handler(refund)\n',
  'apps/shop/src/db.ts': 'export const db = open()\n',
  'test/orders.test.ts': 'placeOrder(draft)\n',
  '.env.ts': 'placeOrder(secret)\n',
}

const headers = (text: string) => text.match(/^\[E\d+\].*/gm)

test('finds the code that proves or refutes a report', async () => {
  const code = searchCode(scratchRepo(FILES))
  const cite = [{ file: 'src/orders.ts', line: 2 }]
  const reports = [
    { text: 'Without `Service.IsOwner()` or `createRefund`, `placeOrder` fails', verify: 'See src/db.ts.', cite },
    {
      text: 'Again',
      cite: [...cite, { file: 'src/orders.ts', line: 60 }, { file: 'src/checkout.ts', line: 1, old: true as const }],
    },
  ]
  const { text, sent } = await evidenceFor(code, reports)
  expect(headers(text)).toEqual([
    '[E1] for report 1: the code around src/orders.ts:2 · src/orders.ts:1-3',
    '[E2] for report 1: calls `placeOrder` · src/checkout.ts:1-3',
    '[E3] for report 1: calls `placeOrder` · test/orders.test.ts:1-1',
    '[E4] for report 1: where `IsOwner` is defined · src/access.go:3-5',
    '[E5] for report 1: the file named for `createRefund` · src/create-refund.ts:1-1',
    '[E6] for report 1: src/db.ts, which it names · apps/shop/src/db.ts:1-1',
    '[E7] for report 2: the code around src/orders.ts:60 · src/orders.ts:40-80',
  ])
  expect(sent.get('src/orders.ts:2')).toBe('return save(order)')

  // An excerpt that doesn't fit is left out completely, but shorter ones after it are still included.
  const little = await evidenceFor(code, reports.toReversed(), { per: 300 })
  expect(headers(little.text)?.[0]).toBe('[E1] for report 1: the code around src/orders.ts:2 · src/orders.ts:1-3')
  expect(little.text).not.toContain('src/orders.ts:40-80')
  expect((await evidenceFor(code, reports, { total: 100 })).text.length).toBeLessThanOrEqual(100)
})

test('searches new files too, and never reads a name as an option, whatever the git settings are', async () => {
  const repo = scratchRepo({ 'test/a.test.ts': 'save(1)\n', 'b.ts': 'save(2)\n' })
  runGit(repo, 'config', 'submodule.recurse', 'true')
  writeFiles(repo, { 'c.py': 'def save(order):\n    save(3)\n', '.env.js': 'save(4)\n' })
  const code = searchCode(repo)
  expect(await code.callsOf('orders.save', new Set(['b.ts']), 5)).toMatchObject([
    { path: 'c.py', line: 2 },
    { path: 'test/a.test.ts', line: 1 },
  ])
  expect(await code.definitionsOf('save')).toEqual([{ file: 'c.py', name: 'save', from: 1, to: 2 }])
  expect(await code.linesWith('--open-files-in-pager=touch opened')).toEqual([])
  expect(await code.filesNamed('opened')).toEqual([])
})
