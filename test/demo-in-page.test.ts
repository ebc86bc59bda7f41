import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createDemo } from '../src/cli/commands/demo.ts'
import { startEngine } from './support/engine.ts'
import { openPage } from './support/page/page.ts'
import { scratchFolder } from './support/scratch.ts'

test('shows the change and its files, and follows edits and a restart of the engine', async () => {
  const demo = createDemo(join(scratchFolder(), 'shop'))
  const engine = await startEngine({ repos: [demo] })
  const page = await openPage(engine.url)
  const files = page.locator('#pane .stop')
  const names = () => files.evaluateAll((rows) => rows.map((row) => row.getAttribute('title')))

  await page.getByRole('heading', { name: 'Gift cards: redeem a card against an order' }).waitFor()
  await expect.poll(names).toHaveLength(7)
  expect(await names()).toContain('src/services/GiftCardService.ts')

  appendFileSync(join(demo, 'src/lib/db.ts'), '// edited\n')
  writeFileSync(join(demo, 'src/lib/café menu.ts'), 'export {}\n')
  await page.getByRole('button', { name: '+1 more' }).click()
  await expect.poll(names).toHaveLength(9)
  expect(await names()).toContain('src/lib/café menu.ts')

  // The new engine has another token, so the page's cookie is invalid.
  await engine.close()
  await page.getByText('Reconnecting to Quillo…').waitFor()
  writeFileSync(join(demo, 'notes.md'), 'While nobody looked\n')
  await startEngine({ port: Number(new URL(engine.url).port) })
  await expect.poll(names).toContain('notes.md')
  await page.getByText('Reconnecting to Quillo…').waitFor({ state: 'hidden' })
})
