import { expect, test } from 'vitest'
import { openModules, playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'

const [a, b] = [workItem('a'), workItem('b')]

/** Creates an analysis with a single file of this name. */
function analysisWith(name: string, version = 1) {
  const { files, ...rest } = sampleChange()
  const path = `src/${name}.ts`
  return { ...rest, version, nodes: [], edges: [], files: [{ ...files[4]!, path }] }
}

test('opens the next change with its own analysis when the open one ends', async () => {
  const { page, tell, asked } = await playEngine([a, b])
  await page.getByRole('heading', { name: 'Change a', exact: true }).waitFor()
  await tell('sessions', [b])
  await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
  await expect
    .poll(() => asked.filter((path) => path.startsWith('/api/analysis')))
    .toEqual(['/api/analysis?s=a', '/api/analysis?s=b'])
})

test('switches to another project when the open one is removed', async () => {
  const other = workItem('other', { repoPath: '/code/other' })
  const { page, tell, answers } = await playEngine([a, other], {
    answers: { '/api/sessions': listReply([a, other], { repos: [a.repoPath, '/code/other'] }) },
  })
  await page.getByRole('heading', { name: 'Change a', exact: true }).waitFor()
  answers['/api/sessions'] = listReply([other], { repos: ['/code/other'] })
  await tell('sessions', [other])
  await page.getByRole('heading', { name: 'Change other', exact: true }).waitFor()
})

test('shows an empty page when another page removes the only project', async () => {
  const { page, tell, answers } = await playEngine([a])
  await page.getByRole('heading', { name: 'Change a', exact: true }).waitFor()
  answers['/api/sessions'] = listReply([], { repos: [] })
  answers['/api/atlas'] = Response.json({ error: 'Not a watched repository.' }, { status: 404 })
  await tell('atlas', { repo: a.repoPath, removed: true })
  await tell('sessions', [])
  await page.locator('#atlasView').getByText('No repository yet.').waitFor()
})

test('ignores late and outdated responses', async () => {
  let answerA = (_: unknown) => {}
  const slow = new Promise((done) => (answerA = done))
  const { page, tell, answers } = await playEngine([b, a], {
    answers: { '/api/analysis': (url: URL) => (url.search === '?s=a' ? slow : analysisWith('second', 2)) },
  })
  const pane = page.locator('#pane')
  await pane.getByText('second.ts').waitFor()
  await page.getByText('Change a').click()
  await page.getByText('Opening Change a').waitFor()
  await page.locator('#sessions').getByText('Change b').click()
  answerA(analysisWith('late'))
  await page.locator('#loadMap').waitFor({ state: 'detached' })
  answers['/api/analysis'] = analysisWith('old', 1)
  await tell('analysis', { session: 'b', version: 3, reason: '1 file changed' })
  await page.locator('#sessions').getByText('Change a').click()
  await pane.getByText('late.ts').waitFor()
  await page.locator('#sessions').getByText('Change b').click()
  await pane.getByText('second.ts').waitFor()
})

test('covers a change while it is being analyzed, and shows an error if that fails', async () => {
  const news = workItem('a', { version: 0, summary: null })
  const { page, tell, answers, asked } = await playEngine([news], {
    answers: { '/api/analysis': undefined, '/api/analysis/retry': { ok: true } },
  })
  const card = page.locator('#loadMap')
  await card.getByText('Analyzing Change a').waitFor()
  await tell('progress', { session: 'a', step: 1, done: 6, total: 12 })
  await card.getByText('6 / 12').waitFor()
  expect(await card.locator('.ghost.in').count()).toBe(6)

  await tell('sessions', [{ ...news, analysisError: 'No space left' }])
  await card.getByText('No space left').waitFor()
  await card.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => asked).toContain('POST /api/analysis/retry?s=a')

  answers['/api/analysis'] = analysisWith('first')
  await tell('analysis', { session: 'a', version: 1, reason: 'new work detected' })
  await page.locator('#pane').getByText('first.ts').waitFor()
  await card.waitFor({ state: 'detached' })
})

test('reloads the open change and the projects after a restart of the engine', async () => {
  const { page, tell, answers, restart } = await playEngine([a], {
    answers: { '/api/analysis': analysisWith('before') },
  })
  await page.locator('#pane').getByText('before.ts').waitFor()
  answers['/api/analysis'] = analysisWith('after')
  answers['/api/sessions'] = listReply([a], { repos: [a.repoPath, '/code/bank'] })
  await restart()
  await tell('sessions', [a])
  await page.locator('#pane').getByText('after.ts').waitFor()
  await page.locator('#projBtn').click()
  await page.getByRole('menuitemradio', { name: 'bank' }).waitFor()
})

test('keeps the selection after a restart of the engine, a reload and a failed refresh', async () => {
  const { page, tell, answers, asked, restart } = await playEngine([a, b])
  const file = page.locator('#phead').getByText('GiftCardService.ts')
  const isThere = async () => {
    await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
    await file.waitFor()
  }
  await page.locator('#sessions').getByText('Change b').click()
  await page.locator('#ftree').getByText('GiftCardService.ts', { exact: true }).click()
  await isThere()

  // The new engine hasn't found any changes yet.
  answers['/api/sessions'] = listReply([], { looking: true })
  await restart()
  await page.getByText('Looking for agent work').waitFor()
  await isThere()
  await page.keyboard.press('v')
  await tell('sessions', [a, { ...b, version: 0, summary: null }])
  await expect.poll(() => asked).toContain('POST /api/analysis?s=b')
  expect(await page.locator('#loadMap').count()).toBe(0)
  await isThere()

  answers['/api/sessions'] = listReply([a, b])
  await page.reload()
  await isThere()
  answers['/api/analysis'] = { error: 'It has gone.' }
  await page.keyboard.press('Meta+r')
  await page.getByText("Couldn't load that tab: It has gone.").waitFor()
  await page.keyboard.press('Escape')
  await file.waitFor({ state: 'detached' })
})

test('resets the panel when another change is opened, even at the same file', async () => {
  const { page, asked } = await playEngine([a, b])
  const open = async (name: string) => {
    await page.locator('#sessions').getByText(name).click()
    await page.locator('#ftree').getByText('GiftCardService.ts', { exact: true }).click()
    await page.locator('#viewedToggle[aria-pressed=true]').waitFor()
  }
  await open('Change a')
  const kind = page.locator('#crumbs [data-kind]').first()
  await kind.click()
  expect(await kind.getAttribute('aria-pressed')).toBe('false')
  await open('Change b')
  expect(await kind.getAttribute('aria-pressed')).toBe('true')
  await expect.poll(() => asked.filter((path) => path === 'POST /api/viewed')).toHaveLength(2)
})

test("clears the previous change if the next one can't be loaded, and retries with its next version", async () => {
  const { page, tell, answers } = await playEngine([a, b], {
    answers: {
      '/api/analysis': (url: URL) => (url.search === '?s=a' ? analysisWith('first') : { error: 'It has gone.' }),
    },
  })
  await page.locator('#pane').getByText('first.ts').waitFor()
  await page.getByText('Change b').click()
  await page.getByText("Couldn't load that tab: It has gone.").waitFor()
  expect(await page.getByText('first.ts').count()).toBe(0)
  answers['/api/analysis'] = analysisWith('second', 2)
  await tell('sessions', [a, { ...b, version: 2 }])
  await page.locator('#pane').getByText('second.ts').waitFor()
})

type Modules = typeof import('./view.ts') & typeof import('../../core/state/state.ts')

test('ignores a slow scan of a project that is no longer selected', async () => {
  const [page, modules] = await openModules<Modules>(
    ['shell/open/view.ts', 'core/state/state.ts'],
    '<div id="atlasView"></div><div id="reviewView"></div>',
  )
  let answerFirst = () => {}
  const slow = new Promise<void>((done) => (answerFirst = done))
  await page.exposeFunction('answerFirst', answerFirst)
  await page.route('**/api/atlas*', async (route) => {
    const repo = new URL(route.request().url()).searchParams.get('repo')
    if (repo === '/first') await slow
    await route.fulfill({ json: { repo } })
  })
  const shown = await modules.evaluate(async ({ loadCurrentView, listFlags, pageState, projectState }) => {
    listFlags.repoList = ['/first', '/second']
    pageState.openId = 'atlas'
    projectState.project = '/first'
    const first = loadCurrentView()
    projectState.project = '/second'
    await loadCurrentView()
    await (globalThis as unknown as { answerFirst(): Promise<void> }).answerFirst()
    await first
    return pageState.atlas?.repo
  })
  expect(shown).toBe('/second')
})

test('loads a story that was finished before the page was connected', async () => {
  const story = { state: 'working', model: 'some/model', files: [] as object[] }
  let asked = 0
  const { page } = await playEngine([workItem('a')], {
    // No event follows the first response, since the page wasn't connected yet.
    answers: { '/api/story': () => (asked++ ? { ...story, state: 'ready', summary: 'Cards can be redeemed' } : story) },
  })
  await page.locator('#story').getByText('Cards can be redeemed').waitFor()
})
