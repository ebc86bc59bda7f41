import { expect, test } from 'vitest'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { Profile } from '../../../common/records/profile.ts'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { Findings } from '../reading/findings.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { compileConfig } from '../rules/config.ts'
import { detectOps, findEffects } from './effects.ts'
import { tableNames } from './tables.ts'

const KNOWN = [
  { name: 'order_items', aliases: ['OrderItem'] },
  { name: 'payments', aliases: ['Payment'] },
]

/** Returns a file to which these lines were added. Lines that start with "-" were removed. */
function changed(path: string, lines: string[], more: Partial<ChangedFile> = {}): ChangedFile {
  const content = lines.filter((line) => !line.startsWith('-')).join('\n')
  const text = lines.map((line) => (line.startsWith('-') ? line : `+${line}`)).join('\n')
  const counts = { oldPath: path, status: 'modified', added: 0, removed: 0 } as const
  return { path, ...counts, layer: 'other', ops: [], fns: [], content, hunks: [hunk(1, 1, text)], ...more }
}

function effectsOf(files: ChangedFile[], tables: object[] = KNOWN, profile: Profile = {}) {
  const known: Run['known'] = (path, read) => read(files.find((file) => file.path === path)?.content ?? '', path)
  const findings = new Findings()
  const run = {
    files,
    reviewed: files,
    atlas: { tables } as Atlas,
    config: compileConfig(profile),
    findings,
    // A new object each time, so no finding is reused.
    seeChange: findings.source('change', () => ({})),
    report() {},
    known,
    workingFiles: new Set(files.map(({ path }) => path)),
  }
  findEffects(run as unknown as Run, tableNames(run))
  return files.flatMap(({ ops }) =>
    ops.map(({ line, verb, label, target, fn, change, isEdited }) =>
      [line, isEdited && 'edited', change === 'added' ? '+' : '-', verb, label ?? target, fn && `in ${fn}`]
        .filter(Boolean)
        .join(' '),
    ),
  )
}

test('ignores a statement that was commented out', () => {
  const file = changed('src/orders.ts', [
    '  // await db.orderItem.create({',
    '  //   data: { id },',
    '  // })',
    '  place(',
    '    id,',
    '  )',
  ])
  expect(effectsOf([file])).toEqual([])
})

test('takes only real strings for multi-line ones', () => {
  const file = changed('jobs.py', [
    '# the `total',
    'log.debug(',
    '    "no payments left",',
    ')',
    'Payment.objects.create(',
    '    total=1,',
    ')',
    '# of `payments',
  ])
  const unedited = file.hunks[0]!.lines.map((line) =>
    line.text.includes('left') ? line : { ...line, t: ' ' as const },
  )
  expect(effectsOf([{ ...file, hunks: [{ ...file.hunks[0]!, lines: unedited }] }])).toEqual([])
})

test('finds the effects of changed lines, with the function and the table as its schema spells it', () => {
  const file = changed('src/orders.ts', [
    'export async function place(id) {',
    "  await db.query('INSERT INTO orderItems (id) VALUES (1)')",
    "  // await db.query('DELETE FROM order_items')",
    `  const page = "${'x'.repeat(2000)} DELETE FROM order_items"`,
    '  await axios.post(',
    "    'https://pay.example.com/charge', { id })",
    '}',
    "-  await db.query('DELETE FROM sessions WHERE id = 1')",
  ])
  expect(effectsOf([file])).toEqual([
    '2 + INSERT order_items in place',
    '5 + POST http:pay.example.com in place',
    '1 - DELETE sessions',
  ])
  expect(effectsOf([changed('db/1.sql', ['  -- DELETE FROM order_items'])])).toEqual(['1 + DELETE order_items'])
  const recent = ['WITH recent AS (SELECT id FROM payments)', 'SELECT count(*) FROM recent']
  expect(effectsOf([changed('db/2.sql', recent)])).toEqual(['1 + SELECT payments'])
  const hidden = recent.map((line) => line.replace('recent', 'order_items'))
  expect(effectsOf([changed('db/2.sql', hidden)])).toEqual(['1 + SELECT payments'])
  const narrowed = hidden.map((line) => line.replace('payments', 'order_items'))
  expect(effectsOf([changed('db/2.sql', narrowed)])).toEqual(['1 + SELECT order_items', '2 + SELECT order_items'])
  const migration = ['def upgrade():', "    op.create_table('a')", 'def downgrade():', "    op.drop_table('a')"]
  expect(effectsOf([changed('migrations/versions/1.py', migration)])).toEqual(['2 + CREATE TABLE a in upgrade'])
  const pieces = ["let sql = 'WITH RECURSIVE tree (id, parent) AS (' + start + ')'", "sql += ' SELECT id FROM tree'"]
  expect(effectsOf([changed('src/tree.ts', pieces)])).toEqual([])
  const remark = [
    "const role = 'admin' // process.env.ROLE || 'user'",
    "get('https://shop.example') // process.env.URL",
    'delete process.env.ROLE',
    'checkProducer.produce()',
  ]
  expect(effectsOf([changed('src/role.ts', remark)])).toEqual([])
  const built = ["addCte('tree', start)", "select('(SELECT id FROM tree)')"]
  expect(effectsOf([changed('src/tree.ts', built)])).toEqual([])
  expect(
    effectsOf([changed('schema.ts', ["fetch('https://a.example')", 'process.env.A'], { layer: 'schema' })]),
  ).toEqual(['2 + READ env:A'])
})

test('distinguishes edited effects from added and removed ones', () => {
  const file = changed('src/orders.ts', [
    "-await db.query('DELETE FROM payments WHERE id = 1')",
    "await db.query('DELETE FROM payments WHERE id = 2')",
    "await db.query('DELETE FROM payments WHERE id = 3')",
    "-await db.query('DELETE FROM sessions WHERE id = 4')",
  ])
  expect(effectsOf([file])).toEqual([
    '1 edited - DELETE payments',
    '1 edited + DELETE payments',
    '2 + DELETE payments',
    '2 - DELETE sessions',
  ])
})

test('takes effects for edited if they move, or if only the name of their constant changes', () => {
  const helper = changed('src/orders.ts', [
    'export async function place(id) {',
    "-  await db.query('DELETE FROM payments WHERE id = 1')",
    "-  await db.query('DELETE FROM order_items WHERE id = 1')",
    '  await clear(id)',
    '}',
    'async function clear(order) {',
    "  await db.query('DELETE FROM payments WHERE id = 2')",
    '}',
  ])
  expect(effectsOf([helper])).toEqual([
    '1 edited - DELETE payments',
    '2 - DELETE order_items',
    '5 edited + DELETE payments in clear',
  ])
  const [from, to] = [
    changed('a.py', ['-URL = os.getenv("URL")', '-Payment.objects.get(id=1)', '-OrderItem.objects.get(id=1)']),
    changed('b.py', ['if os.getenv("URL"):', '    Payment.objects.get(id=1)', 'OrderItem.objects.get(id=2)']),
  ]
  expect(effectsOf([from, to])).toEqual([
    '1 edited - READ env:URL',
    '2 edited - SELECT payments',
    '3 - SELECT order_items',
    '1 edited + READ env:URL',
    '2 edited + SELECT payments',
    '3 + SELECT order_items',
  ])
  const settings = ['-if os.getenv("URL"):', '-    connect(os.getenv("URL"))', 'connect(os.getenv("URL"))']
  expect(effectsOf([changed('a.py', settings)])).toEqual(['1 edited - READ env:URL'])
  const sent = (before: string, after: string) => effectsOf([changed('c.ts', [`-${before}`, after])])
  expect(sent('bus.emit(PLACED, id)', 'bus.emit(Events.PLACED, id)')).toEqual([
    '1 edited - EMIT event:PLACED',
    '1 edited + EMIT event:Events.PLACED',
  ])
  expect(sent("bus.emit('placed', id)", "bus.emit('ordered', id)")).toEqual([
    '1 - EMIT event:placed',
    '1 + EMIT event:ordered',
  ])
  expect(sent("axios.get('https://a.example')", 'fetch(url)')).toEqual([
    '1 edited - GET http:a.example',
    '1 edited + CALL http:external',
  ])
  const reverting = ['def upgrade():', "    op.create_table('a')", 'def downgrade():', "    op.drop_table('a')"]
  expect(
    effectsOf([
      changed(
        'migrations/versions/1.py',
        reverting.map((line) => `-${line}`),
      ),
    ]),
  ).toEqual(['2 - CREATE TABLE a'])
})

test('leaves out calls that the rest of the file or its kind shows to be something else', () => {
  const fetches = ['const all = await fetch(url)']
  expect(effectsOf([changed('src/a.ts', fetches)])).toEqual(['1 + CALL http:external'])
  expect(effectsOf([changed('src/a.ts', [...fetches, 'window.open(all)'])])).toEqual([])
  expect(effectsOf([changed('src/Page.tsx', fetches)])).toEqual([])
  expect(effectsOf([changed('mails/welcome.mustache', fetches)])).toEqual([])
  const chain = (start: string) => effectsOf([changed('src/b.ts', [start, '  .update(payments)'])])
  expect(chain('await db')).toEqual(['2 + UPDATE payments'])
  expect(chain("const id = createHash('sha256')")).toEqual([])
  const inPackage = (dependencies: string, lines = fetches) =>
    effectsOf([changed('web/package.json', [dependencies]), changed('web/src/a.ts', lines)])
  expect(inPackage('{ "vue": "3", "vite": "6" }')).toEqual([])
  expect(inPackage('{ "vue": "3", "vite": "6", "express": "5" }')).toEqual(['1 + CALL http:external'])
  const pays = ['await Payments.create(order)']
  expect(inPackage('{ "vue": "3", "vite": "6" }', pays)).toEqual([])
  expect(inPackage('{ "express": "5" }', pays)).toEqual(['1 + INSERT payments'])
  expect(inPackage('{ "vue": "3", "vite": "6", "nuxt": "3" }')).toEqual(['1 + CALL http:external'])
  expect(effectsOf([changed('src/a.ts', ["type Send = Client['request']", 'request(options)'])])).toEqual([])
  expect(effectsOf([changed('src/a.ts', ['rename(first, second)', 'cache.set(key, 1)'])])).toEqual([
    '2 + SET cache:key',
  ])
  const imported = ["import { rename } from 'node:fs/promises'", 'rename(first, second)', 'const cache = new Map()']
  expect(effectsOf([changed('src/a.ts', [...imported, 'cache.set(key, 1)'])])).toEqual(['2 + MOVE file:first'])
})

test('accepts loose matches for tables only if the table exists', () => {
  const save = changed('src/a.ts', ['refundRepository.save(x)', 'dataRepository.save(x)'])
  expect(effectsOf([save])).toEqual([])
  save.ops = []
  const created = changed('db/2.sql', ['CREATE TABLE refund (id INT);'])
  expect(effectsOf([created, save])).toEqual(['1 + CREATE TABLE refund', '1 + INSERT refund'])
})

test.each([
  ['ledgerWriter = new PaymentWriter(pool)', 'ledger'],
  ['invoice = Payment(total=1)', 'invoice'],
  ['user := models.Payment{}', 'user'],
  ['var rows []models.Payment', 'rows'],
  ['func Save(db *gorm.DB, p *Payment) {', 'p'],
  ['func Save(all []*models.Payment) { for _, paid := range all {', 'paid'],
  ['_row = await Payment.create({})', '_row'],
  ['db.Model(&models.Payment{})', 'Payment'],
])('finds the table behind a variable: %s', (line, name) => {
  const profile = { sinks: [{ match: 'store\\((.+?)\\)', target: 'table:$1', verb: 'PUT' }] }
  expect(effectsOf([changed('src/a.ts', [line, `store(${name})`])], KNOWN, profile)).toContain('2 + PUT payments')
})

test("prefers a repository's own rule to the built-in ones of its kind, and tries it on every line", () => {
  const { ops } = compileConfig({ sinks: [{ match: 'query|own', target: 'custom:own', kind: 'write' }] })
  const targets = (line: string) => detectOps(line, ops.typescript).map(({ target }) => target)
  expect(targets("query('DELETE FROM orders'); fetch('https://a.example')")).toEqual(['custom:own', 'http:a.example'])
  expect(targets('own')).toEqual(['custom:own'])
})

test("doesn't attribute the effects of a statement to its comments or its condition", () => {
  const content = [
    'if order.paid:  # checked',
    '  rows = (',
    '    session',
    '    # all of them',
    '    .query(Payment)',
    '  )',
  ]
  const edited = (line: number) =>
    effectsOf([changed('a.py', content, { hunks: [hunk(line, line, `-# old\n+${content[line - 1]}`)] })])
  expect([edited(1), edited(4)]).toEqual([[], []])
  expect(edited(3)).toEqual(['3 edited - SELECT payments', '3 edited + SELECT payments'])
})

test('takes the entries of an object for statements of their own', () => {
  const content = [
    'data = {',
    '    "paid": Payment.objects.filter(',
    '        paid=True',
    '    ).count(),',
    '    "sum": total,',
    '}',
  ]
  const edited = (line: number) =>
    effectsOf([changed('a.py', content, { hunks: [hunk(line, line, `-  old\n+${content[line - 1]}`)] })])
  expect(edited(3)).toEqual(['3 edited - SELECT payments', '3 edited + SELECT payments'])
  expect(edited(5)).toEqual([])
})

test('finds fields that are set on loaded rows and saved later', () => {
  const lines = [
    'def pay(session, invoice_id):',
    '    invoice = session.get(Payment, invoice_id)',
    '    invoice.paid = True',
    '    invoice.total //= 2',
    '    for item in session.query(OrderItem):  # all',
    '        item.price += 1',
    '    session.commit()',
    '',
    'def look(session, invoice: Payment):',
    '    if invoice.paid == True:',
    '        invoice.seen = 1',
    '    # session.commit()',
    '',
    'def other(session, invoice: Payment):',
    '    invoice = Receipt()',
    '    invoice.total //= 2',
    '    session.commit()',
  ]
  const file = changed('pay.py', lines)
  expect(effectsOf([file]).filter((effect) => effect.includes('UPDATE'))).toEqual([
    '3 + UPDATE payments in pay',
    '6 + UPDATE order_items in pay',
  ])
  // The change adds only the second assignment.
  const edited = { ...file, ops: [], hunks: [hunk(4, 4, `+${lines[3]}`)] }
  expect(effectsOf([edited])).toEqual(['4 + UPDATE payments in pay'])
})

test('finds the effects of a multi-line statement if only one of its lines is edited', () => {
  const content = [
    'export async function place(db, order) {',
    '  await db.query(`',
    'INSERT INTO payments (id,',
    '  total)`)',
    '  await db',
    "    .insertInto('order_items')",
    '    .values({',
    '      sku: order.sku,',
    '    })',
    '  return order.lines.map((line) => {',
    '    return line',
    '  })',
    '  await Promise.all([',
    '    db',
    "      .deleteFrom('payments')",
    "      .where('id', '=', id),",
    '    notify(',
    '      id,',
    '    ),',
    '  ])',
    '}',
  ]
  const edited = (...at: number[]) => {
    const lines = at.map((line) => hunk(line, line, `-  old\n+${content[line - 1]}`))
    return effectsOf([changed('a.ts', content, { hunks: lines })])
  }
  expect(edited(4)).toEqual(['4 edited - INSERT payments', '4 edited + INSERT payments in place'])
  expect(edited(8)).toEqual(['8 edited - INSERT order_items', '8 edited + INSERT order_items in place'])
  expect(edited(1, 11)).toEqual([])
  const without = (line: number) => effectsOf([changed('a.ts', content, { hunks: [hunk(line, line, '-  old')] })])
  expect([without(5), without(6)]).toEqual([
    [],
    ['6 edited - INSERT order_items', '6 edited + INSERT order_items in place'],
  ])
  // An added line wasn't there before, so the removed effect is that of the statement's first line.
  const added = (line: number) =>
    effectsOf([changed('a.ts', content, { hunks: [hunk(line, line, `+${content[line - 1]}`)] })])
  expect(added(8)).toEqual(['5 edited - INSERT order_items', '8 edited + INSERT order_items in place'])
  // The calls in `Promise.all` are statements of their own.
  expect(edited(16)).toEqual(['16 edited - DELETE payments', '16 edited + DELETE payments in place'])
  expect(edited(13, 18)).toEqual([])
})
