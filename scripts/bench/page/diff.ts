import type { Page } from 'playwright-core'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage, pageScript } from '../input/in-page.ts'
import { largeChange, list } from '../input/large-change.ts'
import type { Row } from '../input/row.ts'

const CODE = [
  'export async function load(id: string, options = {}) {',
  '  const value = await cache.get(id, { at: 1 })',
  "  if (!value) throw new Error('No value for ' + id)",
  '  return value.items.map((item) => item.price * 100)',
  '}',
]

const linesOf = (count: number) => Array.from({ length: count }, (_, at) => CODE[at % CODE.length]!)

const minified = (length: number) => ['a<b&&c(d,"e");'.repeat(length / 14)]

/** The lines of the files that are added to the large change. */
const FILES = {
  'src/long.ts': linesOf(20_000),
  'src/short.ts': linesOf(200),
  'src/generated.ts': linesOf(10_000),
  'src/usual.ts': linesOf(300),
  'dist/app.js': minified(1_000_000),
  'dist/chunk.js': minified(20_000),
}

function changeWithLongFiles() {
  const { files, nodes, ...rest } = largeChange()
  const more = Object.entries(FILES).map(([path, texts]) => {
    const lines = texts.map((text, at) => ({ t: '+' as const, text, newNo: at + 1 }))
    return { ...files[0]!, path, added: lines.length, hunks: [{ ...files[0]!.hunks[0]!, lines }] }
  })
  const boxes = more.map(({ path, added }) => ({ ...nodes[0]!, id: `file:${path}`, file: path, label: path, added }))
  return { ...rest, files: [...more, ...files], nodes: [...boxes, ...nodes], version: 1 }
}

/** The functions that the script adds to the page. */
export interface DiffPage {
  openFileAt(path: string): void
  /** Replaces all previous comments. */
  showComments(comments: Comment[]): void
  openAgentTab(): void
  openFind(): void
  openPeek(place: { file: string; line: number; name: string }): Promise<void>
  loadFileLines(path: string, route: 'source'): Promise<unknown>
  /** Returns how long it takes until the result is painted, in milliseconds. */
  timed(run: () => unknown): Promise<number>
}

const SCRIPT = `
  import './main.ts'
  import { redraw } from './core/state/redraw.ts'
  import { pageState } from './core/state/state.ts'
  import { openFileAt } from './review/model/selection.ts'
  import { loadFileLines } from './review/model/worktree-files.ts'
  import { openPeek } from './review/detail/peek.ts'
  import { openFind } from './review/pane/find/find.ts'
  import { openAgentTab } from './review/talk/agent-tab.ts'

  const painted = () =>
    new Promise((done) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = done
      requestAnimationFrame(() => port2.postMessage(0))
    })
  Object.assign(globalThis, {
    openFileAt,
    openPeek,
    loadFileLines,
    openAgentTab,
    openFind,
    showComments(comments) {
      pageState.comments = comments
      redraw('pane')
    },
    async timed(run) {
      await painted()
      const start = performance.now()
      await run()
      await painted()
      return performance.now() - start
    },
  })`

export async function inDiff<T>(run: (page: Page) => Promise<T>, change = changeWithLongFiles()): Promise<T> {
  const script = await pageScript(SCRIPT)
  return inPage(async (page) => {
    const answers = { '/api/analysis': change, '/api/source': { lines: linesOf(20_000) } }
    await playEngineIn(page, [workItem('a')], { script, answers })
    await page.locator('.react-flow__node').first().waitFor()
    // The first file also warms up the compiler.
    await open(page, 'src/short.ts')
    return run(page)
  })
}

function open(page: Page, path: string): Promise<number> {
  return page.evaluate((path) => {
    const { timed, openFileAt } = globalThis as unknown as DiffPage
    return timed(() => openFileAt(path))
  }, path)
}

/** Waits for the rows outside of the visible area, which are rendered after the first paint. */
async function openWhole(page: Page, path: string): Promise<void> {
  await open(page, path)
  await page.waitForFunction(`!document.querySelector('.dbody > .rows:empty')`)
}

const openLongFile = () => inDiff((page) => open(page, 'src/long.ts'))

export const longBesideUsual: Row = {
  name: 'from opening a diff of 10,000 lines until it is visible',
  measure: () => inDiff((page) => open(page, 'src/generated.ts')),
  against: 'one of 300',
  unavoidable: () => inDiff((page) => open(page, 'src/usual.ts')),
}

export const amongPictures: Row = {
  name: 'from opening a file in a change with 5,000 pictures until it is visible',
  measure() {
    const { files, ...rest } = changeWithLongFiles()
    const pictures = list(5000, (at): AnalysisFile => {
      const path = `public/shots-${at % 10}/${at}.png`
      return { path, status: 'added', layer: 'other', added: 0, removed: 0, binary: true, unread: true, hunks: [] }
    })
    return inDiff((page) => open(page, 'src/usual.ts'), { ...rest, files: [...files, ...pictures] })
  },
  against: 'without them',
  unavoidable: () => inDiff((page) => open(page, 'src/usual.ts')),
}

/** Renders 20,000 rows at once, without syntax highlighting. */
function showPlainRows(page: Page): Promise<number> {
  return page.evaluate((lines) => {
    const { timed, document } = globalThis as unknown as DiffPage & {
      document: { querySelector(match: string): never }
    }
    const body: { innerHTML: string } = document.querySelector('.dbody')
    return timed(() => {
      const cells = (text: string, at: number) =>
        `<i class="lp"></i><span class="no">${at + 1}</span><i class="idot"></i><i class="m">+</i><span class="c">${text}</span>`
      body.innerHTML = lines.map((text, at) => `<div class="ln">${cells(text, at)}</div>`).join('')
    })
  }, linesOf(20_000))
}

export const longFile: Row = {
  name: 'a diff of 20,000 lines until all of it is there',
  measure: () =>
    inDiff(async (page) => {
      const start = performance.now()
      await openWhole(page, 'src/long.ts')
      return performance.now() - start
    }),
  against: 'as many plain rows',
  unavoidable: () => inDiff(showPlainRows),
}

export const longPeek: Row = {
  name: 'a peek into 20,000 lines',
  measure: () =>
    inDiff((page) =>
      page.evaluate(async () => {
        const { timed, openPeek, loadFileLines } = globalThis as unknown as DiffPage
        const file = 'lib/long.ts'
        await loadFileLines(file, 'source')
        return timed(() => openPeek({ file, line: 9000, name: 'load' }))
      }),
    ),
  against: 'opening a diff of as many',
  unavoidable: openLongFile,
}

export const oneCardMore: Row = {
  name: 'one card more in a diff of 20,000 lines',
  measure: () =>
    inDiff(async (page) => {
      await open(page, 'src/long.ts')
      const show = (...lines: number[]) =>
        page.evaluate((lines) => {
          const { timed, showComments } = globalThis as unknown as DiffPage
          const comments = lines.map((line): Comment => {
            const target = { file: 'src/long.ts', line }
            return { id: `${line}`, text: 'Why?', target, status: 'open', createdAt: '2026-01-05T10:00:00.000Z' }
          })
          return timed(() => showComments(comments))
        }, lines)
      await show(100)
      return show(100, 9000)
    }),
  against: 'opening it',
  unavoidable: openLongFile,
}

export const minifiedLine: Row = {
  name: 'from opening a file with a single line of 1 MB until it is visible',
  measure: () => inDiff((page) => open(page, 'dist/app.js')),
  against: 'one of 20 KB',
  unavoidable: () => inDiff((page) => open(page, 'dist/chunk.js')),
}

export const findInLongFile: Row = {
  name: 'find in a diff of 10,000 lines, after a pause in typing',
  measure: () =>
    inDiff(async (page) => {
      await openWhole(page, 'src/generated.ts')
      await page.evaluate(() => (globalThis as unknown as DiffPage).openFind())
      const search = (words: string) =>
        page.evaluate(async (words) => {
          const { document, Event } = globalThis as unknown as FindPage
          const field = document.getElementById('findInput')
          field.value = words
          field.dispatchEvent(new Event('input', { bubbles: true }))
          // The longest time between two timers is how long the page was blocked.
          let longest = 0
          for (let last = performance.now(), end = last + 1000; last < end; ) {
            await new Promise((done) => setTimeout(done))
            const now = performance.now()
            longest = Math.max(longest, now - last)
            last = now
          }
          return longest
        }, words)
      await search('val')
      return search('value')
    }),
  against: 'searching its text',
  unavoidable: () =>
    inDiff(async (page) => {
      await openWhole(page, 'src/generated.ts')
      return page.evaluate(() => {
        const { document } = globalThis as unknown as FindPage
        const start = performance.now()
        for (const line of document.querySelectorAll('#pane .c')) Array.from(line.textContent.matchAll(/value/giu))
        return performance.now() - start
      })
    }),
}

interface FindPage {
  document: {
    getElementById(id: string): EventTarget & { value: string }
    querySelectorAll(match: string): Iterable<{ textContent: string }>
  }
  Event: new (name: string, init: { bubbles: boolean }) => Event
}

/** Returns the memory of the page, in megabytes. */
export async function held(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize } = await session.send('Runtime.getHeapUsage')
  await session.detach()
  return Math.round((usedSize + embedderHeapUsedSize) / 2 ** 20)
}

/** Returns the memory of the page with a diff of 20,000 lines, and with as many plain rows instead, in megabytes. */
export function diffMemory(): Promise<[number, number]> {
  return inDiff(async (page) => {
    await openWhole(page, 'src/long.ts')
    const ours = await held(page)
    await open(page, 'src/short.ts')
    await showPlainRows(page)
    return [ours, await held(page)]
  })
}
