import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import type { DesktopBridge } from '../../../common/records/desktop.ts'
import type { EngineEvents } from '../../../common/records/engine-events.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { sampleChange } from './sample-change.ts'
import { listReply } from './work-item.ts'

/**
 * The mock engine's responses by path. A function gets the URL and the body, if any. A `Response` is sent as it is,
 * with its status. Other paths return 404.
 */
type Answers = Record<string, unknown>

export interface PlayedEngine {
  page: Page
  /** The requests of the page, with their method unless it's GET. */
  asked: string[]
  /** Can be changed during the test. */
  answers: Answers
  tell<K extends keyof EngineEvents>(event: K, data: EngineEvents[K]): Promise<void>
  /** Breaks the connection and waits until the page has reconnected. */
  restart(): Promise<void>
  /** Returns the page's calls to the desktop app, each with its first argument. */
  told(): Promise<[keyof DesktopBridge, unknown][]>
}

export interface PlayOptions {
  answers?: Answers
  /** Adds a mock of the desktop app. */
  desktop?: boolean
  /** Lets the test control the page's clock. */
  clock?: boolean
  /** Replaces the page's own script. */
  script?: string
}

/** Opens the built page on a mock engine in an empty Chromium page. */
export async function playEngineIn(page: Page, changes: WorkItem[], options: PlayOptions = {}): Promise<PlayedEngine> {
  if (options.clock) await page.clock.install({ time: '2026-01-05T10:00:00Z' })
  const asked: string[] = []
  const answers: Answers = {
    '/api/sessions': listReply(changes),
    '/api/account': { required: false, person: null },
    '/api/analysis': (url: URL) => ({ ...sampleChange(), head: url.searchParams.get('s'), version: 1 }),
    '/api/comments': [],
    '/api/story': { state: 'ready', model: 'some/model', files: [] },
    // Otherwise an error could replace the message that a test waits for.
    '/api/viewed': { ok: true },
    ...options.answers,
  }
  await page.route('http://localhost/**', async (route) => {
    const url = new URL(route.request().url())
    if (!url.pathname.startsWith('/api/')) {
      const name = url.pathname === '/' ? '/index.html' : url.pathname
      const body = (name === '/app.js' && options.script) || readFileSync(`${PKG_ROOT}/dist/ui${name}`)
      const isMarkup = name.endsWith('.html')
      return route.fulfill({
        contentType: isMarkup ? 'text/html; charset=utf-8' : name.endsWith('.js') ? 'text/javascript' : 'font/woff2',
        body: isMarkup ? `<!doctype html>${body}` : body,
      })
    }
    const method = route.request().method()
    // This id differs for every page.
    if (url.searchParams.has('page')) url.searchParams.delete('page')
    asked.push((method === 'GET' ? '' : `${method} `) + url.pathname + url.search)
    const known = answers[url.pathname]
    const sent = method === 'GET' ? undefined : (route.request().postDataJSON() ?? {})
    const json = await (typeof known === 'function' ? known(url, sent) : known)
    if (json instanceof Response) return route.fulfill({ status: json.status, body: await json.text() })
    return json === undefined ? route.fulfill({ status: 404, json: { error: 'Not played' } }) : route.fulfill({ json })
  })
  await page.addInitScript(playBrowser, options.desktop)
  await page.goto('http://localhost/')
  await page.waitForFunction('window.engine')
  return {
    page,
    asked,
    answers,
    tell: (event, data) =>
      page.evaluate(
        ([event, data]) => {
          const { engine } = globalThis as unknown as { engine: EventTarget }
          engine.dispatchEvent(new MessageEvent(event as string, { data: JSON.stringify(data) }))
        },
        [event, data] as const,
      ),
    async restart() {
      await page.evaluate('const old = engine; window.engine = undefined; old.onerror()')
      if (options.clock) await page.clock.runFor(5000)
      await page.waitForFunction('window.engine')
    },
    told: () => page.evaluate('told'),
  }
}

/** Runs in the page before its own script. */
function playBrowser(withDesktop: boolean | undefined): void {
  const page = globalThis as unknown as Record<string, unknown>
  page.EventSource = class extends EventTarget {
    onopen?: () => void
    onerror?: () => void
    constructor() {
      super()
      queueMicrotask(() => {
        this.onopen?.()
        page.engine = this
      })
    }
    close() {}
  }
  if (!withDesktop) return
  const told: unknown[] = []
  page.told = told
  const onUpdate: ((state: unknown) => void)[] = []
  page.pushUpdate = (state: unknown) => {
    for (const run of onUpdate) run(state)
  }
  page.quillmapDesktop = new Proxy(
    {},
    {
      get: (_, name) => (given: never) => {
        if (name === 'onUpdate') onUpdate.push(given)
        else told.push([name, given])
        return Promise.resolve(null)
      },
    },
  )
}
