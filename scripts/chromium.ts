import { type Browser, chromium } from 'playwright-core'
import { findChromium } from './setup.mjs'

/** Starts the system's Chromium without a window, and keeps it from asking the network for anything by itself. */
export async function launchChromium(): Promise<Browser> {
  const executablePath = await findChromium()
  if (!executablePath) throw new Error('No Chromium was found. `npm test` installs one.')
  return chromium.launch({
    executablePath,
    args: ['--disable-quic', '--no-first-run', '--disable-background-networking', '--disable-component-update'],
  })
}
