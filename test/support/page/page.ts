import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { type Browser, chromium, type JSHandle, type Page } from 'playwright-core'
import { afterAll, expect, inject, onTestFinished } from 'vitest'
import type { SavedPage } from '../../../common/records/saved-page.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { page as pageMarkup } from '../../../src/server/pages/page.ts'
import { type PlayedEngine, type PlayOptions, playEngineIn } from './played-engine.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** The address that returns the endpoint of the shared Chromium. */
    chromium: string
  }
}

let browser: Promise<Browser> | undefined

afterAll(async () => (await browser)?.close())

/** Opens an address in a new Chromium page. The test fails if a script of the page throws an error. */
export async function openPage(url: string): Promise<Page> {
  const page = await emptyPage()
  await page.goto(url)
  return page
}

/** All test files share one Chromium, but no pages. */
async function connect(): Promise<Browser> {
  const answer = await fetch(inject('chromium'))
  const text = await answer.text()
  if (!answer.ok) throw new Error(text)
  return chromium.connect(text)
}

/** Opens the page on a mock engine. */
export async function playEngine(changes: WorkItem[], options?: PlayOptions): Promise<PlayedEngine> {
  return playEngineIn(await emptyPage(), changes, options)
}

async function emptyPage(): Promise<Page> {
  browser ??= connect()
  const context = await (await browser).newContext({ viewport: { width: 1440, height: 900 } })
  const page = await context.newPage()
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  onTestFinished(async () => {
    await context.close()
    if (errors[0]) throw errors[0]
  })
  return page
}

/** Opens an exported page with this data. The test fails if the page sends a request to an engine. */
export async function openSavedPage(data: SavedPage): Promise<Page> {
  const page = await emptyPage()
  const asked: string[] = []
  page.on('request', (request) => {
    const { pathname } = new URL(request.url())
    if (pathname.startsWith('/api/')) asked.push(pathname)
  })
  onTestFinished(() => expect(asked).toEqual([]))
  const body = await pageMarkup({ data })
  await page.route('http://localhost/', (route) => route.fulfill({ contentType: 'text/html', body }))
  await page.goto('http://localhost/')
  return page
}

/**
 * Opens an empty page with this markup, for modules that don't need the rest of the page. `files` are relative to
 * `ui/`; call their exports with `modules.evaluate(({ draw }) => …)`.
 */
export async function openModules<Exports>(files: string[], markup = ''): Promise<[Page, JSHandle<Exports>]> {
  const page = await emptyPage()
  const script = await build({
    stdin: {
      contents: files.map((file) => `export * from './${file}'`).join('\n'),
      resolveDir: fileURLToPath(new URL('../../../ui', import.meta.url)),
    },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'modules',
  })
  await page.route('http://localhost/', (route) =>
    route.fulfill({ contentType: 'text/html; charset=utf-8', body: `<!doctype html>${markup}` }),
  )
  await page.goto('http://localhost/')
  await page.addScriptTag({ content: script.outputFiles[0]!.text })
  return [page, (await page.evaluateHandle('modules')) as JSHandle<Exports>]
}
