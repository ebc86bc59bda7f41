// `npm run picture`: takes the pictures of the README from the page as it is: an agent's answer at its line of the demo.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { createDemo } from '../src/cli/commands/demo.ts'
import { add, reply } from '../src/comments/comments.ts'
import { serve } from '../src/server/server.ts'
import { launchChromium } from './chromium.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmap-picture-'))
process.env.QUILLMAP_HOME = join(folder, 'home')
const repo = createDemo(join(folder, 'acme-shop'))
const { id } = add(repo, {
  text: 'The provider is told before our own rows are written. What if the update fails?',
  target: { file: 'src/services/GiftCardService.ts', line: 12, code: '  await markRedeemed(code);' },
})
reply(repo, id, {
  by: 'agent',
  text: 'Then the card would be spent without a credit. I will write both rows in one transaction first, and tell the provider after it.',
})
const engine = serve({ repos: [repo], port: 0 })
const browser = await launchChromium()
try {
  const url = `http://localhost:${await engine.ready}`
  for (const colorScheme of ['light', 'dark'] as const) {
    const page = await browser.newPage({ colorScheme, viewport: { width: 1360, height: 720 }, deviceScaleFactor: 2 })
    await page.goto(url)
    await page.locator('#ftree').getByText('GiftCardService.ts').click()
    await page.getByText('in one transaction first').first().waitFor()
    await page.locator('.loading').first().waitFor({ state: 'detached' })
    await page.evaluate('document.fonts.ready')
    await page.screenshot({ path: join(PKG_ROOT, 'docs', `page-${colorScheme}.png`) })
  }
} finally {
  await browser.close()
  await engine.close()
  rmSync(folder, { recursive: true, force: true })
}
