import { expect, test } from 'vitest'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

test('leads from the overview to a file and back, and marks the file as viewed once', async () => {
  const page = await openSavedPage({ ...sampleChange(), comments: [] })
  const head = page.locator('#phead')
  const viewed = page.getByRole('button', { name: 'Viewed', exact: true })
  await page.locator('#pane .needs').getByText('Could break · placeOrder.ts calls totalOf').click()
  await head.getByText('placeOrder.ts').waitFor()
  expect(await viewed.count()).toBe(0)
  await page.getByRole('button', { name: 'Step back' }).click()

  await page.locator('#pane .stop', { hasText: 'GiftCardService.ts' }).click()
  await expect.poll(() => viewed.getAttribute('aria-pressed')).toBe('true')
  await viewed.click()
  // Another redraw doesn't restore the mark.
  await page.getByRole('button', { name: 'Full screen' }).click()
  expect(await viewed.getAttribute('aria-pressed')).toBe('false')
  await page.getByRole('button', { name: 'Exit full screen' }).click()

  await page.getByRole('button', { name: 'Step back' }).click()
  expect(await head.textContent()).toContain('Change overview')
  expect(await page.locator('#pane .stop.done').count()).toBe(0)

  // This file has no box, so its first entry point is selected instead.
  await page.setViewportSize({ width: 1440, height: 400 })
  const stop = page.locator('#pane .stop', { hasText: 'schema.graphql' })
  const scrolled = () => page.locator('#pane').evaluate((pane) => pane.scrollTop)
  await stop.scrollIntoViewIfNeeded()
  const left = await scrolled()
  expect(left).toBeGreaterThan(0)
  await stop.click()
  await expect.poll(() => viewed.getAttribute('aria-pressed')).toBe('true')
  await page.keyboard.press('v')
  expect(await viewed.getAttribute('aria-pressed')).toBe('false')
  await page.getByRole('button', { name: 'Step back' }).click()
  expect(await scrolled()).toBe(left)
})

test("opens the node's menu with a click, and closes it with a click elsewhere", async () => {
  const { page } = await playEngine([workItem('a')])
  await page.locator('#pane .stop', { hasText: 'GiftCardService.ts' }).click()
  await page.locator('#pane .diff').waitFor()
  // A single click has to open the menu, even after several redraws.
  await page.getByRole('button', { name: 'Flow' }).click()
  const menu = page.getByRole('menuitemcheckbox', { name: 'Show as tree' })
  await page.locator('#phead').getByRole('button', { name: 'More' }).click()
  expect(await menu.getAttribute('aria-checked')).toBe('false')
  await page.locator('#pane').click()
  expect(await menu.count()).toBe(0)

  await page.locator('#phead').getByRole('button', { name: 'More' }).click()
  await page.locator('#projBtn').click()
  expect(await page.locator('[role=menu]').count()).toBe(1)
  await page.locator('#phead').getByRole('button', { name: 'More' }).click()
  await page.keyboard.press(']')
  expect(await page.locator('[role=menu]').count()).toBe(0)
})
