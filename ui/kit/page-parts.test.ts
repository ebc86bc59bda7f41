import { expect, test } from 'vitest'
import { openModules } from '../../test/support/page/page.ts'
import { placeTip } from './tips.ts'

type Events = typeof import('./events.ts')
type Toast = typeof import('./toast.ts')

test('sends an event to the innermost match, and to others only if that returns "pass"', async () => {
  const [page, events] = await openModules<Events>(
    ['kit/events.ts'],
    '<div id="row" data-row="1">row <button data-go="1">go</button> <button data-pass="1">pass</button></div><p>out</p>',
  )
  const heard = await events.evaluateHandle(({ on }) => {
    const heard: string[] = []
    on('click', '[data-row]', () => void heard.push('row'))
    on('click', '[data-go]', () => void heard.push('go'))
    on('click', '[data-pass]', () => {
      heard.push('pass')
      return 'pass'
    })
    for (const type of ['enter', 'leave']) on(type, '[data-row]', () => void heard.push(type))
    return heard
  })
  await page.locator('[data-go]').click()
  await page.locator('[data-pass]').click()
  await page.locator('p').hover()
  expect(await heard.jsonValue()).toEqual(['enter', 'go', 'pass', 'row', 'leave'])
})

test('shows a toast for 4 seconds, or 6 with an action, and restarts the time for a new one', async () => {
  const [page, kit] = await openModules<Toast>(['kit/toast.ts'], '<div id="toast" hidden></div>')
  // Control the clock. Otherwise the toast could disappear while a slow machine is still busy.
  await page.clock.install({ time: 0 })
  await page.clock.pauseAt(1000)
  const toast = page.locator('#toast')
  await kit.evaluate(({ toast }) => toast('<b>First</b>'))
  await page.clock.runFor(3000)
  expect(await toast.textContent()).toBe('<b>First</b>')
  await kit.evaluate(({ toast }) => toast('Archived', { label: 'Undo', run: () => toast('Back') }))
  await page.clock.runFor(5900)
  await page.getByRole('button', { name: 'Undo' }).click()
  expect(await toast.textContent()).toBe('Back')
  await page.clock.runFor(4100)
  expect(await toast.isHidden()).toBe(true)
})

test('sets names and paths of a tip in the code font, but no other words', async () => {
  const [page, kit] = await openModules<typeof import('./tips.ts')>(['kit/tips.ts'], '<b data-tip="">Box</b>')
  await page.locator('b').evaluate((box) => (box.dataset.tip = 'orders\nsrc/orders.ts\nRefactored\nand 2 more'))
  await kit.evaluate(({ startTips }) => startTips())
  await page.locator('b').hover()
  expect(await page.locator('.ktip .code').allTextContents()).toEqual(['orders', 'src/orders.ts'])
})

const view = { width: 1000, height: 600 }
test.each([
  ['below its element', { left: 400, top: 100, width: 20 }, undefined, { left: 360, top: 126 }],
  ['above one at the bottom', { left: 400, top: 570, width: 20 }, undefined, { left: 360, top: 534 }],
  ['inside the region', { left: 780, top: 100, width: 20 }, { left: 500, right: 800 }, { left: 692, top: 126 }],
  [
    'inside the window when the region is too narrow',
    { left: 960, top: 100, width: 20 },
    { left: 950, right: 990 },
    { left: 892, top: 126 },
  ],
])('places a tip %s', (_, of, region, place) => {
  expect(placeTip({ ...of, bottom: of.top + 20 }, { width: 100, height: 30 }, region, view)).toEqual(place)
})
