import { expect, test } from 'vitest'
import { piecesNaming } from './schema.ts'

test.each([
  ['statements end with a semicolon', ['create table orders (', '  id int', ');', 'drop table carts;'], '0-2'],
  ['or before an empty line', ['alter table orders', '', 'alter table carts'], '0-0'],
  ['with a line between them they are apart', ['drop view orders;', '', 'create index on orders (id)'], '0-0 2-2'],
  ['those that follow each other are one piece', ['drop view orders;', 'create index on orders (id);'], '0-1'],
  ['one in between keeps them apart', ['drop view orders;', 'begin;', 'create index on ORDERS (id);'], '0-0 2-2'],
  ['names are whole words', ['create table order_items (', '  orders_id int', ');'], ''],
])('%s', (_, lines, expected) => {
  const told = (name: string) =>
    piecesNaming(lines, name)
      .map(({ from, to }) => `${from}-${to}`)
      .join(' ')
  expect(told('orders')).toBe(expected)
  expect(told('"orders"')).toBe(expected)
  expect(told('"')).toBe('')
})
