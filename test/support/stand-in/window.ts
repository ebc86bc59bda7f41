import type { CDPSession, Page } from 'playwright-core'
import { BRIDGE } from '../../../common/records/desktop.ts'
import type { ShellWindow, WindowEvents, WindowOptions } from '../../../desktop/shell/shell.ts'
import { launchChromium } from '../../../scripts/chromium.ts'
import type { Wire } from './wire.ts'

/** The app's window, with functions that control it in a test. */
export interface PlayedWindow extends ShellWindow {
  on: WindowEvents
  minimized: boolean
  focused: boolean
  crashed: boolean
  url: string
  evaluate(script: string): Promise<unknown>
  drop(path: string, selector: string): Promise<void>
  gone(reason: string, code: number): void
}

/** The content of a window: a real page or none. */
interface Surface {
  /** Resolves when the page has loaded, and rejects if no server responds. */
  load(url: string): Promise<void>
  blank(): Promise<void>
  evaluate(script: string): Promise<unknown>
  capture(): Promise<string | null>
  drop(path: string, selector: string): Promise<void>
  close(): Promise<void>
}

const ONE_PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** Opens a window. `call` handles the page's calls to the bridge. */
export function openPlayedWindow(
  kind: 'chromium' | 'none',
  how: WindowOptions,
  on: WindowEvents,
  { say }: Wire,
  call: (from: string, member: string, argument: unknown) => unknown,
): PlayedWindow {
  const surface = kind === 'none' ? noPage() : chromiumPage(how, on, call)
  // All actions in the page wait until it has loaded.
  let loaded: Promise<void> = Promise.resolve()
  let closing = false

  const window: PlayedWindow = {
    on,
    minimized: false,
    focused: true,
    crashed: false,
    url: '',
    load(url) {
      window.url = url
      window.crashed = false
      say('window', { url })
      loaded = loaded.then(async () => {
        try {
          await (await surface).load(url)
        } catch {
          if (!closing && window.url === url) on.loadFailed()
        }
      })
    },
    reload: () => window.load(window.url),
    show: () => say('show'),
    focus: () => {
      window.focused = true
    },
    restore: () => {
      window.minimized = false
    },
    close() {
      // `on.close` may quit the app, which closes the window too.
      if (closing || !on.close() || closing) return
      closing = true
      void surface.then((page) => page.close())
      say('closed')
      on.closed()
    },
    killPage: () => window.gone('killed', 9),
    gone(reason, code) {
      window.crashed = true
      loaded = loaded.then(async () => (await surface).blank())
      on.pageGone(reason, code)
    },
    capture: async () => {
      await loaded
      return (await surface).capture()
    },
    dispatch(name, detail) {
      void loaded.then(async () => {
        const event = `new CustomEvent(${JSON.stringify(name)}, { detail: ${JSON.stringify(detail)} })`
        if (kind !== 'none') await (await surface).evaluate(`void dispatchEvent(${event})`)
        say('event', { name, detail })
      })
    },
    push(channel, value) {
      say('push', { channel, value })
      if (kind === 'none') return
      const script = `quillmapPush(${JSON.stringify(channel)}, ${JSON.stringify(value)})`
      void loaded.then(async () => (await surface).evaluate(script))
    },
    async evaluate(script) {
      await loaded
      return (await surface).evaluate(script)
    },
    async drop(path, selector) {
      await loaded
      await (await surface).drop(path, selector)
    },
  }
  return window
}

/** Shows no page, but checks whether a server responds. */
async function noPage(): Promise<Surface> {
  const missing = async () => {
    throw new Error('This window has no page.')
  }
  return {
    async load(url) {
      await (await fetch(url)).body?.cancel()
    },
    blank: async () => {},
    evaluate: missing,
    drop: missing,
    capture: async () => ONE_PIXEL,
    close: async () => {},
  }
}

async function chromiumPage(
  how: WindowOptions,
  on: WindowEvents,
  call: (from: string, member: string, argument: unknown) => unknown,
): Promise<Surface> {
  const browser = await launchChromium({ headless: !process.env.DISPLAY })
  const page = await browser.newPage({ viewport: { width: how.width, height: how.height } })
  await page.exposeBinding('quillmapCall', ({ frame }, member: string, argument: unknown) =>
    call(frame.url(), member, argument),
  )
  await page.exposeBinding('quillmapOpen', (_source, url: string) => void on.newWindow(url))
  await page.addInitScript(putBridge, BRIDGE)
  const session = await page.context().newCDPSession(page)
  const ours = await watchMoves(page, session, on)
  return {
    async load(url) {
      ours.add(url)
      try {
        // The browser wouldn't reload the page if only the hash changed.
        if (page.url().split('#')[0] === url.split('#')[0]) await page.goto('about:blank')
        await page.goto(url)
      } finally {
        ours.delete(url)
      }
    },
    blank: async () => void (await page.goto('about:blank')),
    evaluate: (script) => page.evaluate(script),
    capture: async () => `data:image/png;base64,${(await page.screenshot()).toString('base64')}`,
    async drop(path, selector) {
      const box = await page.locator(selector).boundingBox()
      if (!box) throw new Error(`There is nothing to drop on: ${selector}`)
      await page.evaluate((dropped) => Object.assign(globalThis, { quillmapDropped: dropped }), path)
      const at = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
      const data = { items: [], files: [path], dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await session.send('Input.dispatchDragEvent', { type, ...at, data })
      }
    },
    close: () => browser.close(),
  }
}

/** Asks the app before the page navigates. The returned URLs are exempt, since the app itself loads them. */
async function watchMoves(page: Page, session: CDPSession, on: WindowEvents): Promise<Set<string>> {
  const ours = new Set<string>()
  const { frameTree } = await session.send('Page.getFrameTree')
  session.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
    const free = frameId !== frameTree.frame.id || [...ours].some((url) => url.split('#')[0] === request.url)
    const answer =
      free || on.navigate(request.url)
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    // The page may have closed.
    answer.catch(() => {})
  })
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  page.on('popup', (popup) => void popup.close())
  return ours
}

/** Runs in the page before its own scripts. Adds the bridge, and passes requests for new windows to the app. */
function putBridge(bridge: typeof BRIDGE): void {
  const page = globalThis as unknown as {
    quillmapCall(member: string, argument: unknown): Promise<unknown>
    quillmapOpen(url: string): void
    quillmapDropped?: string
    location: { href: string }
    addEventListener(name: string, run: (event: Event) => void): void
  }
  const listeners: [string, (value: unknown) => void][] = []
  const members = Object.entries(bridge).map(([member, { channel, kind }]) => [
    member,
    (argument: unknown) => {
      if (kind === 'subscription') listeners.push([channel, argument as (value: unknown) => void])
      else {
        const answer = page.quillmapCall(member, argument)
        if (kind === 'request') return answer
      }
    },
  ])
  Object.assign(page, {
    quillmapDesktop: { ...Object.fromEntries(members), droppedPath: () => page.quillmapDropped ?? '' },
    quillmapPush(channel: string, value: unknown) {
      for (const [name, run] of listeners) if (name === channel) run(value)
    },
    open(url: string) {
      page.quillmapOpen(new URL(url, page.location.href).href)
      return null
    },
  })
  page.addEventListener('click', (event) => {
    const target = event.target as unknown as { closest?(selector: string): { href: string } | null }
    const link = target.closest?.('a[target="_blank"]')
    if (!link || event.defaultPrevented) return
    event.preventDefault()
    page.quillmapOpen(link.href)
  })
}
