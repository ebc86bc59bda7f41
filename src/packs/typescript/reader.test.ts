import { rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { typescriptReader as reader } from './reader.ts'

test.each([
  ['export default async function handler(', 'handler'],
  ['function* pages() {', 'pages'],
  ['  const total = (a, b) =>', 'total'],
  ['export const load = async id => {', 'load'],
  ['  private async place(order: Order): Promise<void> {', 'place'],
  ['  constructor(', 'constructor'],
  ['  find<T extends Row>({', 'find'],
  ['  readonly submit = async (', 'submit'],
  ['  if (ready) {', undefined],
  ['  } else if (ready) {', undefined],
  ['  return (', undefined],
  ['  log(total)', undefined],
  ['  open = (orders ?? []).filter(isOpen)', undefined],
  ['  open = (order: Order): boolean => !order.paid', 'open'],
])('finds the function that a line starts: %s', (line, name) => {
  expect(reader.functions(`\n${line}\n`)).toEqual(name ? [{ name, line: 2 }] : [])
})

test('does not mistake a call over several lines for a function', () => {
  const text = "toast({\n  title: 'Saved',\n})\nand(\n  eq(a, b),\n)\nplace(\n  order: Order,\n): void {\n}\n"
  expect(reader.functions(text)).toEqual([{ name: 'place', line: 7 }])
  const body = '    draw()\n'.repeat(50)
  expect(
    reader.functions(`$(function () {\n${body}})\nforwardRef<Editor, Props>(\n  ({ text }, ref) => {\n${body}`),
  ).toEqual([])
})

test('finds functions in further forms, and those that other files can call', () => {
  const text = `
const place = withUser(async (req, res) => {
  const check = () => {}
  const total = sum(order)
})
exports.list = function () {}
export const api = {
  show: async (id) => find(id),
  title: text('Orders'),
}
export class Orders {
  async refund(@Body() order: Order, done: () => void): Promise<{ id: string; total: number }> {
    this.log(order)
  }
  private log(order: Order) {}
}
function own() {}
module.exports.place = place
app.onStart = async () => {}
export default memo(function Total() {})
`
  const functions = reader.allFunctions?.(text) ?? []
  expect(functions.map(({ name, line }) => `${line} ${name}`)).toEqual([
    '2 place',
    '3 check',
    '6 list',
    '8 show',
    '12 refund',
    '17 own',
    '19 onStart',
    '20 Total',
  ])
  const shared = new Set(reader.shared?.(text, functions))
  const names = ['api', 'Orders', 'place', 'check', 'list', 'show', 'refund', 'log', 'own']
  expect(names.filter((name) => shared.has(name))).toEqual(['api', 'Orders', 'place', 'list', 'show', 'refund'])
})

test('finds the functions of Vue components', () => {
  const text = `
export default {
  data: function () {
    return { format: function () {} }
  },
  methods: {
    place: function (order) {
      save({ done: function () {} })
    },
    refund: async (order) => {},
  },
  filters: [{ show: function () {} }],
}
`
  expect(reader.allFunctions?.(text).map(({ name }) => name)).toEqual(['data', 'place', 'refund'])
})

test('lists exported declarations', () => {
  const text =
    'export default class Cart {}\nconst own = 1\nexport declare const VERSION: string\nexport const enum Size {}'
  expect(reader.declarations(text)).toEqual([
    { name: 'Cart', line: 1 },
    { name: 'VERSION', line: 3 },
    { name: 'Size', line: 4 },
  ])
})

const IMPORTS = `import './styles.css'
import React, { useState } from 'react'
import type { Order } from './types'
export type Props = { order: Order }
export {
  a as b,
} from "./barrel"
const { place, find: search } = require('./orders')
const later = import('./later')
import { a as first, type C, $shop } from './x'
import * as shapes from './shapes'
/** @param {import('./router').Router} router */
`

test('lists all imports, and those of values', () => {
  const values = ['./styles.css', 'react', './barrel', './orders', './later', './x', './shapes']
  expect(reader.imports(IMPORTS)).toEqual([...values.slice(0, 2), './types', ...values.slice(2)])
  expect(reader.valueImports(IMPORTS)).toEqual(values)
})

test('resolves imported names', () => {
  const files = new Set(['src/x.ts', 'src/shapes.ts', 'src/orders.js', 'src/types.ts'])
  expect([...reader.namedImports('src/y.ts', IMPORTS, files)]).toEqual([
    ['first', { file: 'src/x.ts', fn: 'a' }],
    ['type C', { file: 'src/x.ts', fn: 'type C' }],
    ['$shop', { file: 'src/x.ts', fn: '$shop' }],
  ])
  expect([...reader.moduleImports('src/y.ts', IMPORTS, files)]).toEqual([['shapes', 'src/shapes.ts']])
  const from = (name: string) => reader.importedFrom('src/y.ts', IMPORTS, name, files)
  expect(['first', '$shop', 'shapes', 'place', 'search', 'Order'].map(from)).toEqual([
    'src/x.ts',
    'src/x.ts',
    'src/shapes.ts',
    'src/orders.js',
    'src/orders.js',
    'src/types.ts',
  ])
  expect(['a', 'find', 'shop', 'constructor'].map(from)).toEqual([undefined, undefined, undefined, undefined])
})

test('stays fast in texts of any kind', () => {
  const prose = 'import type goods from abroad and export them\n'.repeat(20_000)
  // CPU time doesn't depend on what else the machine is doing.
  const start = process.cpuUsage()
  expect(reader.valueImports(prose)).toEqual([])
  expect(reader.functions(`x${' '.repeat(100_000)}x`)).toEqual([])
  expect(reader.importedFrom('a.md', prose, 'goods', new Set())).toBeUndefined()
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000)
})

test('reads the current aliases of the prepared repository, and no file outside of it', () => {
  const alias = (folder: string) => `{ "compilerOptions": { "paths": { "@/*": ["./${folder}/*"] } } }`
  const [one, two] = [scratchFolder(), scratchFolder()]
  writeFiles(one, { 'tsconfig.json': alias('a') })
  writeFiles(two, { 'tsconfig.json': alias('b') })
  const resolved = () => reader.resolve('main.ts', '@/x', new Set(['tsconfig.json', 'a/x.ts', 'b/x.ts']))

  reader.prepare?.(one)
  expect(resolved()).toBe('a/x.ts')
  reader.prepare?.(two)
  expect(resolved()).toBe('b/x.ts')
  writeFileSync(join(two, 'tsconfig.json'), alias('a'))
  expect(resolved()).toBe('a/x.ts')
  rmSync(join(two, 'tsconfig.json'))
  symlinkSync(join(one, 'tsconfig.json'), join(two, 'tsconfig.json'))
  expect(resolved()).toBeUndefined()
})
