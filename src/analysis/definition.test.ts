import { expect, test } from 'vitest'
import { scratchHome, scratchRepo } from '../../test/support/scratch.ts'
import { findDefinition, lineOf } from './definition.ts'

scratchHome()

test('finds a definition through the registry, the imports or the file itself, and searches for it otherwise', async () => {
  const repo = scratchRepo({
    '.quillmap.json': '{ "services": { "registry": "src/services.ts" } }',
    'src/services.ts': "import type { Orders } from './orders'\nexport interface Services {\n  orders: Orders;\n}\n",
    'src/orders.ts':
      'export class Orders {\n  async place(order) {\n    return order\n  }\n}\nexport function create() {}\n',
    'src/db.ts': 'export default {}\nexport const insert = () => 1\n',
    'src/a.ts': [
      "import express from 'express'",
      "import main, { create as make } from './orders'",
      "import * as db from './db'",
      'const $own = 1',
    ].join('\n'),
    'src/a.test.ts': 'function far() {}\n',
    'lib/longer.ts': 'const far = 1\n',
    'lib/far.ts': 'const farther = 1\nfunction far() {}\n',
    'src/b/far.ts': 'export class Far {\n  far(a) {\n  }\n}\n',
  })
  const find = (name: string, text = name) =>
    findDefinition({ path: repo, version: 1 }, { file: 'src/a.ts', name, text })
  expect(await find('place', 'services.orders.place(order)')).toEqual({ file: 'src/orders.ts', line: 2, name: 'place' })
  expect(await find('orders', 'services.orders.place(order)')).toEqual({
    file: 'src/orders.ts',
    line: 1,
    name: 'orders',
  })
  expect(await find('make')).toEqual({ file: 'src/orders.ts', line: 6, name: 'make' })
  expect(await find('main')).toEqual({ file: 'src/orders.ts', line: 1, name: 'main' })
  expect(await find('insert', 'db.insert(order)')).toEqual({ file: 'src/db.ts', line: 2, name: 'insert' })
  expect(await find('Router', 'express.Router()')).toEqual({ external: 'express', name: 'Router' })
  expect(await find('$own')).toEqual({ file: 'src/a.ts', line: 4, name: '$own' })
  expect(await find('far')).toEqual({
    file: 'lib/far.ts',
    line: 2,
    name: 'far',
    others: [
      { file: 'src/b/far.ts', line: 2 },
      { file: 'lib/longer.ts', line: 1 },
    ],
  })
  for (const name of ['nowhere', 'a.b', '']) expect(await find(name)).toBeNull()
  const module = (specifier: string) =>
    findDefinition({ path: repo, version: 1 }, { file: 'src/a.ts', module: specifier })
  expect([await module('./db'), await module('react')]).toEqual([{ file: 'src/db.ts', line: 1, name: './db' }, null])
})

test.each([
  ['a.ts', 'placed()\nexport async function* place() {', 2],
  ['a.ts', 'place: async (order) => order', 1],
  ['a.ts', 'place(order);', undefined],
  ['a.ts', 'const place$ = 1', undefined],
  ['a.graphql', 'type Query {\n  place(id: ID): Order\n}', 2],
])('in %s, %j defines a name on line %s', (path, text, line) => {
  expect(lineOf(text, path, 'place')).toBe(line)
})
