// `npm run desktop`: starts the desktop app, and builds it first if it is stale.
import { spawnSync } from 'node:child_process'
import { createRequire } from 'node:module'
import { preparePackages, root } from './setup.mjs'

preparePackages()
const { buildIfStale } = await import('./build.mjs')
await buildIfStale()
const { status } = spawnSync(electron(), [root, ...process.argv.slice(2)], { stdio: 'inherit' })
process.exitCode = status ?? 1

/** Returns the path of Electron's program, which its package downloads on first use. */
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
