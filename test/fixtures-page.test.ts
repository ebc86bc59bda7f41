import { expect, test } from 'vitest'
import { startEngine } from './support/engine.ts'
import { accessibilityFaults } from './support/page/accessibility.ts'
import { openPage } from './support/page/page.ts'

test('shows all components in all their states, without requests to the engine', async () => {
  const engine = await startEngine()
  const page = await openPage('about:blank')
  const asked: string[] = []
  page.on('request', (request) => asked.push(new URL(request.url()).pathname))
  await page.goto(`${engine.url}/?fixtures`)
  await page.locator('#fixtures').waitFor({ timeout: 120_000 })
  const numbers = (await page.locator('#fixtures > section > h2').allTextContents()).map(Number.parseFloat)
  expect(numbers).toEqual([1, 2, 3, 4, 21, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 19, 20, 22, 18])
  expect(await page.locator('#fixtures .passed').count()).toBe(1)
  expect(await accessibilityFaults(page)).toEqual([])
  expect(asked.filter((path) => path.startsWith('/api/'))).toEqual(['/api/usage'])
}, 150_000)

test('shows an error if the sample data is missing', async () => {
  const engine = await startEngine()
  const page = await openPage('about:blank')
  await page.route('**/fixtures/demo.json', (route) => route.fulfill({ status: 404 }))
  await page.goto(`${engine.url}/?fixtures`)
  await page.getByText('Fixtures failed: ').waitFor()
  expect(await page.locator('#fixtures').count()).toBe(0)
})
