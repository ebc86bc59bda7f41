import type { Browser, BrowserServer } from 'playwright-core'
import { findChromium } from './setup.mjs'

/** Starts the system's Chromium, without a window unless it is asked for, and keeps it from asking the network for anything by itself. */
export async function launchChromium(how: { headless?: boolean } = {}): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  return chromium.launch({ ...(await options()), ...how })
}

/** The same for several processes, which connect to it. */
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
