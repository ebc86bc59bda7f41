import { expect, test } from 'vitest'
import { openSavedPage } from '../../../test/support/page.ts'
import { sampleChange } from '../../../test/support/sample-change.ts'

test('the pane leads from the change to a file and back, and marks the file viewed once', async () => {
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
  await page.getByRole('button', { name: 'Flow' }).click()
  expect(await viewed.getAttribute('aria-pressed')).toBe('false')

  // One click opens the menu, however often the pane was drawn before; one elsewhere closes it.
  const menu = page.getByRole('menuitemcheckbox', { name: 'Show as tree' })
  await head.getByRole('button', { name: 'More' }).click()
  expect(await menu.getAttribute('aria-checked')).toBe('false')
  await page.locator('#pane').click()
  expect(await menu.count()).toBe(0)

  await page.getByRole('button', { name: 'Step back' }).click()
  expect(await head.textContent()).toContain('Change overview')
  expect(await page.locator('#pane .stop.done').count()).toBe(0)
})
