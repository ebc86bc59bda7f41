import { expect, test } from 'vitest'
import { sql, sqlVerb } from './sql.ts'

/** Returns the effects of a line. "?" marks those that only count for a known table. */
function effects(line: string): string[] {
  const found = new Map<string, string>()
  for (const rule of sql.ops ?? []) {
    const match = rule.re.exec(line)
    const target = match ? rule.target(match) : ''
    if (match && !found.has(target))
      found.set(target, `${rule.kind} ${target} ${rule.verb(match)}${rule.weak ? '?' : ''}`)
  }
  return [...found.values()]
}

test.each([
  ['SELECT id FROM orders FOR UPDATE', 'read table:orders SELECT'],
  ['INSERT INTO public."orders" (id) VALUES (1)', 'write table:orders INSERT'],
  ['db.run(`update shop.orders as o set total = 1`)', 'write table:orders UPDATE?'],
  ['DELETE FROM orders', 'write table:orders DELETE'],
  ['DELETE FROM sessions;', 'write table:sessions DELETE'],
  ['REPLACE INTO stock VALUES (1)', 'write table:stock UPSERT'],
  ['INSERT IGNORE INTO t VALUES (1)', 'write table:t INSERT'],
  ['INSERT OR REPLACE INTO t (id) VALUES (1)', 'write table:t INSERT'],
  ['UPDATE IGNORE orders SET total = 1', 'write table:orders UPDATE'],
  ['ALTER TABLE public.{table} DROP CONSTRAINT {name}', undefined],
  ['DROP TABLE IF EXISTS audit', 'schema table:audit DROP TABLE'],
  ['ALTER TABLE orders DELETE WHERE paid = 0', 'write table:orders DELETE'],
  ['ON CONFLICT (id) DO UPDATE SET', undefined],
  ['Here you can update or remove orders', undefined],
  ['We update only orders', undefined],
  ['REFERENCES users (id) ON UPDATE CASCADE', undefined],
  ['import { select } from "d3"', undefined],
  ['<p>Select a plan from Stripe, or from the list</p>', undefined],
  ['Select from templates', undefined],
  ['  Update profile', undefined],
  ['Update users set name = ?', 'write table:users UPDATE?'],
  ['You select one of them from several lists', undefined],
  ['Use it to insert metadata values', undefined],
  ['with a as (select id from b)', 'read table:b SELECT?'],
  ['select a from b', 'read table:b SELECT?'],
  ['SELECT id FROM unnest(ids)', undefined],
  ['SELECT name FROM INFORMATION_SCHEMA.TABLES', undefined],
  ['SELECT EXTRACT(YEAR FROM paid_at) FROM orders', 'read table:orders SELECT'],
  ['SELECT 1 FROM pg_class', undefined],
  ['SELECT count() FROM system.tables', undefined],
  ['SELECT name FROM sqlite_master', undefined],
  ['isEdited = type == ScanType.UPDATE or (isOpen', undefined],
  ['CREATE TRIGGER touch AFTER UPDATE ON orders', undefined],
])('%s', (line, effect) => {
  expect(effects(line)).toEqual(effect ? [effect] : [])
})

test('ends a table at its own parenthesis, whatever follows', () => {
  const text = `CREATE TABLE orders (
  id INT PRIMARY KEY, -- the number (as printed, with dashes
  /* before tax;
     (of all */ total DECIMAL(10, 2) COMMENT 'net :)',
  PRIMARY KEY (id)
) ENGINE=InnoDB;
create table if not exists shop."items" ("sku" text, qty int) WITHOUT ROWID;
CREATE TABLE unfinished (id INT`
  expect(sql.schema?.tables(text, 'db/1.sql')).toEqual([
    { name: 'orders', source: 'SQL migration', line: 1, fields: ['id', 'total'] },
    { name: 'items', source: 'SQL migration', line: 7, fields: ['sku', 'qty'] },
  ])
})

test.each([
  ['src/migrations/1-orders.ts', "await runner.query('CREATE TABLE `orders` (`id` int, `total` int)')"],
  ['shop/__init__.py', "db.execute(\n    'CREATE TABLE IF NOT EXISTS orders (id INTEGER, '\n    'total INT)')"],
  ['search/index.go', 'const create = `CREATE VIRTUAL TABLE orders USING fts5(id, total)`'],
])('finds the tables that code creates in %s', (path, code) => {
  expect(sql.schema?.files(path)).toBe(true)
  expect(sql.schema?.tables(code, path)).toMatchObject([{ name: 'orders', fields: ['id', 'total'] }])
})

test.each([
  ['findOrCreate', 'INSERT'],
  ['updateOrCreate', 'INSERT'],
  ['deleteMany', 'DELETE'],
  ['upsert', 'UPSERT'],
  ['count', 'COUNT'],
])('%s is %s', (method, verb) => {
  expect(sqlVerb(method)).toBe(verb)
})
