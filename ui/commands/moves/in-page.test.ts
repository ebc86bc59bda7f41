import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { playEngine } from '../../../test/support/page/page.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const [a, b] = [workItem('a'), workItem('b')]

const opened = (page: Page) => page.locator('#phead')
const open = (page: Page, name: string) => page.locator('#ftree').getByText(name, { exact: true }).click()

/** Returns the highlighted texts. "found-now" is the current match. */
const highlighted = (page: Page, name: 'found' | 'found-now'): Promise<string[]> =>
  page.evaluate(
    (name) =>
      Array.from(CSS.highlights.get(name) ?? [], (place) => {
        const range = document.createRange()
        range.setStart(place.startContainer, place.startOffset)
        range.setEnd(place.endContainer, place.endOffset)
        return range.toString()
      }),
    name,
  )

test('goes back and forward between changes and files, and skips a change that is gone', async () => {
  // The codebase is still being scanned when the user goes back.
  const { page, tell } = await playEngine([a, b], { answers: { '/api/atlas': () => new Promise(() => {}) } })
  await open(page, 'OrderService.ts')
  await page.locator('#sessions').getByText('Change b').click()
  await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
  await open(page, 'GiftCardService.ts')
  await page.getByRole('button', { name: 'Codebase', exact: true }).click()
  await page.locator('#atlasView').waitFor({ state: 'attached' })
  await expect.poll(() => page.locator('#reviewView').isHidden()).toBe(true)

  await page.keyboard.press('Control+[')
  await opened(page).getByText('GiftCardService.ts').waitFor()
  await page.keyboard.press('Control+[')
  await opened(page).getByText('Change b').waitFor()
  await page.keyboard.press('Control+[')
  await opened(page).getByText('OrderService.ts').waitFor()
  expect(await page.locator('#hTitle').textContent()).toBe('Change a')
  await page.evaluate("dispatchEvent(new MouseEvent('mouseup', { button: 4, cancelable: true }))")
  await opened(page).getByText('Change b').waitFor()

  await tell('sessions', [b])
  await page.keyboard.press('Control+[')
  await page.getByText('Nothing further back').waitFor()
})

test('adds a single place while an arrow key is held on the map, then draws the pane', async () => {
  const { page } = await playEngine([a])
  await open(page, 'OrderService.ts')
  await page.locator('#map').focus()
  for (const key of ['ArrowLeft', 'ArrowLeft', 'ArrowUp']) await page.keyboard.press(key)
  await opened(page).getByText('redeemGiftCard').waitFor()
  await page.keyboard.press('Control+[')
  await opened(page).getByText('Change a').waitFor()
})

test('tells screen readers what the keys have reached in lists, on the map and in a diff', async () => {
  const { page } = await playEngine([a, b])
  await page.locator('#ftree').getByText('OrderService.ts', { exact: true }).waitFor()
  const reached = () => page.evaluate(() => document.activeElement!.ariaActiveDescendantElement?.ariaLabel)
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await press('Control+1', 'j')
  expect(await reached()).toMatch(/^Change b, /)
  await press('Control+2', 'j')
  expect(await reached()).toBe('002_gift_cards.sql, new')
  await press('Enter')
  await page.locator('.diff:focus').waitFor()
  await press('j')
  expect(await reached()).toBe('Added line 2:   code text,')
  await press('Control+3', 'ArrowLeft')
  await expect.poll(reached).toBe('redeemGiftCard, Mutation')
})

test('counts matches, wraps around, and keeps the current match when the pane is redrawn', async () => {
  const { page, answers, tell } = await playEngine([a])
  await open(page, 'GiftCardService.ts')
  await page.keyboard.press('Control+f')
  await page.keyboard.type('GIFTcard')
  const count = page.locator('#findCount')
  expect(await count.textContent()).toMatch(/^1\/[2-9]/)
  const total = Number((await count.textContent())!.slice(2))
  expect(await highlighted(page, 'found')).toEqual(Array(total).fill('GiftCard'))
  await page.keyboard.press('Shift+Enter')
  expect(await count.textContent()).toBe(`${total}/${total}`)
  answers['/api/comments'] = [{ id: 'c', text: 'Why?', status: 'open', target: {}, turns: [], createdAt: '' }]
  await tell('comments', { session: 'a' })
  await expect.poll(() => count.textContent()).toBe(`${total}/${total}`)
  expect(await highlighted(page, 'found-now')).toHaveLength(1)
  await page.keyboard.press('Control+f')
  const words = 'applyCredit(orderId, card.balance)'
  await page.keyboard.type(words)
  expect(await count.textContent()).toBe('1/1')
  expect(await highlighted(page, 'found-now')).toEqual([words])
  await page.keyboard.press('Escape')
  expect(await highlighted(page, 'found')).toEqual([])
  // The cursor stays on the line that was found.
  expect(await page.locator('#pane .cur').textContent()).toContain(words)
})

test('shows matches in long lines, and keeps the current match and the scroll position during an edit', async () => {
  const changeOf = (version: number, lines: string[]) => {
    const { files, ...rest } = sampleChange()
    const hunks = [hunk(0, 1, lines.map((line) => `+${line}`).join('\n'))]
    return { ...rest, version, files: files.map((file) => ({ ...file, hunks })) }
  }
  const lines = Array.from({ length: 100 }, (_, at) => `${at % 50 ? '' : 'found '}${at}`)
  lines[99] = `${'a '.repeat(500)}found`
  const { page, answers, tell } = await playEngine([a], { answers: { '/api/analysis': changeOf(1, lines) } })
  await open(page, 'OrderService.ts')
  await page.keyboard.press('Control+f')
  await page.keyboard.type('found')
  const count = page.locator('#findCount')
  const diff = page.locator('#pane .diff')
  expect(await count.textContent()).toBe('1/3')
  await page.keyboard.press('Shift+Enter')
  expect(await diff.evaluate((el) => el.scrollLeft)).toBeGreaterThan(1000)
  await page.keyboard.press('Shift+Enter')
  await page.locator('#pane').evaluate((pane) => (pane.scrollTop = 0))
  answers['/api/analysis'] = changeOf(2, ['found by an agent', ...lines])
  await tell('analysis', { session: 'a', version: 2, reason: 'edited' })
  await expect.poll(() => count.textContent()).toBe('3/4')
  expect(await page.locator('#pane').evaluate((pane) => pane.scrollTop)).toBeLessThan(100)
})

test('goes to the next file with ] until all are viewed', async () => {
  const { page, asked } = await playEngine([a])
  await page.locator('#ftree').getByText('OrderService.ts', { exact: true }).waitFor()
  for (let file = 0; file < 8; file++) await page.keyboard.press(']')
  await page.keyboard.press(']')
  await page.getByText('All 8 files viewed').waitFor()
  await expect.poll(() => asked).toContain('POST /api/viewed')
  await page.keyboard.press('Alt+]')
  await page.getByText('That was the last file').waitFor()
})

test('finds a file by a part of its path while an agent reverts files', async () => {
  const { page, answers, tell } = await playEngine([a])
  await page.locator('#ftree').getByText('OrderService.ts', { exact: true }).waitFor()
  await page.evaluate(() => {
    document.querySelector('#crumbs')!.innerHTML = '<button id="stepPick">Files</button>'
    document.getElementById('stepPick')!.click()
  })
  await page.keyboard.type('REPOS')
  const rows = page.locator('#slist [role=option]')
  expect(await rows.count()).toBe(2)
  const edited = sampleChange()
  edited.files = edited.files.filter(({ path }) => !path.endsWith('giftCardRepository.ts'))
  answers['/api/analysis'] = { ...edited, version: 2 }
  await tell('analysis', { session: 'a', version: 2, reason: '7 files changed' })
  await page.locator('#viewedCount').getByText('0 of 7 viewed').waitFor()
  await page.keyboard.press('ArrowUp')
  await expect.poll(() => rows.count()).toBe(1)
  const name = await rows.locator('.name').textContent()
  await page.keyboard.press('Enter')
  await opened(page).getByText(name!).waitFor()
  expect(await page.locator('#steppick').count()).toBe(0)
})
