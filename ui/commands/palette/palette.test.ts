import { expect, test } from 'vitest'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

test('finds changes, files and commands, and lists recently used items first', async () => {
  const agent = { key: 'claude:1', kind: 'claude', name: 'Claude Code', sessionId: '1', lastSeen: 1 } as const
  const changes = [
    workItem('a'),
    workItem('b', { agents: [{ ...agent, state: 'working' }] }),
    workItem('c', { agents: [{ ...agent, state: 'idle' }] }),
  ]
  const { page, asked } = await playEngine(changes, { answers: { '/api/open': { ok: true, editor: 'Code' } } })
  await page.getByRole('heading', { name: 'Change a' }).waitFor()
  const palette = page.getByRole('dialog', { name: 'Command palette' })
  const field = palette.getByRole('combobox')
  const rows = () => palette.getByRole('option').locator('.cut').allInnerTexts()
  const press = (...keys: string[]) =>
    keys.reduce((last, key) => last.then(() => page.keyboard.press(key)), Promise.resolve())

  await press('Meta+Shift+p')
  await page.keyboard.type('copy branch')
  await press('Enter', 'Meta+k')
  await page.keyboard.type('>theme dark')
  expect(await field.inputValue()).toBe('theme dark')
  await press('Enter')
  await page.reload()
  await page.getByRole('heading', { name: 'Change a' }).waitFor()
  expect(await page.locator('html').getAttribute('data-theme')).toBe('dark')
  await page.locator('#ftree [data-tfile]').first().waitFor()

  await press('Meta+p')
  await page.keyboard.type('giftcardservice')
  await press('Control+Enter')
  await expect.poll(() => asked).toContain('POST /api/open?s=a')
  expect(await page.locator('#pane .diff').count()).toBe(0)

  await press('Meta+k')
  expect(await palette.locator('h4').allInnerTexts()).toEqual(['Recent', 'Needing you', 'Commands'])
  const offered = await rows()
  expect(offered.slice(0, 3).map((row) => row.split('\n')[0])).toEqual([
    expect.stringContaining('GiftCardService.ts'),
    expect.stringContaining('Change c'),
    expect.stringContaining('Change b'),
  ])
  expect(offered[3]).toContain('Copy branch name')

  await press('Tab', 'Tab', 'Tab')
  await page.keyboard.type('zzz')
  expect(await palette.locator('.hint').innerText()).toBe('No matches in routes, effects and tables.')
  await press('Backspace', 'Backspace', 'Backspace', 'Backspace')
  expect(await palette.locator('.pscope').count()).toBe(0)

  await press('ArrowDown', 'Enter')
  await page.getByRole('heading', { name: 'Change c' }).waitFor()
  await press('Meta+k', 'Meta+k')
  expect(await palette.count()).toBe(0)
})

test('hides commands that need the engine in a saved page', async () => {
  const page = await openSavedPage({ ...sampleChange(), comments: [] })
  await page.keyboard.press('Meta+Shift+p')
  const commands = await page
    .locator('#palette .prow .cut')
    .evaluateAll((rows) => rows.map((row) => row.firstChild?.textContent))
  expect(commands).toContain('Mark all files viewed')
  expect(commands).toContain('Copy branch name')
  for (const live of ['Fetch main', 'Refresh this change', 'Rescan codebase', 'Message the agent']) {
    expect(commands).not.toContain(live)
  }
})
