// `npm run picture`: takes the screenshots of the README, which show an agent's answer in the sample repository.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { createDemo } from '../src/cli/commands/demo.ts'
import { add, claim, reply } from '../src/comments/comments.ts'
import { serve } from '../src/server/server.ts'
import { launchChromium } from './chromium.ts'

const FILE = 'src/services/GiftCardService.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmap-picture-'))
process.env.QUILLMAP_HOME = join(folder, 'home')
const repo = createDemo(join(folder, 'acme-shop'))
const LINE = '  await markRedeemed(code);'
const code = readFileSync(join(repo, FILE), 'utf8').split('\n')
const { id } = add(repo, {
  text: 'The provider hears of it before our own rows are written. What if this fails?',
  target: { file: FILE, line: code.indexOf(LINE) + 1, code: LINE },
})
claim(repo, { key: 'claude:1', name: 'Claude Code' }, 'while working')
reply(repo, id, {
  by: 'agent',
  text: 'Then the card is spent and nobody gets the credit. Both rows now go into one transaction, and the provider is told after it.',
})
const engine = serve({ repos: [repo], port: 0 })
const browser = await launchChromium()
try {
  const url = `http://localhost:${await engine.ready}`
  for (const colorScheme of ['light', 'dark'] as const) {
    const page = await browser.newPage({ colorScheme, viewport: { width: 1440, height: 800 }, deviceScaleFactor: 2 })
    await page.goto(url)
    await page.locator('#ftree [data-full="GiftCardService.ts"]').click()
    await page.locator('#pane .diff').getByText('into one transaction').scrollIntoViewIfNeeded()
    await page.locator('.loading').first().waitFor({ state: 'detached' })
    await page.evaluate('document.fonts.ready')
    await page.screenshot({ path: join(PKG_ROOT, 'docs', `page-${colorScheme}.png`) })
  }
} finally {
  await browser.close()
  await engine.close()
  rmSync(folder, { recursive: true, force: true })
}
