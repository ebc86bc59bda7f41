import { expect, test } from 'vitest'
import type { UpdateState } from '../../common/records/updates.ts'
import { playEngine } from '../../test/support/page/page.ts'
import { listReply, workItem } from '../../test/support/page/work-item.ts'

test('offers an update until it is dismissed, and offers newer ones again', async () => {
  const { page, told } = await playEngine([workItem('a')], { desktop: true })
  const banner = page.locator('#updateBanner')
  const push = (state: Partial<UpdateState>) => page.evaluate(`pushUpdate(${JSON.stringify(state)})`)
  await push({ phase: 'ready', version: '1.4.2', notes: ' ' })
  await banner.getByText('Quillo 1.4.2 is ready').waitFor()
  await banner.getByText('Restart when it suits you.').waitFor()
  await banner.getByRole('button', { name: 'Later' }).click()
  await push({ phase: 'ready', version: '1.4.2' })
  expect(await banner.count()).toBe(0)
  await push({ phase: 'manual', version: '1.4.3', notes: '<b>New</b>' })
  await banner.getByRole('button', { name: 'Download' }).click()
  expect(await banner.count()).toBe(0)
  expect((await told()).map(([name]) => name)).toContain('downloadUpdate')
})

test("handles the desktop app's menus, and logs the same error once a minute", async () => {
  const changes = [workItem('a', { touchedAt: Date.parse('2026-01-05T10:00:00Z') }), workItem('b')]
  const { page, answers, told } = await playEngine(changes, { desktop: true, clock: true })
  const send = (name: string, detail: string) =>
    page.evaluate(`dispatchEvent(new CustomEvent('quillmap:${name}', { detail: '${detail}' }))`)
  await send('open-change', 'gone')
  await send('open-change', 'b#agent')
  await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
  // Opening a change clears the selection, even if the change is already open.
  await page.locator('#ftree').getByText('OrderService.ts').click()
  await page.locator('#closeSel').waitFor()
  await send('open-change', 'b')
  await page.locator('#closeSel').waitFor({ state: 'detached' })
  for (const word of ['themeDark', 'constructor']) await send('command', word)

  let answer = () => {}
  const slow = new Promise<void>((done) => (answer = done))
  answers['/api/sessions'] = () => slow.then(() => listReply(changes))
  await page.reload()
  await send('open-change', 'a')
  answer()
  await page.getByRole('heading', { name: 'Change a', exact: true }).waitFor()
  expect(await page.evaluate('document.documentElement.dataset.theme')).toBe('dark')

  const fail = () =>
    page.evaluate("dispatchEvent(new ErrorEvent('error', { message: 'Oh', filename: 'app.js', lineno: 3 }))")
  await fail()
  await fail()
  await page.clock.runFor(61_000)
  await fail()
  await page.locator('#sessions').getByText('Edited 1 min ago').waitFor()
  const errors = (await told()).filter(([name]) => name === 'pageError')
  expect(errors).toEqual(Array(2).fill(['pageError', 'Oh at app.js:3']))
})
