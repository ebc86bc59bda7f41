import { join } from 'node:path'
import { type BuildOptions, build } from 'esbuild'
import type { Page } from 'playwright-core'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { launchChromium } from '../../chromium.ts'

export async function inPage<T>(run: (page: Page) => Promise<T>): Promise<T> {
  const browser = await launchChromium()
  try {
    return await run(await browser.newPage({ viewport: { width: 1440, height: 900 } }))
  } finally {
    await browser.close()
  }
}

/** Bundles a script for the page. Its imports are relative to `ui/`. */
export async function pageScript(contents: string, how: BuildOptions = {}): Promise<string> {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: join(PKG_ROOT, 'ui'), loader: 'ts' },
    bundle: true,
    minify: true,
    format: 'esm',
    jsx: 'automatic',
    ...how,
    write: false,
  })
  return outputFiles[0]!.text
}
