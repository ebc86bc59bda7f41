import { expect, test } from 'vitest'
import { tablesOf } from './tables.ts'

test('follows migrations that rename and drop tables, but not how they are reverted', () => {
  const files: Record<string, string> = {
    'migrations/1_init.sql':
      'CREATE TABLE orders (id int);\nCREATE TABLE carts (id int);\nCREATE TABLE "User" (id int);',
    'migrations/1_init.down.sql': 'DROP TABLE orders;',
    'migrations/2_carts.sql':
      '-- +goose Up\nDROP TABLE IF EXISTS carts;\n-- +goose Down\nDROP TABLE orders;CREATE TABLE carts (id int);',
    'migrations/10_users.sql': 'ALTER TABLE "User" RENAME TO "users";',
    'migrations/20_items.js': `exports.up = (knex) => knex.schema.createTable('items', (t) => t.string('sku'))
exports.down = (knex) => knex.schema.dropTable('items')`,
    'models/item.js': "sequelize.define('Item', {})",
    'db/cache.js': "db.run('CREATE TABLE hits (id int)')\ndb.run('DROP TABLE hits')",
    'schema.prisma': 'model User {\n  id Int\n  @@map("users")\n}\n',
  }
  const tables = tablesOf(Object.keys(files), (paths, _, read) => paths.map((path) => read(files[path] ?? '', path)))
  expect(tables.map(({ name, sources }) => `${name}: ${sources.map(({ file }) => file)}`)).toEqual([
    'hits: db/cache.js',
    'orders: migrations/1_init.sql',
    'users: migrations/1_init.sql,schema.prisma',
    'items: migrations/20_items.js,models/item.js',
  ])
})
