import { expect, test } from 'vitest'
import type { Analysis } from '../../../../common/records/analysis.ts'
import type { Atlas } from '../../../../common/records/atlas.ts'
import type { DiffHunk } from '../../../../common/records/diff.ts'
import type { Impact } from '../../../../common/records/findings.ts'
import { hunk, sampleChange } from '../../../../test/support/page/sample-change.ts'
import { scratchRepo } from '../../../../test/support/scratch.ts'
import { HIDDEN } from '../../../base/secrets.ts'
import { editedFunctions, siblingEntries } from './around-change.ts'
import { searchCode, spans } from './code-search.ts'
import type { ReviewedChange } from './excerpts.ts'
import { riskPack } from './risk-context.ts'
import { droppedColumn } from './users-of-change.ts'

const TOKEN = `ghp_${'a1B2c3D4e5F6g7H8'.repeat(2)}`
const SERVICE = 'src/orders/service.ts'

const FILES = {
  [SERVICE]: `import { charge } from '../payments'

@Audited()
export async function placeOrder(order, card) {
  const total = totalOf(order)
  await charge(card, total)
  return save(order)
}

function save(order) {
  return db.query('INSERT INTO orders VALUES ($1)', [order])
}
`,
  'src/orders/routes.ts': "router.post('/orders', (request) => placeOrder(request.body))\n",
  'src/orders/returns.ts': `import { isOwner } from './access'

router.post('/returns', async (request) => {
  if (!isOwner(request)) throw new Error('Not yours')
  await giveBack(request.body)
})
`,
  'src/app.ts': 'const routes = {\n  placeOrder,\n}\n',
  'src/checkout.ts': `import { placeOrder } from './orders/service'

export function checkout(cart) {
  const key = '${TOKEN}'
  return placeOrder(cart.order)
}
`,
  'src/mail.ts': "import { save } from './orders/service'\nsave(draft)\n",
  'src/payments.ts': `export function charge(card, total) {
${'  step()\n'.repeat(8)}}
`,
  'src/report.py': 'def report(order):\n    return order.note\n',
  'src/legacy.js': 'const { priceOf } = orders\nshow(priceOf(order))\n',
  'src/refund.ts': "db.query('UPDATE orders SET total = 0')\n",
  'test/report.test.ts': 'expect(order.note)\n',
  'schema.sql': `CREATE TABLE orders (
  id text PRIMARY KEY,
  note text,
  total int CHECK (total >= 0)
);
`,
}

const HUNKS: Record<string, DiffHunk[]> = {
  [SERVICE]: [
    hunk(5, 5, '   const total = totalOf(order)\n+  await charge(card, total)\n   return save(order)'),
    hunk(20, 13, '-export function priceOf(order) {\n-  return order.price\n-}'),
  ],
  'src/orders/routes.ts': [hunk(0, 1, `+${FILES['src/orders/routes.ts']!.trim()}`)],
  'migrations/2.sql': [hunk(0, 1, '+ALTER TABLE orders DROP COLUMN note;')],
}

function uses(file: string, kind: Impact['kind'], symbol: Impact['symbols'][number]): Analysis['impacted'][number] {
  return { file, uses: SERVICE, layer: 'service', impact: { kind, uses: SERVICE, symbols: [symbol] } }
}

const analysis: Analysis = {
  ...sampleChange(),
  impacted: [
    uses('src/checkout.ts', 'breaks', {
      name: 'placeOrder',
      why: 'params',
      line: 5,
      code: 'return placeOrder(cart.order)',
    }),
    uses('src/mail.ts', 'affected', { name: 'save', why: 'changed', line: 2, code: 'save(draft)' }),
    uses('src/mail.ts', 'affected', {
      name: 'save',
      why: 'changed',
      line: 1,
      code: "import { save } from './orders/service'",
    }),
    uses('test/report.test.ts', 'breaks', { name: 'report', why: 'removed', line: 1, code: 'expect(order.note)' }),
  ],
  ops: [
    {
      kind: 'write',
      target: 'table:orders',
      verb: 'INSERT',
      file: SERVICE,
      line: 11,
      fn: 'save',
      change: 'added',
      code: '',
    },
  ],
  entries: [
    {
      key: 'Mutation.placeOrder',
      root: 'Mutation',
      field: 'placeOrder',
      file: 'src/app.ts',
      line: 2,
      change: 'added',
      implFile: SERVICE,
    },
    { key: 'POST /orders', root: 'POST', field: '/orders', file: 'src/orders/routes.ts', line: 1, change: 'added' },
  ],
  edges: [
    {
      from: `file:${SERVICE}`,
      to: 'file:src/payments.ts',
      kind: 'call',
      fns: [],
      calls: [
        { from: 'placeOrder', to: 'charge' },
        { from: null, to: 'other' },
      ],
    },
  ],
}

const orders = {
  key: 'orders',
  name: 'orders',
  fields: ['id', 'note'],
  sources: [{ source: 'SQL', file: 'schema.sql', line: 1 }],
  writers: [
    { file: 'src/refund.ts', line: 1, verbs: [] },
    { file: SERVICE, line: 11, verbs: [] },
  ],
  readers: [],
}

function changeIn(worktree: string): ReviewedChange {
  return {
    code: searchCode(worktree),
    analysis,
    files: {
      order: Object.keys(HUNKS),
      hunks: new Map(Object.entries(HUNKS)),
      kinds: new Map(),
      added: new Set(['migrations/2.sql']),
    },
    atlas: { tables: [orders] } as Partial<Atlas> as Atlas,
  }
}

const headers = (text: string) => text.match(/^\[C\d+\].*/gm)

test('shows the code around a change, most relevant first, within the budget', async () => {
  const change = changeIn(scratchRepo(FILES))
  const { text, sent, callers } = await riskPack(change, 24_000)
  expect(headers(text)).toEqual([
    '[C1] uses `placeOrder`; `placeOrder` now takes other parameters · src/checkout.ts:3-6',
    '[C2] still reads `note`, which this change drops or renames · src/report.py:1-2',
    '[C3] still uses `priceOf`, which this change removes · src/legacy.js:1-2',
    '[C4] function around the change · `placeOrder` · src/orders/service.ts:3-8',
    '[C5] how orders is defined (keys and constraints only) · schema.sql:1-5',
    '[C6] where Mutation.placeOrder is registered · src/app.ts:1-3',
    '[C7] called by the change · `charge` · src/payments.ts:1-10',
    '[C8] called by the change · `save` · src/orders/service.ts:10-12',
    '[C9] uses `save` · src/mail.ts:1-2',
    '[C10] also writes orders (fields: id, note) · src/refund.ts:1-1',
    '[C11] another entry point in src/orders/ (unchanged) · src/orders/returns.ts:1-6',
  ])
  expect(text).toContain(`\n    3  export function checkout(cart) {\n    4    const key = '${HIDDEN}'\n`)
  expect(text).toContain(
    '\n    1  CREATE TABLE orders (\n    2    id text PRIMARY KEY,\n    4    total int CHECK (total >= 0)\n\n',
  )
  expect(sent.get('src/checkout.ts:4')).toBe(`const key = '${TOKEN}'`)
  expect([callers.has('src/checkout.ts:5'), callers.has('src/mail.ts:2'), callers.has('src/app.ts:2')]).toEqual([
    true,
    true,
    false,
  ])

  // Lengths include the secrets.
  const first = text.indexOf('\n\n[C2]') + TOKEN.length - HIDDEN.length
  expect((await riskPack(change, first - 1)).text).toBe(text.split('\n', 4).join('\n'))
  expect(headers((await riskPack(change, first - 20)).text)).toEqual([expect.stringMatching(/^\[C1\] still reads/)])
  expect((await riskPack({ ...change, code: searchCode('') }, 24_000)).text).toBe('')
})

test('shows an unchanged route, even one between changed ones', async () => {
  const route = (path: string) => `routes.get('${path}', isOwner, (req, res) => {\n  res.json(find(req))\n})\n`
  const file = 'src/api.ts'
  const worktree = scratchRepo({
    [file]: `import { Router } from 'express'\nconst routes = Router()\n${['/a', '/b', '/c'].map(route).join('')}`,
  })
  const changed = changeIn(worktree)
  const entries = [{ file }] as Analysis['entries']
  const hunks = new Map([[file, [hunk(4, 4, '+one'), hunk(10, 10, '+two')]]])
  const [lead] = siblingEntries({
    ...changed,
    analysis: { ...analysis, entries },
    files: { ...changed.files, order: [file], hunks },
  })
  expect(await lead!.find()).toEqual([{ file, from: 1, to: 8 }])
})

test.each([
  ['ALTER TABLE a DROP COLUMN IF EXISTS "old_name";', 'old_name'],
  ['alter table a rename column `total` to sum', 'total'],
  ['remove_column :orders, :note', 'note'],
  ["migrations.RemoveField(model_name='order', name='note')", 'note'],
  ["table.dropColumn('note')", 'note'],
  ['DROP COLUMN "--open-files-in-pager=touch x"', undefined],
  ['ALTER TABLE a ADD COLUMN note text', undefined],
])('finds the column that a migration drops: %s', (line, name) => {
  expect(droppedColumn(line)).toBe(name)
})

test('shows an edited function with its decorators, and a long one only around the edit', () => {
  const text = ['@one', 'def first():', '  a', '@Get()', '@Owner()', 'def second():', '  b', '  b', '  b', '']
  text.push('def third():', ...Array(70).fill('  c'))
  const edited = (line: number) =>
    editedFunctions(text, spans('a.py', text.join('\n')), hunk(line - 1, line - 1, ' \n+changed\n '))
  expect(edited(7)).toEqual([{ name: 'second', from: 4, to: 9 }])
  expect(edited(40)).toEqual([{ name: 'third', from: 24, to: 56 }])
})
