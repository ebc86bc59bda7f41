import type { Browser, Page } from 'playwright-core'
import { afterAll, onTestFinished } from 'vitest'
import { launchChromium } from '../../scripts/chromium.ts'

let browser: Promise<Browser> | undefined

afterAll(async () => (await browser)?.close())

/** Opens an address in a Chromium page of its own. The test fails when the page reports an error of its script. */
export async function openPage(url: string): Promise<Page> {
  browser ??= launchChromium()
  const context = await (await browser).newContext({ viewport: { width: 1440, height: 900 } })
  const page = await context.newPage()
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  onTestFinished(async () => {
    await context.close()
    if (errors[0]) throw errors[0]
  })
  await page.goto(url)
  return page
}
