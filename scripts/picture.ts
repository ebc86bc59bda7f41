// `npm run picture`: takes the pictures of the README from the page as it is, on the demo repository.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { createDemo } from '../src/cli/commands/demo.ts'
import { serve } from '../src/server/server.ts'
import { launchChromium } from './chromium.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmap-picture-'))
process.env.QUILLMAP_HOME = join(folder, 'home')
const engine = serve({ repos: [createDemo(join(folder, 'acme-shop'))], port: 0 })
const browser = await launchChromium()
try {
  const url = `http://localhost:${await engine.ready}`
  for (const colorScheme of ['light', 'dark'] as const) {
    const page = await browser.newPage({ colorScheme, viewport: { width: 1360, height: 720 }, deviceScaleFactor: 2 })
    await page.goto(url)
    await page.locator('#pane .stop').first().waitFor()
    await page.locator('.loading').first().waitFor({ state: 'detached' })
    await page.evaluate('document.fonts.ready')
    await page.screenshot({ path: join(PKG_ROOT, 'docs', `page-${colorScheme}.png`) })
  }
} finally {
  await browser.close()
  await engine.close()
  rmSync(folder, { recursive: true, force: true })
}
