import { expect, test } from 'vitest'
import type { Atlas, AtlasTable } from '../../../common/records/atlas.ts'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'

function table(name: string, writers: number): AtlasTable {
  const use = (at: number) => ({ file: `src/${name}/write${at}.ts`, line: 3, verbs: ['INSERT'] })
  return {
    key: name,
    name,
    sources: [{ source: 'SQL migration', file: `migrations/${name}.sql`, line: 3 }],
    fields: ['id'],
    readers: [],
    writers: Array.from({ length: writers }, (_, at) => use(at)),
  }
}

const convention = { id: 'log', label: 'Logging', total: 4, established: 'logger', mixed: false }
const rule = { file: 'AGENTS.md', line: 7, section: 'Code', text: 'Log with the logger' }

const ATLAS: Atlas = {
  version: 5,
  reader: 'scan.ts',
  repo: 'acme-shop',
  head: 'abc',
  scannedAt: '2026-01-05T10:00:00Z',
  ms: 1234,
  files: { total: 12, scanned: 12, code: 9 },
  languages: [{ name: 'TypeScript', files: 9 }],
  stack: [{ name: 'Express', kind: 'framework', evidence: 'package.json' }],
  tables: [table('orders', 2), ...'abcdefgh'.split('').map((name) => table(`${name}_log`, 1)), table('carts', 3)],
  dataAccess: null,
  effects: [],
  layers: [],
  graphql: { queries: [], mutations: [], subscriptions: [], types: 0, files: [] },
  conventions: [
    {
      ...convention,
      variants: [{ id: 'logger', label: 'logger', count: 4, files: 2, examples: ['src/lib/log.ts'] }],
      rules: [{ ...rule, stance: 'prefers', concern: 'Logging' }],
    },
  ],
  rules: [rule],
  ruleFiles: ['AGENTS.md'],
  profileSource: null,
  suggestedProfile: { reasons: ['It has its own queue'], profile: {} },
}

test('searches, sorts and opens the content of the Codebase page', async () => {
  const lines = Array.from({ length: 40 }, (_, at) => `line ${at + 1}`)
  const { page, answers } = await playEngine([], { answers: { '/api/atlas': ATLAS, '/api/repo-source': { lines } } })
  const cards = page.locator('#atlasView [data-cb]')
  const tables = () => page.locator('[data-table] code').allInnerTexts()
  const titles = () => page.locator('#atlasView .cbhead').allInnerTexts()
  await page.getByText('Scanned 12 files in 1.2s').waitFor()

  expect((await tables()).slice(0, 3)).toEqual(['carts', 'orders', 'a_log'])
  await page.getByRole('button', { name: 'Written by ↓' }).click()
  expect(await tables()).toHaveLength(8)
  await page.getByRole('button', { name: 'Table', exact: true }).click()
  expect((await tables())[0]).toBe('a_log')
  // The steps lead to the suggestion, stack, rules, conventions and tables.
  for (const key of ['j', 'j', 'j', 'j', 'j', 'Enter']) await page.keyboard.press(key)
  expect(await tables()).toHaveLength(10)

  await page.keyboard.press('Meta+f')
  await page.keyboard.type('orders/WRITE')
  expect(await titles()).toEqual([expect.stringMatching(/^Tables\s+1 match$/)])
  expect(await page.locator('[data-table]').innerText()).toContain('via write0.ts')
  await page.keyboard.type('?')
  await page.getByText('Nothing in this codebase matches “orders/WRITE?”.').waitFor()
  expect(await cards.count()).toBe(0)
  await page.keyboard.press('Escape')
  expect(await cards.count()).toBe(6)

  await page.locator('[data-table=orders]').click()
  await page.getByRole('button', { name: 'migrations/orders.sql:3' }).click()
  const source = page.locator('.cbsource > div')
  await source.first().waitFor()
  expect(await source.count()).toBe(18)
  expect(await page.locator('.cbsource .target').innerText()).toContain('line 3')
  await page.keyboard.press('Escape')
  expect(await source.count()).toBe(0)

  answers['/api/profile'] = { error: 'Unknown repository.' }
  await page.getByRole('button', { name: 'Use this profile' }).click()
  await page.getByText('Unknown repository.').waitFor()
})

test('shows why there is no atlas, and scans the project again', async () => {
  const { page, answers, asked, tell } = await playEngine([])
  await page.getByText('Not played').waitFor()
  await page.keyboard.press('Meta+f')
  answers['/api/atlas'] = ATLAS
  await page.locator('#atlasView').getByRole('button', { name: 'Rescan' }).click()
  await expect.poll(() => asked).toContain('POST /api/rescan')
  await tell('atlas', { repo: '/code/acme-shop' })
  await page.getByText('Scanned 12 files').waitFor()
})

test("doesn't link files in an exported Codebase page", async () => {
  const page = await openSavedPage({ workspace: true, sessions: [], atlas: ATLAS })
  await page.locator('[data-table=orders]').click()
  await page.locator('#cbsheet').getByText('migrations/orders.sql:3').waitFor()
  expect(await page.locator('[data-peek]').count()).toBe(0)
})
