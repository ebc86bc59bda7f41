import type { Page } from 'playwright-core'
import type { Analysis } from '../../../common/records/analysis.ts'
import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage, pageScript } from '../input/in-page.ts'
import { largeChange } from '../input/large-change.ts'
import type { Row } from '../input/row.ts'

/** Opens a page that has a global function `turn`. */
function withTurns<T>(run: (page: Page) => Promise<T>): Promise<T> {
  return inPage(async (page) => {
    await page.addInitScript(() => {
      const { port1, port2 } = new MessageChannel()
      const waiting: (() => void)[] = []
      port1.addEventListener('message', () => waiting.shift()?.())
      port1.start()
      /** Resolves when all previously queued tasks have run, without waiting for a frame. */
      const turn = () => new Promise<void>((done) => waiting.push(done) && port2.postMessage(0))
      Object.assign(globalThis, { turn })
    })
    return run(page)
  })
}

interface MapPage {
  turn(): Promise<void>
  document: { body: { offsetHeight: number }; querySelector(selector: string): unknown }
  map: { renderMap(): void; pageState: { analysis: Analysis; hoverChain: string[] | null } }
  engine: EventTarget
}

/** Measures how long it takes to draw the map alone, and then to highlight another node, in milliseconds. */
function timeMap(): Promise<{ drawn: number; lit: number }> {
  return withTurns(async (page) => {
    const modules = `export { renderMap } from './review/map/render.ts'; export { pageState } from './core/state/state.ts'`
    const content = await pageScript(modules, { format: 'iife', globalName: 'map' })
    await page.goto('about:blank')
    await page.setContent('<div id="map" style="width: 800px; height: 700px"></div><div id="zoombar"></div>')
    await page.addScriptTag({ content })
    return page.evaluate(async (analysis) => {
      const { turn, document, map } = globalThis as unknown as MapPage
      const time = async (change: () => void) => {
        const start = performance.now()
        change()
        map.renderMap()
        for (let n = 0; n < 5; n++) await turn()
        return performance.now() - start + 0 * document.body.offsetHeight
      }
      const drawn = await time(() => (map.pageState.analysis = analysis))
      const times: number[] = []
      for (const { id } of analysis.nodes.slice(0, 51)) times.push(await time(() => (map.pageState.hoverChain = [id])))
      return { drawn, lit: times.sort((a, b) => a - b)[25]! }
    }, largeChange())
  })
}

export const litMap: Row = {
  name: 'the pointer over a row that lights a map of 1,500 boxes',
  measure: async () => (await timeMap()).lit,
  against: 'drawing that map',
  unavoidable: async () => (await timeMap()).drawn,
}

export const changeShown: Row = {
  name: 'a change of 500 files and 1,500 boxes in the page',
  measure: () =>
    withTurns(async (page) => {
      await playEngineIn(page, [workItem('a')])
      await page.locator('.react-flow__node').first().waitFor()
      return page.evaluate(
        async ([text, event]) => {
          const { turn, document, engine } = globalThis as unknown as MapPage
          const { fetch } = globalThis
          const answer = { ok: true, json: async () => JSON.parse(text) } as Response
          globalThis.fetch = async (path, init) =>
            String(path).startsWith('/api/analysis') ? answer : fetch(path, init)
          const start = performance.now()
          engine.dispatchEvent(new MessageEvent('analysis', { data: event }))
          while (!document.querySelector('[data-id="op:do0"]')) await turn()
          return performance.now() - start + 0 * document.body.offsetHeight
        },
        [
          JSON.stringify({ ...largeChange(), version: 2 }),
          JSON.stringify({ session: 'a', version: 2, reason: '500 files changed' }),
        ] as const,
      )
    }),
  against: 'parsing it',
  unavoidable: () =>
    withTurns(async (page) => {
      await page.goto('about:blank')
      return page.evaluate((text) => {
        const start = performance.now()
        JSON.parse(text)
        return performance.now() - start
      }, JSON.stringify(largeChange()))
    }),
}
