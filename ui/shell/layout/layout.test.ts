import { expect, test } from 'vitest'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { withHead, withNav, withSide } from './gutter-moves.ts'
import { type LayoutPrefs, upgraded } from './prefs.ts'
import { sizesIn } from './sizes.ts'

test.each([
  [1500, {}, { nav: 272, side: 480 }],
  [1300, {}, { nav: 244, side: 440 }],
  [1000, {}, { nav: 0, side: 388, overlay: true, drawer: false }],
  [900, {}, { nav: 0, side: 0, overlay: true, drawer: true }],
  [1200, { side: 1000 }, { nav: 244, side: 944, mapGone: true }],
  [1200, { side: 900 }, { side: 900, mapGone: true }],
  [1100, {}, { nav: 244, side: 320 }],
  [1100, { side: 344 }, { side: 344 }],
  [1200, { side: 500 }, { side: 500, mapGone: false }],
  [1200, { nav: 900 }, { nav: 600 }],
  [1500, { navCollapsed: true, nav: 300, sideCollapsed: true }, { nav: 0, side: 0 }],
])('divides a window of %i pixels with the preferences %j into %j', (window, prefs, sizes) => {
  expect(sizesIn(window, prefs, false)).toMatchObject(sizes)
})

test.each<[string, LayoutPrefs, LayoutPrefs]>([
  ['the sidebar dragged away', withNav({ nav: 300 }, 98, 1500), { nav: 300, navCollapsed: true }],
  ['the sidebar dragged far', withNav({ navCollapsed: true }, 1200, 1500), { nav: 750 }],
  ['the panel dragged away', withSide({}, 97, 1500), { sideCollapsed: true }],
  ['the panel dragged a little open', withSide({}, 200, 1500), { side: 400 }],
  ['the panel of a small window, 24 pixels wider', withSide({}, 344, 1100), { side: 344 }],
  ['the panel of a small window, no narrower', withSide({}, 296, 1100), { side: 320 }],
  ['the panel dragged over everything', withSide({}, 1490, 1500), { side: 1216 }],
  ['the header dragged up', withHead({ head: 90 }, 63), { headCollapsed: true }],
  ['widths of version 3', upgraded({ v: 3, nav: 300, side: 500 }), { v: 4, nav: 300 }],
  ['widths of version 2', upgraded({ v: 2, nav: 300, side: 500 }), { v: 4 }],
])('%s', (_, prefs, expected) => {
  // Storing removes undefined members.
  expect(JSON.parse(JSON.stringify(prefs))).toEqual(expected)
})

const data = { ...sampleChange(), comments: [] }

test('keeps resized regions after a reload, and resets them on a double-click', async () => {
  const page = await openSavedPage(data)
  const side = page.locator('.side')
  const width = async () => (await side.boundingBox())?.width
  const gutter = page.locator('#navGutter')
  expect(await width()).toBe(272)
  await gutter.hover()
  await page.mouse.down()
  await page.mouse.move(352, 300)
  await page.mouse.up()
  await page.reload()
  expect(await width()).toBe(350)
  await gutter.dblclick()
  expect(await width()).toBe(272)
  await gutter.press('ArrowRight')
  expect(await width()).toBe(296)
  await gutter.dblclick()
  expect(await gutter.getAttribute('aria-valuenow')).toBe('19')
  await page.locator('#headGutter').press('ArrowUp')
  expect(await page.locator('header').boundingBox()).toMatchObject({ height: 0 })
})

test('shows a hidden region when a shortcut leads into it, and leaves full screen with the change', async () => {
  const { page, tell } = await playEngine([workItem('a')])
  const [side, panel] = [page.locator('.side'), page.locator('aside')]
  await page.locator('#pane .hrow').first().waitFor()
  await page.keyboard.press('Meta+b')
  await side.waitFor({ state: 'hidden' })
  await page.keyboard.press('Meta+1')
  await side.waitFor()
  await page.keyboard.press('Alt+Meta+b')
  await panel.waitFor({ state: 'hidden' })
  await page.keyboard.press('Meta+f')
  await page.getByLabel('Find in the panel').waitFor()
  await page.keyboard.press('Meta+\\')
  await side.waitFor({ state: 'hidden' })
  await tell('sessions', [])
  await side.waitFor()
})

test('covers the page with the sidebar in a narrow window until the user selects a change', async () => {
  const { page } = await playEngine([workItem('a'), workItem('b')])
  await page.setViewportSize({ width: 900, height: 700 })
  const side = page.locator('.side')
  await side.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Show sidebar' }).click()
  await side.waitFor()
  // A transform would make the menu's position relative to the sidebar instead of the window.
  await expect.poll(() => side.evaluate((el) => getComputedStyle(el).translate)).toBe('none')
  await page.keyboard.press('Escape')
  await side.waitFor({ state: 'hidden' })
  await page.keyboard.press('Enter')
  await side.waitFor()
  await page.locator('#projBtn').click()
  const [menu, button] = [page.locator('#projMenu'), page.locator('#projBtn')].map((each) => each.boundingBox())
  expect((await menu)!.x).toBe((await button)!.x)
  await page.locator('#sessions').getByText('Change b').click()
  await side.waitFor({ state: 'hidden' })
  expect(await page.evaluate("JSON.parse(localStorage.getItem('quillmap-layout')).navCollapsed")).toBeUndefined()

  const panel = page.locator('aside')
  await panel.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Show sidebar' }).click()
  await page.locator('#ftree').getByText('OrderService.ts').click()
  await panel.waitFor()
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'hidden' })
  await page.locator('#stats [data-section=files]').click()
  await panel.waitFor()
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'hidden' })

  for (const key of ['Control+2', 'Enter']) await page.keyboard.press(key)
  await panel.waitFor()
  await side.waitFor({ state: 'hidden' })
})
