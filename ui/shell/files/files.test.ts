import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const sample = sampleChange()

function changeOf(paths: string[]) {
  return { ...sample, version: 1, nodes: [], edges: [], files: paths.map((path) => ({ ...sample.files[4]!, path })) }
}

/** Enough files that some folders are closed at first. */
const many = [
  ...Array.from({ length: 39 }, (_, at) => `src/core/f${at}.ts`),
  'src/core/deep/deeper/x.ts',
  'src/core/deep/y.ts',
  'src/jobs/nightly/report/z.ts',
  'src/jobs/nightly/w.ts',
  'src/jobs/v.ts',
  'README.md',
  'yarn.lock',
]

test('opens the first levels of a large tree and folders with comments, and folds them by mouse and keyboard', async () => {
  const createdAt = '2026-01-05T10:00:00Z'
  const comment: Partial<Comment> = { id: 'c', text: 'Why?', status: 'open', createdAt, target: { file: many[41]! } }
  const unchanged = {
    ...sample.nodes.find((node) => node.id === 'file:src/handlers/placeOrder.ts')!,
    file: 'lib/db/q.ts',
  }
  const { page } = await playEngine([workItem('a')], {
    answers: { '/api/analysis': { ...changeOf(many), nodes: [unchanged] }, '/api/comments': [comment] },
  })
  const tree = page.locator('#ftree')
  const open = () =>
    tree.locator('[aria-expanded=true]').evaluateAll((rows) => rows.map((row) => (row as HTMLElement).title))
  await tree.getByText('README.md').waitFor()
  expect(await open()).toEqual(['src', 'src/core', 'src/jobs', 'src/jobs/nightly', 'src/jobs/nightly/report'])
  expect(await tree.getByText('Generated · 1').getAttribute('class')).toBeTruthy()

  await tree.locator('[data-tdir="src/core"]').click()
  await tree.locator('[data-tdir="src/core"]').click({ modifiers: ['Alt'] })
  expect(await open()).toContain('src/core/deep/deeper')

  const choose = async (option: string) => {
    await page.getByRole('button', { name: 'Files options' }).click()
    await page.locator('#filesMenu').getByText(option).click()
  }
  await choose('Show pass-through files')
  await choose('Expand all')
  expect(await tree.locator('[aria-expanded=false]').count()).toBe(0)
  expect(await open()).toContain('lib/db')
  await choose('Show pass-through files')
  await choose('Collapse all')
  expect(await open()).toEqual([])
  await tree.focus()
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('j')
  await page.keyboard.press('ArrowRight')
  expect(await open()).toEqual(['src', 'src/core'])
  expect(await tree.locator('.cursor').getAttribute('data-tdir')).toBe('src/core')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  expect(await open()).toEqual([])
})

test('keeps an open folder in sight when an agent adds a file to its parent', async () => {
  const paths = [...many.slice(0, 39), 'README.md', 'src/main.ts', 'src/core/a/b/x.ts']
  const { page, answers, tell } = await playEngine([workItem('a')], { answers: { '/api/analysis': changeOf(paths) } })
  const tree = page.locator('#ftree')
  await tree.locator('[data-tdir="src/core/a/b"]').click()
  await tree.getByText('x.ts').waitFor()
  answers['/api/analysis'] = { ...changeOf([...paths, 'src/core/a/y.ts']), version: 2 }
  await tell('analysis', { session: 'a', version: 2, reason: '1 file changed' })
  await tree.locator('[data-tdir="src/core/a"]').waitFor()
  await tree.getByText('x.ts').waitFor()
})

test("counts viewed files, resets them when they change, and says if a mark can't be saved", async () => {
  const files = ['src/a.ts', 'src/b.ts']
  const { page, answers, tell } = await playEngine([workItem('a')], {
    answers: { '/api/analysis': changeOf(files) },
  })
  const count = page.locator('#viewedCount')
  const row = page.locator('[data-tfile="src/a.ts"]')
  await row.hover()
  await page.getByRole('button', { name: 'Mark viewed: a.ts' }).click()
  await expect.poll(() => count.textContent()).toBe('1 of 2 viewed')
  await page.getByRole('row', { name: 'a.ts, viewed', exact: true }).waitFor()
  expect(await count.getAttribute('aria-label')).toBe("1 of 2 viewed, all under src. Next file you haven't viewed")

  const edited = changeOf(files)
  edited.files[0] = { ...edited.files[0]!, hunks: [] }
  answers['/api/analysis'] = { ...edited, version: 2 }
  await tell('analysis', { session: 'a', version: 2, reason: '1 file changed' })
  await expect.poll(() => count.textContent()).toBe('0 of 2 viewed')
  expect(await row.getAttribute('title')).toBe('src/a.ts · changed since you viewed it')

  answers['/api/viewed'] = undefined
  await page.locator('#ftree').focus()
  await page.keyboard.press('j')
  await page.keyboard.press('v')
  await page.getByText("Couldn't save that").waitFor()
})

test('stores the marks and folded sections of an exported page', async () => {
  const page = await openSavedPage({ ...sample, comments: [] })
  const row = page.locator('[data-tfile="schema.graphql"]')
  await row.hover()
  await row.getByRole('button').click()
  await page.getByRole('button', { name: 'Changes', exact: true }).click()
  await page.reload()
  await row.getByLabel('Viewed', { exact: true }).waitFor()
  expect(await page.locator('#sessions').isVisible()).toBe(false)
  await page.getByRole('button', { name: 'Files', exact: true }).click()
  expect(await page.locator('#sessions').isVisible()).toBe(true)
  expect(await row.isVisible()).toBe(false)
})

test('shortens long names in their middle, also those that the user scrolls to', async () => {
  const paths = Array.from({ length: 200 }, (_, at) => `src/sends-reminders-about-unpaid-orders-${at + 100}.ts`)
  const { page } = await playEngine([workItem('a')], { answers: { '/api/analysis': changeOf(paths) } })
  const tree = page.locator('#ftree')
  await tree.getByText(/^sends-.+….*100\.ts$/).waitFor()
  await tree.evaluate((el) => (el.scrollTop = el.scrollHeight))
  await tree.getByText(/^sends-.+….*299\.ts$/).waitFor()
})

test('draws only the visible rows of a large tree, and counts the files that are not listed', async () => {
  const names = Array.from({ length: 2000 }, (_, at) => `img/p${String(at).padStart(4, '0')}.png`)
  const unlisted = { coverage: 4, 'web/dist': 1200 }
  const { page } = await playEngine([workItem('a')], {
    answers: { '/api/analysis': { ...changeOf(['b.ts', ...names]), unlisted } },
  })
  const tree = page.locator('#ftree')
  const drawn = () => tree.locator('[data-tfile]').count()
  await tree.getByText('p0001.png').waitFor()
  await page.getByText('1,204 more files in web/dist, coverage').waitFor()
  expect(await drawn()).toBeLessThan(200)
  await tree.evaluate((el) => (el.scrollTop = 1000 * 26))
  await tree.getByText('p1005.png').waitFor()
  // Scrolling removes the row with the focused button.
  await tree.getByRole('button', { name: 'Mark viewed: p1005.png' }).focus()
  await tree.evaluate((el) => (el.scrollTop = 0))
  await page.locator('#ftree:focus').waitFor()
  // Keys continue from the cursor, wherever the user has scrolled.
  await tree.focus()
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => tree.locator('.cursor').getAttribute('data-tfile')).toBe('img/p0000.png')
  await tree.evaluate((el) => (el.scrollTop = el.scrollHeight))
  await tree.getByText('b.ts').click()
  expect(await tree.locator('.sel').getAttribute('aria-rowindex')).toBe('2002')
  expect(await drawn()).toBeLessThan(200)
})
