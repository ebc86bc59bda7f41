import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { exampleRepo, STACKS } from '../../../test/support/example-apps.ts'
import { commitAll, runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { tableKey } from '../effects/tables.ts'
import { scan } from './scan.ts'

scratchHome()

test.each(STACKS.map((stack) => ({ stack, name: `${stack.api.name} with ${stack.data.name}` })))(
  'finds the files that write to the tables of an application: $name',
  ({ stack }) => {
    const { root } = exampleRepo(stack)
    const { tables, effects, layers } = scan(root)
    const writers = tables.map(({ name, writers }) => [
      tableKey(name).replace(/s$/, ''),
      writers.some(({ file, verbs }) => /orders|loyalty/.test(file) && /INSERT|UPDATE/.test(verbs.join())),
    ])
    expect(Object.fromEntries(writers)).toEqual({ order: true, orderitem: true, member: true })
    expect(effects.map(({ target }) => target)).toEqual(['http:pay.example.com', expect.stringMatching(/^event:send/)])
    expect(layers.map(({ layer }) => layer)).toEqual(expect.arrayContaining(['entry', 'service', 'data']))
  },
)

const SHOP = {
  'package.json': '{ "dependencies": { "express": "4.1.0" }, "devDependencies": { "vitest": "3.0.0" } }',
  'api/go.mod': 'module shop\n\nrequire github.com/jackc/pgx/v5 v5.0.0\n',
  'prisma/schema.prisma':
    'datasource db {\n  provider = "postgresql"\n}\nmodel OrderLine {\n  id Int @id\n  @@map("order_line")\n}\n',
  'generated-schema/schema.sql': 'CREATE TABLE audit (id INT);\nCREATE TABLE order_line (id INT, sku TEXT);\n',
  'schema.graphql':
    'type Query {\n  orders: [Order]\n}\ntype Mutation {\n  pay(id: ID): Order\n}\ntype Order {\n  id: ID\n}\n',
  'src/pay.ts':
    "fetch(a)\nfetch(b)\nfetch(c)\naxios(d)\nawait prisma.orderLine.update(x)\nfs.writeFileSync(CPU_PATH, x)\nfs.writeFileSync('reports/out.csv', x)\n",
  'src/pay.test.ts': "await prisma.orderLine.delete(x)\nfetch('https://test.example.com')\n",
  'src/bundle.js': `${'fetch("https://a.example.com");'.repeat(100)}\n`,
  'AGENTS.md': '# HTTP\n\n- Never use axios in this code.\n',
}

test('describes the committed code, not the working files', () => {
  const repo = scratchRepo(SHOP)
  writeFiles(repo, { 'src/pay.ts': "axios(d)\nfetch('https://b.example.com')\n", 'src/new.ts': 'axios(d)\n' })
  runGit(repo, 'mv', 'AGENTS.md', 'NOTES.md')
  const atlas = scan(join(repo, 'src'))
  expect(atlas.files).toEqual({ total: 8, scanned: 8, code: 5 })
  expect(atlas.stack.map(({ name, kind, evidence }) => [name, kind, evidence])).toEqual([
    ['Express', 'framework', 'package.json: express@4.1.0'],
    ['Vitest', 'testing', 'package.json: vitest@3.0.0'],
    ['pgx', 'database', 'api/go.mod: github.com/jackc/pgx'],
    ['Go', 'language', 'api/go.mod'],
    ['Prisma schema', 'orm', 'prisma/schema.prisma'],
    ['GraphQL SDL', 'api', 'schema.graphql'],
    ['PostgreSQL', 'database', 'prisma/schema.prisma'],
  ])
  expect(atlas.tables).toEqual([
    {
      key: 'orderline',
      name: 'order_line',
      sources: [
        { source: 'prisma model', file: 'prisma/schema.prisma', line: 4 },
        { source: 'SQL migration', file: 'generated-schema/schema.sql', line: 2 },
      ],
      fields: ['id', 'sku'],
      readers: [],
      writers: [{ file: 'src/pay.ts', line: 5, verbs: ['UPDATE'] }],
    },
    expect.objectContaining({ key: 'audit' }),
  ])
  expect(atlas.effects).toEqual([{ target: 'file:reports/out.csv', kind: 'file', files: ['src/pay.ts'] }])
  expect(atlas.graphql).toEqual({
    queries: [{ name: 'orders', file: 'schema.graphql', line: 2 }],
    mutations: [{ name: 'pay', file: 'schema.graphql', line: 5 }],
    subscriptions: [],
    types: 3,
    files: ['schema.graphql'],
  })
  expect(atlas.conventions[0]).toMatchObject({
    id: 'http',
    variants: [
      { id: 'fetch', count: 4, files: 2 },
      { id: 'axios', count: 1, files: 1, examples: ['src/pay.ts'] },
    ],
    established: 'fetch()',
    mixed: false,
    rules: [{ file: 'AGENTS.md', line: 3, section: 'HTTP', stance: 'forbids', variant: 'axios' }],
  })
  // A single query is no convention.
  expect(atlas.dataAccess).toBeNull()
})

test('reuses the stored atlas until there is a new commit or a new version of Quillo', () => {
  const repo = scratchRepo({ 'a.ts': 'fetch(a)\n' })
  const first = scan(repo)
  const file = join(repo, '.quillmap/atlas.json')
  writeFiles(repo, { '.quillmap/atlas.json': JSON.stringify({ ...first, ms: -1 }) })
  expect(scan(repo).ms).toBe(-1)
  expect(scan(repo, { force: true }).ms).not.toBe(-1)
  writeFiles(repo, { '.quillmap/atlas.json': JSON.stringify({ ...first, ms: -1, reader: 'of-last-year.js' }) })
  expect(scan(repo).ms).not.toBe(-1)
  commitAll(repo, { 'b.ts': 'fetch(a)\n' })
  expect(scan(repo).files.total).toBe(2)
  expect(JSON.parse(readFileSync(file, 'utf8')).files.total).toBe(2)
  rmSync(join(repo, '.git/refs/heads/main'))
  expect(scan(repo)).toMatchObject({ head: 'none', files: { total: 0 }, tables: [], conventions: [] })
  expect(existsSync(file)).toBe(true)
})

test('returns the same atlas from an incremental scan as from a full one', async () => {
  const repo = scratchRepo({
    ...SHOP,
    'api/order.go': 'package shop\n\nfunc Pay(q *Queries) {\n\tq.CloseOrder(ctx, id)\n}\n',
    'api/queries.sql': '-- name: CloseOrder :exec\nUPDATE order_line SET sku = 1;\n',
  })
  const commits: Record<string, string>[] = [
    { 'src/new.ts': 'axios(a)\nawait prisma.orderLine.create(x)\n', 'src/pay.ts': 'fetch(a)\n' },
    // This changes what `api/order.go` does, although that file stays the same.
    { 'api/queries.sql': '-- name: CloseOrder :exec\nUPDATE audit SET id = 1;\n' },
    {
      '.quillmap.json':
        '{ "sinks": [{ "match": "axios", "target": "table:audit" }], "layers": [{ "layer": "ui", "match": "^src/" }] }',
      'schema.graphql': 'type Query {\n  carts: [Cart]\n}\n',
    },
    { 'package.json': '{ "dependencies": { "fastify": "5.0.0" } }', 'AGENTS.md': '- Always use axios in this code.\n' },
  ]
  scan(repo)
  for (const files of commits) {
    commitAll(repo, files)
    const again = scan(repo)
    vi.resetModules()
    const { scan: firstScan } = await import('./scan.ts')
    const times = { ms: expect.any(Number), scannedAt: expect.any(String) }
    expect(again).toEqual({ ...firstScan(repo, { force: true }), ...times })
  }
})
