import { join } from 'node:path'
import { type BuildOptions, build } from 'esbuild'
import type { Page } from 'playwright-core'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { launchChromium } from '../../chromium.ts'

/** Runs something in a page of its own, which is as large as a laptop's. */
export async function inPage<T>(run: (page: Page) => Promise<T>): Promise<T> {
  const browser = await launchChromium()
  try {
    return await run(await browser.newPage({ viewport: { width: 1440, height: 900 } }))
  } finally {
    await browser.close()
  }
}

/** Makes a script of these lines, which import modules from `ui/` as if they stood there. */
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
