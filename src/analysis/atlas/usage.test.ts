import { expect, test } from 'vitest'
import { compileConfig } from '../rules/config.ts'
import { tablesOf } from './tables.ts'
import { usageOf } from './usage.ts'

const CASES: [name: string, files: Record<string, string>, uses: string[]][] = [
  [
    'XORM',
    {
      'a.go': `type OrderLine struct {
	ID int64 \`xorm:"pk autoincr"\`
}
type Total struct {
	Sum int64 \`xorm:"extends"\`
}
func Last(s *xorm.Session) {
	lines := []*OrderLine{}
	s.Where("id = ?", id).
		Find(&lines)
	s.Delete(new(OrderLine))
	cache.Delete(order)
}
`,
    },
    ['order_line: SELECT, DELETE'],
  ],
  [
    'Knex',
    {
      'migrations/1.js': "exports.up = (knex) => knex.schema.createTable('orders', add)",
      'a.js': "await knex('orders')\n  .where({ id })\n  .first()",
    },
    ['orders: SELECT, CREATE TABLE'],
  ],
  [
    'SQL on several lines',
    {
      '1.sql': 'CREATE TABLE orders (id int);',
      'a.py': 'db.execute("""\n  SELECT id,\n    total\n  FROM orders\n""")',
    },
    ['orders: SELECT'],
  ],
  [
    'SQLAlchemy, but not the old tables in migrations',
    {
      'models.py': "class Order(Base):\n    __tablename__ = 'orders'",
      'migrations/versions/1.py': "carts = sa.Table('carts', meta)",
      'tests/models.py': "class Fake(Base):\n    __tablename__ = 'fakes'",
      'a.py': 'session.query(Order)',
    },
    ['orders: SELECT'],
  ],
  [
    'queries in a file',
    {
      'schema.sql': 'CREATE TABLE orders (id int);',
      'queries.sql': '-- name: last-order\nSELECT * FROM orders;',
    },
    ['orders: SELECT'],
  ],
  [
    'GORM and a model without tags',
    { '1.sql': 'CREATE TABLE orders (id int);', 'a.go': 'o := models.Order{}\nerr := db.Save(&o).Error' },
    ['orders: UPDATE'],
  ],
]

test.each(CASES)('finds the uses of tables with %s', (_, files, uses) => {
  const paths = Object.keys(files)
  const find = <T>(some: readonly string[], _: string, read: (text: string, path: string) => T) =>
    some.map((path) => read(files[path] ?? '', path))
  const tables = tablesOf(paths, find)
  usageOf(paths, tables, compileConfig({}), find)
  const verbs = tables.map(
    ({ name, readers, writers }) => `${name}: ${[...readers, ...writers].flatMap((use) => use.verbs).join(', ')}`,
  )
  expect(verbs).toEqual(uses)
})
