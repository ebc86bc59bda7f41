import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../analyze.ts'

scratchHome()

const method = (name: string, tables: string[]) =>
  [
    `  async ${name}() {`,
    ...tables.map((table) => `    await db.query('INSERT INTO ${table} (id) VALUES (1)')`),
    '  }',
  ].join('\n')

test('follows calls into unchanged services, and draws the effects of the called methods', () => {
  const names = ['orders', 'mail', ...Array.from({ length: 7 }, (_, n) => `more${n}`)]
  const registry = [
    ...names.map((name) => `import type { ${name}Service as ${name}Type } from './${name}'`),
    'export interface Services {',
    ...names.map((name) => `  ${name}?: ${name}Type;`),
    '}',
  ].join('\n')
  const repo = scratchRepo({
    '.quillmap.json': '{ "services": { "registry": "src/services.ts" } }',
    'src/services.ts': registry,
    ...Object.fromEntries(names.map((name) => [`src/${name}.ts`, `export class ${name}Service {\n}\n`])),
    'src/orders.ts': `export class ordersService {\n${method('place', ['a', 'b', 'c', 'd'])}\n${method('drop', ['e'])}\n}\n`,
    'src/mail.ts': `export class mailService {\n${method('send', ['sent'])}\n  // INSERT INTO ghosts\n}\n`,
  })
  writeFiles(repo, {
    'src/a.ts': 'export function buy() {\n  services.orders.place()\n  services.mail.send()\n}\n',
    'src/b.ts': `export function all() {\n  services.orders.place()\n${names.map((name) => `  services.${name}.run()\n`).join('')}}\n`,
  })
  const { viaServices, nodes, edges, summary } = analyze(repo, { atlas: null })
  expect(viaServices[0]).toMatchObject({
    service: 'orders',
    file: 'src/orders.ts',
    fns: ['place', 'run'],
    callers: ['src/a.ts', 'src/b.ts'],
  })
  expect(viaServices).toHaveLength(9)
  expect(summary).toMatchObject({ viaServices: 9, indirectWrites: 5 })
  expect(nodes.filter(({ label }) => label.startsWith('services.'))).toHaveLength(8)
  const sinks = nodes.flatMap((node) => (node.type === 'sink' ? [[node.label, node.sub, node.tables]] : []))
  expect(sinks).toEqual([
    ['4 tables', 'a, b, c…', ['a', 'b', 'c', 'd']],
    ['sent', 'table', undefined],
  ])
  expect(edges.filter(({ from }) => from === 'file:src/orders.ts')).toMatchObject([
    { to: 'sink:group:orders', label: 'INSERT', indirect: true },
  ])
  expect(edges.find(({ from, to }) => from === 'file:src/a.ts' && to === 'file:src/orders.ts')).toMatchObject({
    calls: [{ from: 'buy', to: 'place' }],
  })
})
