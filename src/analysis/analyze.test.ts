import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AnalysisProgress } from '../../common/records/analysis.ts'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { analyze } from './analyze.ts'
import { scan } from './atlas/scan.ts'

scratchHome()

test('returns an empty analysis for a clean worktree, from any of its folders', () => {
  const repo = scratchRepo({ 'src/a.ts': 'export const a = 1\n' })
  const { summary, storyline, generatedAt, ...record } = analyze(join(repo, 'src'))
  expect(new Set(Object.values(summary))).toEqual(new Set([0]))
  expect(storyline).toEqual({ entries: [], tiers: {} })
  expect(new Date(generatedAt).toISOString()).toBe(generatedAt)
  expect(record).toMatchObject({ repoPath: repo, base: 'HEAD', nodes: [], edges: [], ops: [], entries: [], files: [] })
})

test('assigns layers to changed files, and lists those without code', () => {
  const repo = scratchRepo({
    'src/old.ts': 'export const a = 1\nexport const b = 2\n',
    'handlers/gone.ts': 'export const gone = true\n',
    'README.md': 'Shop\n',
    'yarn.lock': 'a@1\n',
  })
  runGit(repo, 'mv', 'src/old.ts', 'src/new.ts')
  runGit(repo, 'rm', '-q', 'handlers/gone.ts')
  writeFiles(repo, {
    'README.md': 'Depot\n',
    'src/new.test.ts': 'test()\n',
    'dist/out.js': 'x\n',
    'logo.bin': 'a\0b',
    'yarn.lock': 'a@2\n',
  })
  const steps: AnalysisProgress[] = []
  const { files, nodes, summary } = analyze(repo, { atlas: null, onProgress: (progress) => steps.push(progress) })
  expect(files.map(({ path, oldPath, status, layer }) => [path, oldPath, status, layer])).toEqual([
    ['README.md', undefined, 'modified', 'docs'],
    ['handlers/gone.ts', undefined, 'deleted', 'other'],
    ['src/new.ts', 'src/old.ts', 'renamed', 'other'],
    ['src/new.test.ts', undefined, 'added', 'test'],
    ['yarn.lock', undefined, 'modified', 'other'],
    ['logo.bin', undefined, 'added', 'other'],
  ])
  expect(nodes.map(({ id }) => id)).toEqual(['file:handlers/gone.ts', 'file:src/new.ts'])
  expect(summary).toMatchObject({ filesChanged: 6, tests: 1, linesAdded: 3, linesRemoved: 3 })
  expect(steps.slice(0, 4)).toEqual([1, 2, 3, 4].map((done) => ({ step: 0, done, total: 4 })))
})

test('reads code in folders with the names of build output, and only counts the new files of a build', () => {
  const repo = scratchRepo({
    'src/build/deploy.ts': 'export const deploy = () => {}\n',
    'build/release.js': 'release()\n',
    'build/bundle.js': '"use strict";\n',
    'dist/index.js': 'a()\n',
    'build/gone.py': 'publish()\n',
    'src/dist/publish.ts': 'publish()\n',
  })
  writeFiles(repo, {
    'src/build/deploy.ts': "export const deploy = () => fetch('https://example.com')\n",
    'build/release.js': 'release({ force: true })\n',
    'build/bundle.js': '"use strict";\nObject.defineProperty(exports, "__esModule", { value: true });\n',
    'build/new.js': 'next()\n',
    'src/dist/publish.ts': 'publish(2)\n',
    'dist/index.js': 'b()\n',
    'web/dist/a.js': 'a()\n',
    'web/dist/logo.png': 'a\0',
    'web/build/release.ts': 'release()\n',
    'web/coverage/index.html': '<p>\n',
    'web/coverage/sorter.js': 'sort()\n',
    'tools/build/run.py': 'run()\n',
    'node_modules/a/index.ts': 'a()\n',
  })
  runGit(repo, 'rm', '-q', 'build/gone.py')
  const { files, unlisted, nodes } = analyze(repo, { atlas: null })
  const code = [
    'build/gone.py',
    'build/release.js',
    'src/build/deploy.ts',
    'src/dist/publish.ts',
    'build/new.js',
    'tools/build/run.py',
    'web/build/release.ts',
  ]
  expect(files.map(({ path, unread }) => (unread ? [path] : path))).toEqual([
    ...code,
    ['build/bundle.js'],
    ['dist/index.js'],
  ])
  expect(nodes.flatMap((node) => (node.type === 'file' ? node.file : []))).toEqual(code)
  expect(unlisted).toEqual({ node_modules: 1, 'web/coverage': 2, 'web/dist': 2 })
})

test('truncates the diff of a rewritten lock file, but not those of small files after it', () => {
  const repo = scratchRepo({ 'Cargo.lock': 'a 1\n', 'dist/out.js': 'a()\n' })
  writeFiles(repo, { 'Cargo.lock': 'a 2\n'.repeat(9000), 'dist/out.js': 'b()\n' })
  const [lock, output] = analyze(repo, { atlas: null }).files
  expect(lock).toMatchObject({ added: 9000, removed: 1, cut: true })
  expect([lock, output].map((file) => file?.hunks[0]?.lines.length)).toEqual([4998, 2])
})

test('shows what a change adds, writes and may break', () => {
  const repo = scratchRepo({
    '.quillmap.json': JSON.stringify({
      services: { registry: 'src/services.ts' },
      sinks: [{ match: '(\\w+)Ledger\\.(\\w+)\\(', target: 'table:$1', verb: 'auto' }],
    }),
    'src/http.ts': "export const load = () => fetch('https://a.example.com')\n",
    'src/names.ts': 'export function gone() {}\n\nexport function tidy(id: string) {\n  return id\n}\n',
    'src/menu.ts': "import { gone } from './names'\n\nexport const menu = () => gone()\n",
    'src/nightly.ts':
      "import { Worker } from 'bullmq'\nimport { tidy } from './names'\n\nnew Worker('nightly', async (job) => {\n  tidy(job.id)\n})\n",
    'src/services.ts': "import { Billing } from './billing'\n\nexport interface Services {\n  billing: Billing;\n}\n",
    'src/billing.ts': `export class Billing {\n  async close() {\n${['orders', 'lines', 'bills', 'stock']
      .map((table) => `    await db.query('UPDATE ${table} SET open = false')\n`)
      .join('')}  }\n}\n`,
  })
  writeFiles(repo, {
    'src/names.ts': 'export function tidy(id: string) {\n  return id.trim()\n}\n',
    'src/close.ts': `import axios from 'axios'

export async function close(services: Services) {
  await services.billing.close()
  await orderLedger.insertOne({})
  await axios.get('https://b.example.com')
}
`,
  })
  const { nodes, entries, impacted, patterns, summary, storyline } = analyze(repo)
  expect(nodes.map(({ id, label, col }) => [id, label, col])).toEqual([
    ['file:src/names.ts', 'names.ts', 3],
    ['file:src/close.ts', 'close.ts', 3],
    ['file:src/billing.ts', 'services.billing', 3],
    ['sink:group:billing', '4 tables', 5],
    ['file:src/menu.ts', 'menu.ts', 3],
    ['file:src/nightly.ts', 'nightly.ts', 2],
    ['op:Job nightly', 'nightly', 1],
    ['sink:table:order', 'order', 5],
    ['sink:http:b.example.com', 'b.example.com', 5],
  ])
  expect(entries.map(({ change }) => change)).toEqual(['behaviour changed via tidy()'])
  expect(impacted.map(({ file, impact }) => [file, impact.kind])).toEqual([
    ['src/menu.ts', 'breaks'],
    ['src/nightly.ts', 'affected'],
  ])
  expect(patterns.map(({ title }) => title)).toEqual(['New outbound http: axios'])
  expect(summary).toMatchObject({ writes: 1, tablesWritten: 1, external: 1, viaServices: 1, indirectWrites: 4 })
  expect(storyline).toEqual({
    entries: ['Job nightly'],
    tiers: { 'src/names.ts': 'supporting', 'src/close.ts': 'core' },
  })

  writeFiles(repo, { '.quillmap.json': '{"sinks":[{"match":"("}]}' })
  expect(() => analyze(repo)).toThrow(/^Invalid regular expression: .*Unterminated group$/)
})

// Guards against quadratic run time: each of these files would take minutes.
test.each([
  ['blank lines', 'a.py', 'import celery\n', '\n'],
  ['blank lines', 'a.ts', "import { Worker } from 'bullmq'\n", ' \n'],
  ['comments', 'a.ts', '', '//\n'],
  ['unclosed classes', 'a.py', '', 'class A(\n'],
  ['unclosed routes', 'a.py', 'app = FastAPI()\n', '@app.get(\n'],
  ['unclosed imports', 'a.py', '', 'from a import (\n'],
  ['unclosed queues', 'a.ts', "import { Processor } from '@nestjs/bullmq'\n", '@Processor({\n'],
  ['unclosed imports', 'a.go', 'package a\n', 'import (\n'],
  ['unclosed errors', 'a.go', 'package a\n', 'fmt.Errorf('],
  ['unclosed types', 'a.graphql', '', 'type Query '],
  ['unclosed tables', 'a.sql', '', 'CREATE TABLE a(\n'],
  ['chained members', 'a.go', 'package a\n\nfunc F() {\n', 'a.'],
  ['bundled code', 'a.js', '', "a.select(b);var c='"],
  ['unclosed types', 'a.ts', "import { Worker } from 'bullmq'\n", 'new Worker<'],
  ['unclosed calls', 'a.ts', 'const app = express()\n', 'a.get<'],
  ['blank lines after a word', 'a.ts', 'const sql = `UPDATE', ' \n'],
  ['blank lines after a word', 'a.js', 'return', ' \n'],
])('quickly reads a file full of %s: %s', (_, path, start, piece) => {
  const repo = scratchRepo({ [path]: start })
  writeFiles(repo, { [path]: start + piece.repeat(300_000 / piece.length) })
  const atlas = scan(repo)
  expect(analyze(repo, { atlas }).files).toHaveLength(1)
  runGit(repo, 'commit', '--quiet', '--all', '--message', 'Next')
  expect(scan(repo).files.total).toBe(1)
})

test('links changed files by their code, not by their types', () => {
  const repo = scratchRepo({ 'README.md': 'Shop\n' })
  writeFiles(repo, {
    'src/types.ts': 'export interface Order { id: string }\n',
    'src/role.ts': "export const Role = z.enum(['admin'])\nexport type Role = z.infer<typeof Role>\n",
    'src/total.ts': 'export type Total = number\nexport default (order) => order.total\n',
    'src/index.ts': "export * from './types'\n",
    'src/orders.ts': [
      "import { Order } from './index'",
      "import { Role } from './role'",
      "import total, { type Total } from './total'",
      'export const place = (order: Order, role: Role): Total => total(order)',
    ].join('\n'),
    'src/mail.ts': [
      "import type { Order } from './types'",
      "import { type place } from './orders'",
      'export const send = (order: Order, done: typeof place) => {}',
    ].join('\n'),
    'go.mod': 'module shop\n',
    'order.go': 'package shop\n\ntype Order struct {\n\tTotal int\n}\n',
    'total.go': 'package shop\n\nfunc Total(order *Order) int {\n\treturn order.Total\n}\n',
    'place.go': 'package shop\n\nfunc Place() *Order {\n\treturn &Order{Total: 1}\n}\n',
  })
  const { edges } = analyze(repo, { atlas: null })
  const from = (file: string) => edges.flatMap((edge) => (edge.from === `file:${file}` ? edge.to : []))
  expect(from('src/orders.ts')).toEqual(['file:src/role.ts', 'file:src/total.ts'])
  expect(from('src/mail.ts')).toEqual([])
  expect(from('total.go')).toEqual([])
  expect(from('place.go')).toEqual(['file:order.go'])
})

test('links no files that are imported without being used', () => {
  const repo = scratchRepo({ 'README.md': 'Shop\n' })
  writeFiles(repo, {
    'shop/mails.py': 'def send():\n    pass\n',
    'shop/stock.py': 'def take():\n    pass\n',
    'shop/rates.py': 'class Rate:\n    pass\nclass Vat:\n    pass\nclass Net:\n    pass\nregister(Rate)\n',
    'shop/types.py': 'class Order:\n    pass\n',
    'shop/signals.py': '@receiver(saved)\ndef log():\n    pass\n',
    'shop/models.py': 'class Cart(Base):\n    pass\n',
    'shop/orders.py': [
      'from shop import mails, stock',
      'from shop import rates, signals',
      'from shop.models import Cart  # noqa: F401',
      'if TYPE_CHECKING:',
      '    from shop.types import Order',
      'def place(order: Order):',
      "    '''Doesn't send mails.'''",
      '    # mails.send()',
      "    log(f'{stock.take()}')",
    ].join('\n'),
    'src/styles.ts': 'inject()\n',
    'src/cart.ts': 'export const cart = () => {}\n',
    'src/order-list.vue': '<template><p /></template>\n',
    'src/Shop.vue': [
      '<template><order-list /></template>',
      '<script setup>',
      "import OrderList from './order-list.vue'",
      "import { cart } from './cart'",
      "import './styles'",
      '</script>',
    ].join('\n'),
  })
  const { edges } = analyze(repo, { atlas: null })
  expect(edges.map(({ from, to }) => `${from} ${to}`)).toEqual([
    'file:shop/orders.py file:shop/stock.py',
    'file:shop/orders.py file:shop/signals.py',
    'file:shop/orders.py file:shop/models.py',
    'file:src/Shop.vue file:src/order-list.vue',
    'file:src/Shop.vue file:src/styles.ts',
  ])
})

test('knows the calls of functions that are imported by default', () => {
  const repo = scratchRepo({ 'README.md': 'Shop\n' })
  writeFiles(repo, {
    'src/cart.tsx': 'function Cart() {\n  return null\n}\nexport function other() {}\nexport default Cart\n',
    'src/shop.tsx': "import Cart from './cart'\n\nexport function Shop() {\n  return <Cart />\n}\n",
  })
  expect(analyze(repo, { atlas: null }).edges.map(({ calls }) => calls)).toEqual([[{ from: 'Shop', to: 'Cart' }]])
})

test('reads a file again that was edited during an analysis', () => {
  const repo = scratchRepo({ 'src/pay.ts': 'export const pay = (sum: number) => sum\n', 'src/services/cart.ts': '' })
  writeFiles(repo, {
    'src/pay.ts': 'export const pay = (sum: number) => sum + 1\n',
    'src/services/cart.ts': "import { pay } from '../pay'\n\nexport const close = () => pay(2)\n",
  })
  const edit = ({ step, done, total }: AnalysisProgress) => {
    if (step > 0 || done < total) return
    writeFiles(repo, { 'src/services/cart.ts': 'export const close = () => {}\n' })
    // Results are only cached once the file hasn't changed for a moment.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 150)
  }
  expect(analyze(repo, { atlas: null, onProgress: edit }).edges).toHaveLength(1)
  expect(analyze(repo, { atlas: null }).edges).toEqual([])
})
