import type { Browser, BrowserServer } from 'playwright-core'
import { findChromium } from './setup.mjs'

/** Starts the installed Chromium, by default without a window. It makes no network requests of its own. */
export async function launchChromium(how: { headless?: boolean } = {}): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  return chromium.launch({ ...(await options()), ...how })
}

/** Starts a Chromium to which several processes can connect. */
export async function serveChromium(): Promise<BrowserServer> {
  const { chromium } = await import('playwright-core')
  return chromium.launchServer(await options())
}

async function options() {
  const executablePath = await findChromium()
  if (!executablePath) throw new Error('No Chromium was found. `npm test` installs one.')
  return {
    executablePath,
    args: ['--disable-quic', '--no-first-run', '--disable-background-networking', '--disable-component-update'],
  }
}
