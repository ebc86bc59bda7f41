import { expect, test } from 'vitest'
import { continuedLines } from './continued.ts'

test.each([
  ['await prisma.order\n  .update({\n  where', 'await prisma.order.update({'],
  ['db.Model(&order).\n\tWhere(a).\n\tUpdate(b)\nreturn', 'db.Model(&order).Where(a).Update(b)'],
  ['query(`\n  SELECT id,\n    total', 'query(`'],
  ['SELECT id,\n  total\nFROM orders\nWHERE id', 'SELECT id, total FROM orders'],
  ['SELECT 1;\nDELETE FROM orders', 'SELECT 1;'],
  ['const a = 1\nconst b = 2', 'const a = 1'],
])('%j continues as %j', (text, line) => {
  expect(continuedLines(text)[0]).toBe(line)
})
