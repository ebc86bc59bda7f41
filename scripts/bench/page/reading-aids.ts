import type { Page } from 'playwright-core'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { RiskSet } from '../../../common/records/risks.ts'
import type { Story } from '../../../common/records/story.ts'
import type { Walkthrough } from '../../../common/records/walkthrough.ts'
import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage, pageScript } from '../input/in-page.ts'
import { largeChange, list } from '../input/large-change.ts'
import type { Row } from '../input/row.ts'

/** A change with its AI texts. */
interface Told {
  analysis: Analysis
  story: Story
  risks: RiskSet
  walk: Walkthrough
}

/** Returns a large change with 120 lines of story, 60 risks and 80 steps, or with a tenth of everything. */
function toldOf(scale: 1 | 0.1): Told {
  const whole = largeChange()
  const files = whole.files.slice(0, 500 * scale)
  const kept = new Set([...files.map(({ path }) => `file:${path}`), ...list(300 * scale, (at) => `op:do${at}`)])
  const nodes = whole.nodes.filter(({ id, type }, at) => kept.has(id) || (type === 'sink' && at % (1 / scale) === 0))
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = whole.edges.filter(({ from, to }) => ids.has(from) && ids.has(to))
  const path = (at: number) => files[at % files.length]!.path
  const made = { model: 'some/model', at: 1 }
  return {
    analysis: { ...whole, files, nodes, edges, version: 1 },
    story: {
      state: 'ready',
      model: made.model,
      summary: 'Everything is loaded in another way',
      files: list(120 * scale, (at) => {
        const change = `Loads \`value${at}\` when it is needed`
        return { path: path(at), id: `file:${path(at)}`, kind: 'code', change, role: 'Loads values', affects: [] }
      }),
    },
    risks: {
      ...made,
      risks: list(60 * scale, (at) => {
        const text = `When \`value${at}\` is missing, the order is saved twice`
        const cite = [{ file: path(at), line: 1 + at }]
        const place = { file: path(at), hunks: [0], key: `risk-${at}`, cite }
        return { tier: at % 3 ? 'check' : 'must', kind: 'data', headline: `Order ${at} is saved twice`, text, ...place }
      }),
    },
    walk: {
      ...made,
      intro: 'From the screens down to the tables',
      steps: list(80 * scale, (at) => ({ file: path(at), hunks: [0], text: 'Loads its values. It waits for them.' })),
      leftOut: 0,
    },
  }
}

interface Box {
  cloneNode(): Box
  replaceWith(other: Box): void
}

/** The markup that the page's modules create. */
type View = object

interface AidsPage {
  document: { createElement(name: string): Box; querySelector(match: string): Box | null }
  engine: EventTarget
  aids: {
    aidsState: { story: Story & { session: string } }
    pageState: { analysis: Analysis }
    tourState: { tour: object }
    walkthroughCache: Map<string, { state: string; walkthrough: Walkthrough }>
    keepRisks(change: string, answer: object): void
    redraw(view: string): void
    draw(el: Box, view: View): void
    higherLayers: {
      renderMustRisks(): View
      renderWorthChecking(): View
      renderWalkHeader(): View
      riskCardsForFile(path: string, hunk: number, hunks: number, lines: number[]): Map<number, View>
    }
  }
}

const SCRIPT = `
  import './main.ts'
  import { aidsState } from './core/state/aids-state.ts'
  import { higherLayers } from './review/higher-layers.ts'
  import { redraw } from './core/state/redraw.ts'
  import { keepRisks } from './core/risk-model.ts'
  import { pageState } from './core/state/state.ts'
  import { tourState, walkthroughCache } from './core/walk-model.ts'
  import { draw } from './kit/markup/draw.ts'
  window.aids = { aidsState, higherLayers, redraw, keepRisks, pageState, tourState, walkthroughCache, draw }`

async function withAids<T>(run: (page: Page) => Promise<T>): Promise<T> {
  const script = await pageScript(SCRIPT)
  return inPage(async (page) => {
    await playEngineIn(page, [workItem('a')], { script })
    await page.locator('#story :text("files")').first().waitFor()
    return run(page)
  })
}

/** Measures how long it takes to draw the reading aids, and to draw them again, in milliseconds. */
function timeAids(scale: 1 | 0.1): Promise<{ first: number; again: number }> {
  return withAids((page) =>
    page.evaluate((told) => {
      const { aids, document } = globalThis as unknown as AidsPage
      const { renderMustRisks, renderWorthChecking, renderWalkHeader, riskCardsForFile } = aids.higherLayers
      const drawAll = (els: readonly Box[]) => {
        aids.redraw('strip')
        // The cards of the file in the pane.
        const cards = [...riskCardsForFile(told.analysis.files[0]!.path, 0, 1, [1, 2, 3]).values()]
        const views = [renderMustRisks(), renderWorthChecking(), renderWalkHeader(), ...cards]
        for (const [at, view] of views.entries()) aids.draw(els[at]!, view)
      }
      const times = { first: 0, again: 0 }
      const RUNS = 20
      for (let n = 0; n < RUNS; n++) {
        aids.pageState.analysis = structuredClone(told.analysis)
        aids.aidsState.story = { ...structuredClone(told.story), session: 'a' }
        aids.keepRisks('a', { state: 'ready', risks: { ...structuredClone(told.risks), at: n }, marks: {} })
        aids.walkthroughCache.set('a', { state: 'ready', walkthrough: structuredClone(told.walk) })
        aids.tourState.tour = { at: 'a', step: 1 }
        const strip = document.querySelector('#story')!
        strip.replaceWith(strip.cloneNode())
        const els = Array.from({ length: 10 }, () => document.createElement('div'))
        const start = performance.now()
        drawAll(els)
        const between = performance.now()
        drawAll(els)
        times.first += (between - start) / RUNS
        times.again += (performance.now() - between) / RUNS
      }
      return times
    }, toldOf(scale)),
  )
}

export const aidsAgain: Row = {
  name: 'strip, risk cards and route of a change of 500 files, drawn again',
  measure: async () => (await timeAids(1)).again,
  against: 'their first drawing',
  unavoidable: async () => (await timeAids(1)).first,
}

export const aidsOfLargeChange: Row = {
  name: 'strip, risk cards and route of a change of 500 files',
  measure: async () => (await timeAids(1)).first,
  against: 'those of 50 files',
  unavoidable: async () => (await timeAids(0.1)).first,
}

/** Counts the requests for the story after this many events within a second. */
const askedAfter = (events: number) => () =>
  withAids(async (page) => {
    let asked = 0
    await page.route('**/api/story?*', (route) => {
      asked++
      return route.fulfill({ json: toldOf(1).story })
    })
    await page.evaluate(async (events) => {
      const { engine } = globalThis as unknown as AidsPage
      const start = performance.now()
      for (let n = 0; n < events; n++) {
        engine.dispatchEvent(new MessageEvent('story', { data: '{"session":"a"}' }))
        await new Promise((done) => setTimeout(done, start + ((n + 1) * 1000) / events - performance.now()))
      }
      await new Promise((done) => setTimeout(done, 1000))
    }, events)
    return asked
  })

export const storyEvents: Row = {
  name: 'requests of the page for a story after 100 events within a second',
  unit: 'times',
  measure: askedAfter(100),
  against: 'after one event',
  unavoidable: askedAfter(1),
}
