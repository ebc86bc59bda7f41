// `npm run icons`: draws the icons of the desktop app from `icon.svg`.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PKG_ROOT } from '../src/base/state/home.ts'
import { launchChromium } from './chromium.ts'

const assets = join(PKG_ROOT, 'desktop/assets')
const drawing = readFileSync(join(assets, 'icon.svg'), 'utf8')

// macOS chooses the color of icons in the menu bar, so they contain only the shape.
const shape = `<style>#tile { display: none } #mark { stroke: #000 } #tip { fill: #000 } svg { background: none }</style>`
const inMenuBar = drawing.replace('viewBox="0 0 1024 1024"', 'viewBox="220 220 600 600"')

const browser = await launchChromium()
try {
  for (const [name, size, markup] of [
    ['icon.png', 1024, drawing],
    ['trayTemplate.png', 18, shape + inMenuBar],
    ['trayTemplate@2x.png', 36, shape + inMenuBar],
  ] as const) {
    const page = await browser.newPage({ viewport: { width: size, height: size } })
    await page.setContent(
      `<style>body { margin: 0 } svg { display: block; width: 100vw; height: 100vh }</style>${markup}`,
    )
    await page.screenshot({ path: join(assets, name), omitBackground: true })
  }
} finally {
  await browser.close()
}
