import { expect, test } from 'vitest'
import type { WorkItem } from '../../../common/records/work.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import type { PlayedEngine } from '../../../test/support/page/played-engine.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'

const rowIds = ({ page }: PlayedEngine) =>
  page.locator('#sessions [data-s]').evaluateAll((rows) => rows.map((row) => row.getAttribute('data-s')).join(' '))

test('moves waiting changes up, but not while the pointer is over the list', async () => {
  const asks = (id: string, openAsks: number) => workItem(id, { openAsks })
  const engine = await playEngine([asks('a', 1), asks('b', 0), asks('c', 0)])
  const { page, tell } = engine
  await expect.poll(() => rowIds(engine)).toBe('a b c')
  // A click leaves the focus in the list, which alone must not freeze the order.
  await page.locator('#sessions [data-s=b]').click()
  await tell('sessions', [asks('a', 0), asks('b', 0), asks('c', 2)])
  await page.getByText('Waiting for you · 2 questions').waitFor()
  expect(await rowIds(engine)).toBe('a b c')
  await page.mouse.move(700, 500)
  await expect.poll(() => rowIds(engine)).toBe('c a b')
})

test('shows five changes, and folds the others unless one of them is open', async () => {
  const changes = ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((id) => workItem(id))
  const engine = await playEngine([...changes, workItem('old', { older: true })])
  const { page, asked } = engine
  const fold = page.getByRole('button', { name: 'Other changes · 2' })
  await fold.waitFor()
  await page.getByRole('button', { name: 'Load more · 1' }).click()
  await page.getByRole('checkbox', { name: 'Change old' }).check()
  await page.getByRole('button', { name: 'Show 8 changes' }).click()
  await expect.poll(() => asked.filter((request) => request === 'POST /api/added-work')).toHaveLength(1)
  expect(await rowIds(engine)).toBe('a b c d e')
  await page.evaluate("dispatchEvent(new CustomEvent('quillmap:open-change', { detail: 'g' }))")
  await expect.poll(() => rowIds(engine)).toBe('a b c d e f g')

  await page.locator('[data-archive=g]').click({ force: true })
  await expect.poll(() => rowIds(engine)).toBe('a b c d e')
  expect(await page.locator('#hTitle').textContent()).toBe('Change a')
  await page.locator('#sideMenuBtn').click()
  await page.getByText('Archived · 1').waitFor()
  await page.getByRole('menuitem', { name: 'Restore Change g' }).click()
  await page.getByText('Nothing archived').waitFor()
  await expect.poll(() => asked.filter((request) => request === 'POST /api/added-work')).toHaveLength(2)
})

test('checks out a branch for review, shows the progress, opens the review and removes it after confirmation', async () => {
  const own = workItem('own')
  const review: WorkItem = workItem('r1', { changed: 0, review: { input: 'login', label: 'PR #12' } })
  const engine = await playEngine([own], {
    answers: { '/api/review': { ok: true }, '/api/review/cancel': { ok: true }, '/api/review/remove': { ok: true } },
  })
  const { page, tell, answers, asked } = engine
  const start = async (ref: string) => {
    await page.getByRole('button', { name: 'New review' }).click()
    await page.keyboard.type(ref)
    // An update of the list must not remove the text or the focus.
    await tell('sessions', [own])
    await page.keyboard.press('Enter')
  }
  await start(' login ')
  await page.getByText('Checking out login').waitFor()
  await page.getByText('fetching…').waitFor()
  await tell('review', { state: 'failed', label: 'login', error: 'There is no branch login.' })
  await page.getByRole('alert').getByText('There is no branch login.').waitFor()
  await page.getByRole('button', { name: 'Retry' }).click()
  await tell('review', { state: 'progress', label: 'login', stage: 'analyzing' })
  await page.getByText('analyzing…').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)

  answers['/api/sessions'] = listReply([own, review])
  await tell('review', { state: 'ready', label: 'login', session: 'r1' })
  await page.getByText('PR #12 is ready').waitFor()
  await page.getByRole('row', { name: 'Change r1', selected: true }).hover()
  answers['/api/sessions'] = listReply([own])
  const questions: string[] = []
  page.on('dialog', (dialog) => {
    questions.push(dialog.message())
    void (questions.length === 1 ? dialog.dismiss() : dialog.accept())
  })
  const remove = page.getByRole('button', { name: 'Remove' })
  await remove.click()
  expect(asked).not.toContain('POST /api/review/remove?s=r1')
  await tell('sessions', [own, { ...review, changed: 2 }])
  await remove.click()
  await page.getByRole('heading', { name: 'Change own' }).waitFor()
  const question = 'Remove this review and delete its checkout?'
  expect(questions).toEqual([question, `${question} The uncommitted edits of 2 files there will be lost.`])
  expect(await page.locator('#toast').textContent()).toBe('Review removed')

  answers['/api/review'] = { error: 'Already importing other.' }
  await start('other')
  await page.getByText('Already importing other.').waitFor()
  await page.locator('#sessions').getByRole('button', { name: 'Dismiss' }).click()
  expect(await rowIds(engine)).toBe('own')
})

test('retries a failed review in its original project', async () => {
  const asked: unknown[] = []
  const changes = ['shop', 'bank'].map((id) => workItem(id, { repoPath: `/code/${id}` }))
  const { page, tell } = await playEngine(changes, {
    answers: {
      '/api/sessions': listReply(changes, { repos: ['/code/shop', '/code/bank'] }),
      '/api/review': (_: URL, sent: unknown) => asked.push(sent) && {},
    },
  })
  await page.getByRole('button', { name: 'New review' }).click()
  await page.keyboard.type('login')
  await page.keyboard.press('Enter')
  await page.getByText('Checking out login').waitFor()
  await tell('review', { state: 'failed', label: 'login', error: `There is ${'really '.repeat(9)}no branch login.` })
  await page.locator('#projBtn').click()
  await page.getByRole('menuitemradio', { name: 'bank' }).click()
  await page.getByRole('heading', { name: 'Change bank' }).waitFor()
  const retry = page.getByRole('button', { name: 'Retry' })
  const { width = 0 } = (await retry.boundingBox()) ?? {}
  // The whole button must be clickable, not covered by the long error.
  for (const x of [1, width - 1]) await retry.click({ position: { x, y: 6 }, trial: true })
  await retry.click()
  await expect.poll(() => asked).toEqual(Array(2).fill({ ref: 'login', repo: '/code/shop' }))
})

test('moves the keyboard focus from the list to the change that it opens', async () => {
  const { page } = await playEngine([workItem('a'), workItem('b')])
  await page.locator('#pane .hrow').first().waitFor()
  await page.locator('#chgFold').focus()
  await page.keyboard.press('Tab')
  await page.locator('#sessions .cursor[data-s=a]').waitFor()
  await page.keyboard.press('Meta+1')
  await page.keyboard.press('j')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
  await page.locator('#pane .hrow:focus').waitFor()

  await page.keyboard.press('Meta+1')
  for (const left of [1, 0]) {
    await page.keyboard.press('e')
    await expect.poll(() => page.locator('#sessions [data-s]').count()).toBe(left)
  }
})
