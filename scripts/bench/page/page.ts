import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { EngineEvents } from '../../../common/records/engine-events.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { type PlayedEngine, playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage, pageScript } from '../input/in-page.ts'
import { largeChange } from '../input/large-change.ts'
import type { Row } from '../input/row.ts'

/** Returns 300 changes after a step of an agent, which has updated one of them. */
function listAfter(step: number): WorkItem[] {
  return Array.from({ length: 300 }, (_, at) => {
    const moved = at === step % 300
    return workItem(`change-${at}`, { ahead: moved ? step + 2 : 1, openAsks: moved ? 1 : 0 })
  })
}

const withChanges = <T>(changes: WorkItem[], run: (engine: PlayedEngine) => Promise<T>): Promise<T> =>
  inPage(async (page) => run(await playEngineIn(page, changes)))

/** Returns how long an event keeps the page's script busy, in milliseconds. */
function busyWith<K extends keyof EngineEvents>(page: Page, name: K, data: EngineEvents[K]): Promise<number> {
  return page.evaluate(
    async ([name, data]) => {
      const { engine } = globalThis as unknown as { engine: EventTarget }
      const event = new MessageEvent(name, { data })
      const start = performance.now()
      engine.dispatchEvent(event)
      // By then, everything that doesn't wait for a response has run.
      await new Promise((done) => setTimeout(done))
      return performance.now() - start
    },
    [name as string, JSON.stringify(data)] as const,
  )
}

/** Shows all changes, not only the first ones. */
const unfold = (page: Page) => page.locator('#sessions [data-fold=more]').click()

export const listInPage: Row = {
  name: 'a list of 300 changes in the page, one of them moved',
  measure: () =>
    withChanges(listAfter(0), async ({ page }) => {
      await unfold(page)
      // The first runs only warm up the compiler.
      for (let step = 1; step < 10; step++) await busyWith(page, 'sessions', listAfter(step))
      return busyWith(page, 'sessions', listAfter(10))
    }),
  against: 'that list for the first time',
  unavoidable: () =>
    withChanges([workItem('other')], async ({ page }) => {
      for (let step = 1; step < 10; step++) {
        await busyWith(page, 'sessions', listAfter(step))
        if (step === 1) await unfold(page)
        await busyWith(page, 'sessions', [workItem('other')])
      }
      return busyWith(page, 'sessions', listAfter(10))
    }),
}

/** Returns the response for a change with 500 files and 50,000 lines. */
const changeAnswer = () => JSON.stringify({ ...largeChange(), version: 2, nodes: [], edges: [] })

/** Builds the page's script without the map, the pane and the reading aids. */
async function shellAlone(): Promise<string> {
  const main = readFileSync(join(PKG_ROOT, 'ui/main.ts'), 'utf8')
  const others = [...main.matchAll(/^import \{(.*)\} from '.\/(?:review|aids)\/.*\n/gm)]
  const names = others.flatMap((found) => found[1]!.split(',').map((name) => name.trim()))
  const contents = others.reduce((text, [line]) => text.replace(line, ''), main)
  const stubs = names.map((name) => `const ${name} = () => {}\n`).join('')
  return pageScript(stubs + contents)
}

export const changeInShell: Row = {
  name: 'a change of 500 files and 50,000 lines in the page, without map and pane',
  async measure() {
    const script = await shellAlone()
    return inPage(async (page) => {
      const change = workItem('a')
      await playEngineIn(page, [change], { script })
      await page.getByRole('heading', { name: 'Change a' }).waitFor()
      await page.evaluate((text) => {
        const { fetch } = globalThis
        const answer = { ok: true, json: async () => JSON.parse(text) } as Response
        globalThis.fetch = async (path, init) => (String(path).startsWith('/api/analysis') ? answer : fetch(path, init))
      }, changeAnswer())
      return busyWith(page, 'analysis', { session: 'a', version: 2, reason: '500 files changed' })
    })
  },
  against: 'parsing it',
  unavoidable: () =>
    withChanges([], ({ page }) =>
      page.evaluate((text) => {
        const start = performance.now()
        JSON.parse(text)
        return performance.now() - start
      }, changeAnswer()),
    ),
}

/** Returns the memory of the page after 10 lists of changes, and after 1,000, in megabytes. */
export function pageMemory(): Promise<[number, number]> {
  return withChanges(listAfter(0), async ({ page, tell }) => {
    const session = await page.context().newCDPSession(page)
    const measure = async () => {
      await session.send('HeapProfiler.collectGarbage')
      const { usedSize } = await session.send('Runtime.getHeapUsage')
      return Math.round(usedSize / 2 ** 20)
    }
    for (let step = 1; step <= 10; step++) await tell('sessions', listAfter(step))
    const before = await measure()
    for (let step = 11; step <= 1000; step++) await tell('sessions', listAfter(step))
    return [before, await measure()]
  })
}
