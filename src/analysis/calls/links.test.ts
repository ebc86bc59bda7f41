import { expect, test } from 'vitest'
import { callPairs } from './links.ts'

const files = new Set(['src/a.ts', 'src/b.ts', 'src/c.ts', 'src/d.ts', 'src/e.ts', 'app/a.py', 'app/b.py'])

const read = (path: string, lines: string[]) => {
  const { byFile, local, named } = callPairs(path, lines.join('\n'), files, null)
  const pairs = [...byFile].flatMap(([file, calls]) => calls.map(({ from, to }) => `${from} > ${file} ${to}`))
  return { pairs, local: Object.fromEntries(local), named: [...named] }
}

test('finds which function calls which, and the files to which all calls are known', () => {
  expect(
    read('src/a.ts', [
      "import byDefault from './d'",
      'import {',
      '  save as store,',
      '  unused,',
      "} from './b'",
      "import * as mail from './c'",
      "export * from './e'",
      'store(settings)',
      'export const short = (order) => store(order)',
      'class Orders {',
      '  constructor() {',
      "    this.allow('place, short, get')",
      '    this.place()',
      '  }',
      '  place() {',
      '    // mail.undo(byDefault)',
      '    mail.send(byDefault)',
      '    orders.map(short)',
      '  }',
      '}',
    ]),
  ).toEqual({
    pairs: ['null > src/b.ts save', 'short > src/b.ts save', 'place > src/c.ts send'],
    local: { constructor: ['place'], place: ['short'] },
    named: ['src/b.ts', 'src/c.ts', 'src/e.ts'],
  })
})

test('finds calls in Python modules, but no variables with the names of functions', () => {
  const { pairs, local } = read('app/a.py', [
    'import httpx',
    'from app.b import (',
    '    save,',
    '    Order,',
    ')',
    'def place(order: Order) -> Order | None:',
    '    save(order)',
    '    httpx.get(order.url)',
    'def get(order):',
    '    place(order)',
    'def show(place):',
    '    get = 1',
    '    log(place, get)',
    '',
    'class Orders:',
    '    saves = save',
    '    def pay(self):',
    '        self.save()',
  ])
  expect(pairs).toEqual(['place > app/b.py save', 'null > app/b.py save'])
  expect(local).toEqual({ get: ['place'] })
})
