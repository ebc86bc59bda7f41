import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../analyze.ts'
import { patternTitle, shortName } from './titles.ts'

scratchHome()

const calls = (call: string, times: number) => `${Array(times).fill(`${call}(url)`).join('\n')}\n`

test('compares the change with the habits of the repository', () => {
  const repo = scratchRepo({
    'src/a.ts': calls('fetch', 4),
    'src/b.ts': calls('fetch', 4),
    'src/http.ts': `${calls('got', 1)}nanoid()\nnanoid()\n`,
    'src/ids.ts': 'randomUUID()\nrandomUUID()\n',
    'src/changed.ts': 'let a = 1\n',
  })
  writeFiles(repo, {
    // Uncommitted code doesn't count as a habit.
    'src/a.ts': `${calls('fetch', 4)}axios(url)\n`,
    'src/changed.ts': 'fetch(a)\ngot(a)\nnanoid()\nmoment()\n// axios(a)\n',
    'src/b.test.ts': 'axios(a)\n',
  })
  const { patterns, nodes, summary } = analyze(repo)
  expect(patterns.map(({ verdict, title, note }) => [verdict, title, note])).toEqual([
    ['follows', 'Outbound HTTP: fetch', 'Matches the existing fetch() pattern (8× in 2 files).'],
    ['new', 'New outbound http: axios', 'Repo uses fetch() (8×); this change introduces axios.'],
    ['rare', 'Unusual outbound http: got', 'got is uncommon here (1× vs fetch() 8×).'],
    [
      'rare',
      'Unusual id generation: nanoid',
      'cuid / nanoid is only used inside src/http.ts today (a wrapper?); this change uses it directly.',
    ],
    ['first', 'First use of moment', 'First use of dates in this repo.'],
  ])
  expect(patterns[1]).toMatchObject({
    id: 'http:axios',
    locations: [{ file: 'src/a.ts', line: 5, code: 'axios(url)' }],
    baseline: [
      { label: 'fetch()', count: 8, examples: ['src/a.ts', 'src/b.ts'] },
      { label: 'got', count: 1, examples: ['src/http.ts'] },
    ],
  })
  expect(nodes.flatMap((node) => (node.type === 'file' ? [node.flags] : []))).toEqual([
    ['http:axios'],
    ['http:got', 'ids:cuid', 'dates:moment'],
  ])
  expect(summary).toMatchObject({ newPatterns: 1, rarePatterns: 2 })

  // The module that wraps `got` may use more of it.
  writeFiles(repo, {
    'src/a.ts': calls('fetch', 4),
    'src/changed.ts': 'let a = 1\n',
    'src/http.ts': `${calls('got', 2)}nanoid()\nnanoid()\n`,
  })
  expect(analyze(repo).patterns.map(({ verdict, variant }) => `${verdict} ${variant}`)).toEqual(['follows got'])
})

test("doesn't call a way unusual if the change replaces the usual one with it", () => {
  const repo = scratchRepo({ 'src/a.ts': calls('axios', 4), 'src/b.ts': calls('axios', 2) })
  writeFiles(repo, { 'src/a.ts': calls('fetch', 4) })
  expect(analyze(repo).patterns).toEqual([])
  writeFiles(repo, { 'src/a.ts': calls('axios', 4), 'src/b.ts': calls('fetch', 2) })
  expect(analyze(repo).patterns.map(({ verdict }) => verdict)).toEqual(['new'])
})

test("doesn't call a way the first one if others are only counted", () => {
  const repo = scratchRepo({
    'shop/forms.py': 'class OrderForm(forms.ModelForm):\n    pass\n',
    'shop/api.py': 'a = 1\n',
  })
  writeFiles(repo, { 'shop/api.py': 'from pydantic import BaseModel\n\nclass Order(BaseModel):\n    pass\n' })
  expect(analyze(repo).patterns).toEqual([])
})

test('compares code with its own package, and leaves out moved code', () => {
  const repo = scratchRepo({
    'server/package.json': '{}',
    'server/a.ts': `${'logger.info(a)\n'.repeat(9)}export const newId = () => nanoid()\n`,
    'web/package.json': '{}',
    'web/a.ts': 'console.log(a)\n',
    'web/b.ts': 'a\n',
    // It uses neither.
    'tools/package.json': '{}',
    'tools/a.ts': '',
  })
  writeFiles(repo, {
    'tools/a.ts': 'console.log(a)\n',
    'server/a.ts': 'logger.info(a)\n'.repeat(9),
    'server/new-id.ts': 'export const newId = () => nanoid()\n',
    'web/b.ts': 'console.log(b)\n',
  })
  const judged = () =>
    analyze(repo).patterns.flatMap(({ verdict, variant, concern }) =>
      concern === 'File naming' ? [] : `${verdict} ${variant}`,
    )
  expect(judged()).toEqual(['follows console.*', 'follows cuid / nanoid'])
  writeFiles(repo, { 'server/b.ts': 'console.log(b)\n' })
  expect(judged()[0]).toBe('rare console.*')
})

test("doesn't call it unusual if a file continues or edits what it did before", () => {
  const logs = 'logger.info(a)\n'.repeat(30)
  const repo = scratchRepo({
    'src/a.ts': logs,
    'src/b.ts': 'console.log(a)\n',
    'src/c.ts': `${logs}console.log(a)\n`,
    'scripts/d.ts': '',
  })
  const unusual = (files: Record<string, string>) => {
    writeFiles(repo, { 'src/b.ts': 'console.log(a)\n', 'src/c.ts': `${logs}console.log(a)\n`, ...files })
    return analyze(repo).patterns.flatMap(({ verdict, locations }) =>
      verdict === 'follows' ? [] : locations.map(({ code }) => code),
    )
  }
  expect(unusual({ 'src/b.ts': 'console.log(a)\nconsole.log(b)\n' })).toEqual([])
  expect(unusual({ 'src/c.ts': `${logs}console.log('The total', a)\n` })).toEqual([])
  expect(unusual({ 'src/c.ts': `${logs}console.log(b)\nconsole.log(c)\n` })).toEqual(['console.log(c)'])
  expect(unusual({ 'scripts/d.ts': 'await fetch(a)\nconsole.log(a)\n' })).toEqual([])
})

test("doesn't call it the first one if other code has the settings module, or logs in another language", () => {
  const titles = (files: Record<string, string>) => {
    const repo = scratchRepo({ 'src/a.ts': '', ...files })
    writeFiles(repo, { 'src/a.ts': "import config from './config'\n\nrun(config.port)\n", 'a.py': 'logger.info(a)\n' })
    return analyze(repo).patterns.map(({ title }) => title)
  }
  expect(titles({ 'a.py': '' })).toEqual(['First use of config module', 'First use of logger.*'])
  const known = { 'src/config.ts': 'export default { port: 1 }\n', 'src/b.ts': 'logger.info(a)\n' }
  expect(titles({ 'a.py': '', ...known })).toEqual([])
})

test('knows the methods of a library only if the repository has it', () => {
  const variants = (manifest: string) => {
    const repo = scratchRepo({ 'package.json': manifest, 'src/a.ts': '' })
    writeFiles(repo, { 'src/a.ts': 'await Order.findOrCreate({ id })\n' })
    return analyze(repo).patterns.map(({ variant }) => variant)
  }
  expect(variants('{ "dependencies": { "sails": "1.0.0" } }')).toEqual([])
  expect(variants('{ "dependencies": { "sequelize": "6.0.0" } }')).toEqual(['Sequelize models'])
})

test('accepts what the repository or the folder often does, although most code differs', () => {
  const unusual = (files: Record<string, string>, path = 'src/sync/new.ts') => {
    const repo = scratchRepo({ 'src/a.ts': calls('fetch', 300), ...files })
    writeFiles(repo, { [path]: 'got(a)\n' })
    return analyze(repo).patterns.some(({ verdict, variant }) => verdict === 'rare' && variant === 'got')
  }
  expect(unusual({ 'src/b.ts': calls('got', 9), 'src/sync/b.ts': '' })).toBe(true)
  expect(unusual({ 'src/b.ts': calls('got', 60) })).toBe(false)
  expect(unusual({ 'src/sync/b.ts': calls('got', 9) })).toBe(false)
  expect(unusual({ 'src/b.ts': calls('got', 9) }, 'bench/new.ts')).toBe(false)
})

test('checks the habits of a language in components, but not in schemas and generated code', () => {
  const schema = 'model A {\n  id String @default(cuid())\n}\n'
  const repo = scratchRepo({ 'schema.prisma': schema, 'App.vue': '<script>\n</script>\n' })
  writeFiles(repo, { 'schema.prisma': schema + schema, 'App.vue': '<script>\naxios(a)\n</script>\n' })
  expect(analyze(repo).patterns.map(({ title }) => title)).toEqual(['First use of axios'])
  writeFiles(repo, { 'schema.prisma': schema, 'App.vue': '<script>\n// @generated\naxios(a)\n</script>\n' })
  expect(analyze(repo).patterns).toEqual([])
})

test('prefers written rules to habits, each in its own folder', () => {
  const repo = scratchRepo({
    'src/a.ts': `${calls('fetch', 4)}console.log(1)\nconsole.log(2)\nlogger.info(1)\n`,
    'src/c.ts': calls('fetch', 1),
    'AGENTS.md': "- Log with `logger`, don't use `console.log`.\n- Never add barrel files.\n",
    '.github/copilot-instructions.md': '- Use raw SQL only when the ORM cannot express the query.\n',
    'packages/api/AGENTS.md': '- Always prefer the shared httpClient.\n',
    'packages/api/x.ts': '',
  })
  writeFiles(repo, {
    'src/b.ts': "fetch(a)\nconsole.log(a)\npool.query('SELECT 1')\n",
    'src/index.ts': "// All of it.\nexport * from './a'\n",
  })
  const judged = () => analyze(repo).patterns.map(({ verdict, title }) => `${verdict}: ${title}`)
  expect(judged()).toEqual([
    'follows: Outbound HTTP: fetch',
    'check: raw SQL instead of ORM client',
    'violates: console.* where AGENTS.md forbids it',
    'violates: barrel file where AGENTS.md forbids it',
  ])
  writeFiles(repo, { 'packages/api/x.ts': 'fetch(a)\n' })
  expect(judged()[0]).toBe('violates: fetch instead of shared httpClient')
})

test('leaves code with other purposes to the written rules', () => {
  const titles = (rules: string) => {
    const repo = scratchRepo({
      'src/a.ts': `${'throw new AppError(a)\n'.repeat(9)}${'logger.info(a)\n'.repeat(9)}`,
      'src/c.tsx': '',
      'a.min.js': '',
      'src/scripts/a.ts': '',
      'a.go': `package orders\n${'fmt.Errorf("x: %w", err)\n'.repeat(9)}`,
      'a.py': 'print(a)\n'.repeat(9),
      'AGENTS.md': rules,
    })
    writeFiles(repo, {
      'src/a.ts': 'throw new Error(a)\n',
      'src/c.tsx': 'console.error(a)\n',
      'src/scripts/a.ts': 'console.log(a)\n',
      'a.go': 'package orders\nreturn err\n',
      // Better than what the repository does.
      'a.py': 'logger.info(a)\n',
      'a.min.js': 'axios(a)\n',
    })
    return analyze(repo).patterns.map(({ title }) => title)
  }
  expect(titles('')).toEqual([])
  expect(titles("- Don't use `console.log`.\n- Throw our own error classes.\n")).toEqual([
    'console.* where AGENTS.md forbids it',
  ])
})

test('reports new packages, new folders and file names, but no packages that the repository uses', () => {
  const manifest = (version: string, more: string) =>
    `{\n  "version": "${version}",\n  "engines": {\n    "node": "${version}"\n  },\n  "dependencies": {\n    "zod": "${version}"${more}\n  }\n}\n`
  const repo = scratchRepo({
    'package.json': manifest('1.0.0', ''),
    'packages/ui/package.json': manifest('1.0.0', ',\n    "react": "^18"'),
    ...Object.fromEntries(['a', 'b', 'c'].map((name) => [`src/orders/${name}.service.ts`, ''])),
    'src/orders/index.ts': '',
  })
  writeFiles(repo, {
    'package.json': manifest('2.0.0', ',\n    "lodash": "^4.17.21",\n    "react": "^19.2.7"'),
    'src/orders/refund.ts': 'a\n',
    'src/orders/sale.service.ts': 'a\n',
    'src/refunds/a.ts': 'a\n',
    'tools/a.ts': 'a\n',
  })
  expect(analyze(repo).patterns.map(({ verdict, note }) => `${verdict}: ${note}`)).toEqual([
    'new: New dependency lodash added to package.json.',
    "new: Siblings in src/orders/ are named *.service.ts (3/4); refund.ts isn't.",
    'follows: Follows the *.service.ts naming in src/orders/.',
    'follows: New folder next to 1 existing one in src/.',
    'new: New directory tools/ (no existing files there).',
  ])
})

test('recognizes new applications of a Django project', () => {
  const repo = scratchRepo(Object.fromEntries(['carts', 'orders', 'stock'].map((name) => [`${name}/urls.py`, ''])))
  writeFiles(repo, { 'api/urls.py': '', 'api/routes/order.py': '' })
  expect(analyze(repo).patterns.map(({ verdict, note }) => `${verdict}: ${note}`)).toEqual([
    'follows: New folder, like 3 others with urls.py.',
    'follows: New folder, like 3 others with urls.py.',
  ])
})

test('recognizes folders and barrel files that the repository has many of', () => {
  const judged = (...features: string[]) => {
    const files = features.flatMap((name) => [`src/${name}/index.ts`, `src/${name}/types/${name}.ts`])
    const repo = scratchRepo(Object.fromEntries(['src/returns/page.ts', ...files].map((path) => [path, ''])))
    writeFiles(repo, {
      'src/returns/index.ts': "export * from './page'\n",
      'src/returns/types/item.ts': '',
      'src/shops/dtos/shop.ts': '',
    })
    return analyze(repo).patterns.map(({ verdict, note }) => `${verdict}: ${note}`)
  }
  const barrel = 'src/returns/index.ts only re-exports other files (a barrel file).'
  expect(judged('orders', 'carts', 'stock')).toEqual([
    `follows: ${barrel}`,
    'follows: New folder, like 3 others named types/.',
    'follows: New folder next to 4 existing ones in src/.',
  ])
  expect(judged('orders')).toEqual([
    `new: ${barrel}`,
    'new: New directory src/returns/types/ (no existing files there).',
    'follows: New folder next to 2 existing ones in src/.',
  ])
  const elsewhere = Array.from({ length: 10 }, (_, at) => `features/${at}`)
  expect(judged(...elsewhere)[0]).toBe(`follows: ${barrel}`)
})

test('counts the habits in components, and knows files that belong together', () => {
  const repo = scratchRepo({
    'src/dates.ts': 'dayjs()\n',
    'src/Page.vue': '<script>\ndayjs()\n</script>\n',
    'db/1_orders.up.sql': 'CREATE TABLE orders (id int);\n',
  })
  writeFiles(repo, {
    'src/Other.vue': '<script>\ndayjs()\n</script>\n',
    'db/2_carts.up.sql': 'CREATE TABLE carts (id int);\n',
    'db/2_carts.down.sql': 'DROP TABLE carts;\n',
  })
  expect(analyze(repo).patterns.map(({ verdict, note }) => `${verdict}: ${note}`)).toEqual([
    'follows: Matches the existing dayjs pattern (2× in 2 files).',
    'follows: Follows the *.up.sql naming in db/.',
  ])
})

test.each([
  ['fetch()', '', 'fetch'],
  ['uuid / randomUUID', 'const id = randomUUID()', 'randomUUID'],
  ['uuid / randomUUID', '', 'uuid'],
  ['Zod sql.type / sql.typeAlias', 'sql.typeAlias`x`', 'sql.typeAlias'],
  ['github.com/pkg/errors', '', '…/github.com/pkg/errors'],
  ['src/features/orders/refunds/', '', '…/orders/refunds'],
  ['web/app/(shop)/[id]/', '', '…/web/app/(shop)/[id]'],
  ['ORM client (prisma.*)', '', 'ORM client'],
  ['a label that goes on and on', '', 'a label that goes on an…'],
])('shortens the label %s', (label, code, short) => {
  expect(shortName(label, [code])).toBe(short)
})

test('limits the length of titles', () => {
  const finding = {
    id: '',
    concern: 'Errors that clients get to see from us',
    variant: 'custom error classes',
    note: '',
  }
  const title = patternTitle({ ...finding, verdict: 'new', locations: [], baseline: [] })
  expect(title).toHaveLength(60)
})

test('reports lock files that get packages from a new registry', () => {
  const npm = (name: string, host = 'registry.npmjs.org') =>
    `    "node_modules/${name}": {\n      "resolved": "https://${host}/${name}/-/${name}-1.0.0.tgz",\n      "funding": { "url": "https://${name}.example" }\n    },\n`
  const far = (text: string) => `${text}${'\n'.repeat(9)}`
  const repo = scratchRepo({
    'package-lock.json': npm('a'),
    'own/package-lock.json': far(npm('a', 'npm.acme.example')),
    'uv.lock': 'source = { registry = "https://pypi.org/simple" }\n',
    '.npmrc': '@tools:registry=https://npm.tools.example\n',
  })
  writeFiles(repo, {
    'package-lock.json': npm('a', 'npm.evil.example') + npm('b', 'npm.evil.example'),
    'own/package-lock.json': far(npm('a', 'npm.acme.example')) + npm('b', 'npm.acme.example'),
    'uv.lock': 'source = { registry = "https://user:x@pypi.evil.example/simple" }\n',
    'new/package-lock.json':
      npm('a', 'npm.acme.example') + npm('b', 'npm.tools.example') + npm('c', 'npm.evil.example'),
    'yarn.lock': 'a@1:\n  resolved "https://registry.yarnpkg.com/a/-/a-1.0.0.tgz#aa"\n',
  })
  expect(
    analyze(repo, { atlas: null }).patterns.map(({ verdict, title, locations: [at] }) => [
      verdict,
      title,
      at?.file,
      at?.line,
    ]),
  ).toEqual([
    ['check', 'npm.evil.example instead of registry.npmjs.org', 'package-lock.json', 2],
    ['check', 'pypi.evil.example instead of pypi.org', 'uv.lock', 1],
  ])
})
