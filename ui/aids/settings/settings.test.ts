import { expect, test } from 'vitest'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const SETUP: SetupInfo = {
  repos: [{ path: '/code/shop', name: 'shop', worktrees: 2 }],
  agents: [],
  hosted: { model: 'h/a', fileModel: 'h/b' },
  ownKey: null,
  aiOn: true,
  local: { runner: 'custom', baseUrl: 'http://127.0.0.1:8080/v1', model: 'qwen', fileModel: 'qwen' },
  prefs: { notifications: true, badge: true, editor: 'auto', usage: true },
  home: '/Users/robin/.quillmap',
  userHome: '/Users/robin',
}

test('switches sections with the keyboard, and asks before it removes a project', async () => {
  const answers = { '/api/setup': SETUP, '/api/repos/remove': {}, '/api/settings': {} }
  const { page, asked, told } = await playEngine([workItem('a')], { answers, clock: true, desktop: true })
  const dialog = page.getByRole('dialog', { name: 'Settings' })
  const title = dialog.getByRole('heading')
  await page.keyboard.press('Meta+,')
  await page.keyboard.press('Meta+[')
  expect(await title.textContent()).toBe('About')
  await dialog.getByText('~/.quillmap').waitFor()
  await page.keyboard.press('Meta+]')
  expect(await title.textContent()).toBe('General')
  const before = (await told()).filter(([name]) => name === 'setBadge').length
  await dialog.getByRole('switch', { name: 'Dock badge' }).click()
  await expect.poll(async () => (await told()).filter(([name]) => name === 'setBadge').length).toBe(before + 1)

  await dialog.getByRole('button', { name: 'Projects' }).click()
  const removed = () => asked.includes('POST /api/repos/remove')
  // Stop the clock, so that this counts as a double click on slow machines, too.
  await page.clock.pauseAt('2026-01-05T11:00:00Z')
  await dialog.getByRole('button', { name: 'Remove shop' }).click()
  const yes = dialog.getByRole('group', { name: 'Remove shop' }).getByRole('button', { name: 'Remove' })
  await yes.click()
  expect(removed()).toBe(false)
  await page.keyboard.press('Escape')
  await dialog.getByRole('button', { name: 'Remove shop' }).click()
  await page.clock.runFor(600)
  await page.clock.resume()
  await yes.click()
  await expect.poll(removed).toBe(true)
  // While the question is open, Escape only closes that.
  await yes.waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  expect(await dialog.count()).toBe(0)
})

test("says why a setting or a choice of AI can't be saved, and keeps the sheet open", async () => {
  const refuse = () => Response.json({ error: 'No.' }, { status: 500 })
  const answers = { '/api/setup': SETUP, '/api/ai': refuse, '/api/settings': refuse, '/api/ai/local': { servers: [] } }
  const { page } = await playEngine([workItem('a')], { answers })
  const command = async (name: string) => {
    await page.keyboard.press('Meta+k')
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
  }
  const said = page.locator('#toast')
  await command('Turn Quillo AI off')
  await expect.poll(() => said.textContent()).toBe("Couldn't save that")
  await command('Summaries: use a model on this')
  const sheet = page.getByRole('dialog', { name: 'Write summaries for each PR?' })
  await sheet.getByText('qwen on Custom server · not responding').waitFor()
  await sheet.getByRole('tab', { name: 'Quillo AI' }).click()
  await sheet.getByRole('button', { name: 'Use Quillo AI' }).click()
  await expect.poll(() => said.isVisible()).toBe(true)
  expect(await said.textContent()).toBe("Couldn't save that")
  expect(await sheet.isVisible()).toBe(true)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Meta+,')
  await page.getByRole('switch', { name: 'Share usage data' }).click()
  await expect.poll(() => said.textContent()).toBe('No.')
})
