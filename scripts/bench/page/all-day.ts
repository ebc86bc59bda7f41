import type { Page } from 'playwright-core'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage } from '../input/in-page.ts'
import { largeChange } from '../input/large-change.ts'
import type { Row } from '../input/row.ts'

// What a reviewer does all day, in the page as it is, on a machine a quarter as fast as this one.

const SLOWED = 4
const TIMES = 9

/** The large change with no more files than these; its first file has 3,000 lines. */
function changeOf(count: number): Analysis {
  const { files, nodes, edges, ...rest } = largeChange()
  const [first, ...others] = files.slice(0, count)
  const hunk = first!.hunks[0]!
  const lines = Array.from({ length: 3000 }, (_, at) => ({ ...hunk.lines[at % 100]!, newNo: at + 1 }))
  const kept = [{ ...first!, added: lines.length, hunks: [{ ...hunk, lines }] }, ...others]
  const paths = new Set(kept.map(({ path }) => path))
  const shown = nodes.filter((node, at) =>
    node.status === 'context' || node.type !== 'file' ? at % 500 < count : paths.has(node.file!),
  )
  const ids = new Set(shown.map(({ id }) => id))
  return { ...rest, files: kept, nodes: shown, edges: edges.filter(({ from, to }) => ids.has(from) && ids.has(to)) }
}

const comments = [40, 900, 2100].map((line): Comment => {
  const target = { file: largeChange().files[0]!.path, line, code: '' }
  return { id: `c${line}`, text: 'Why?', target, status: 'open', createdAt: '2026-01-05T10:00:00.000Z' }
})

/** What the browser tells of the keys and clicks that it was given. */
interface Presses {
  presses: { duration: number }[]
}

/** How long it takes most often from pressing something until the page shows what it does, in milliseconds. */
async function timeOf(
  files: number,
  begin: (page: Page) => Promise<void>,
  press: (page: Page, at: number) => Promise<void>,
) {
  return inPage(async (page) => {
    const analysis = changeOf(files)
    const answers = {
      '/api/analysis': (url: URL) => ({ ...analysis, head: url.searchParams.get('s'), version: 1 }),
      '/api/comments': comments,
      '/api/viewed': { ok: true },
    }
    await playEngineIn(page, [workItem('a'), workItem('b')], { answers })
    await page.locator('.react-flow__node').first().waitFor()
    await begin(page)
    await page.evaluate(`presses = []
      new PerformanceObserver((list) => presses.push(...list.getEntries())).observe({ type: 'event', durationThreshold: 16 })`)
    const session = await page.context().newCDPSession(page)
    await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWED })
    const times: number[] = []
    // The first ones only warm up the compiler.
    for (let at = 0; at < TIMES + 3; at++) {
      await press(page, at)
      // Until all that it brought is done, also what waits for a quiet moment.
      await page.waitForTimeout(700)
      const longest = await page.evaluate(() => {
        const { presses } = globalThis as unknown as Presses
        return Math.max(16, ...presses.splice(0).map(({ duration }) => duration))
      })
      if (at > 2) times.push(longest)
    }
    return times.sort((a, b) => a - b)[Math.floor(TIMES / 2)]!
  })
}

const row = (name: string, limit: number, measure: () => Promise<number>): Row => ({
  name,
  measure,
  against: 'what people feel as at once',
  unavoidable: async () => limit,
})

const press = (key: string) => (page: Page) => page.keyboard.press(key)

/** Each with a change of 65 files, and with one of 500. */
export const allDay: Row[] = [
  { files: 65, limit: 100 },
  { files: 500, limit: 150 },
].flatMap(({ files, limit }) => [
  row(`the next file of ${files}`, limit, () => timeOf(files, press(']'), press(']'))),
  row(`another change of ${files} files`, limit, () =>
    timeOf(
      files,
      async () => {},
      (page, at) =>
        page
          .locator('#sessions')
          .getByText(at % 2 ? 'Change a' : 'Change b')
          .click(),
    ),
  ),
  row(`a letter in a commented file, with ${files} files`, limit, () =>
    timeOf(
      files,
      async (page) => {
        await page.keyboard.press(']')
        await page.keyboard.press('c')
      },
      press('x'),
    ),
  ),
])
