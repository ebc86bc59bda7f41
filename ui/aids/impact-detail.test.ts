import { test } from 'vitest'
import { playEngine } from '../../test/support/page.ts'
import { workItem } from '../../test/support/work-item.ts'

test('an unchanged file that the change may break says why and where, and leads to the cause', async () => {
  const { page } = await playEngine([workItem('a')])
  const pane = page.locator('#pane')
  await pane.getByRole('button', { name: 'Could break' }).click()
  await pane.getByText('Calls totalOf, which now takes different parameters').waitFor()
  await pane.getByText('return totalOf(order)').waitFor()
  await pane.getByRole('button', { name: 'OrderService.ts ›' }).click()
  await page.locator('[data-diff="src/services/OrderService.ts"]').waitFor()
})
