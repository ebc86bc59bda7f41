import { expect, test } from 'vitest'
import { piecesNaming } from './schema.ts'

test.each([
  ['ends a statement at a semicolon', ['create table orders (', '  id int', ');', 'drop table carts;'], '0-2'],
  ['ends a statement before an empty line', ['alter table orders', '', 'alter table carts'], '0-0'],
  ['splits at empty lines', ['drop view orders;', '', 'create index on orders (id)'], '0-0 2-2'],
  ['merges adjacent statements', ['drop view orders;', 'create index on orders (id);'], '0-1'],
  ['splits at unrelated statements', ['drop view orders;', 'begin;', 'create index on ORDERS (id);'], '0-0 2-2'],
  ['matches only whole words', ['create table order_items (', '  orders_id int', ');'], ''],
])('%s', (_, lines, expected) => {
  const told = (name: string) =>
    piecesNaming(lines, name)
      .map(({ from, to }) => `${from}-${to}`)
      .join(' ')
  expect(told('orders')).toBe(expected)
  expect(told('"orders"')).toBe(expected)
  expect(told('"')).toBe('')
})
