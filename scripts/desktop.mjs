// `npm run desktop`: builds what is stale and starts the desktop app.
import { spawnSync } from 'node:child_process'
import { createRequire } from 'node:module'
import { preparePackages, root } from './setup.mjs'

preparePackages()
const { buildIfStale } = await import('./build.mjs')
await buildIfStale()
const { status } = spawnSync(electron(), [root, ...process.argv.slice(2)], { stdio: 'inherit' })
process.exitCode = status ?? 1

/** The program that the app runs in: its package fetches it when it is asked for the first time. */
function electron() {
  try {
    return createRequire(import.meta.url)('electron')
  } catch {
    console.error(
      "The desktop app needs Electron's program, and it could not be fetched: that takes the internet and Node.js 22.12 or newer.",
    )
    process.exit(1)
  }
}
