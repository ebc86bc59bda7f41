import type { Page } from 'playwright-core'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage } from '../input/in-page.ts'
import { largeChange } from '../input/large-change.ts'
import type { Row } from '../input/row.ts'

// Measures frequent actions in the whole page, for a machine that is four times slower than this one.

const SLOWED = 4
const TIMES = 9

/** Returns the large change, reduced to this many files. The first one has 3,000 lines. */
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

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** All times are in microseconds. `tdur` is the processor time of the thread. */
  ts: number
  dur?: number
  tdur?: number
  args: { data?: { type?: string } }
}

const TRACED = ['devtools.timeline', 'disabled-by-default-devtools.timeline']

/**
 * Returns the median processor time from a key press or click until the frame that shows its result, in milliseconds.
 * Work after this frame doesn't count, and neither does the load of other programs.
 */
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
    const pressAll = async (times: number) => {
      for (let at = 0; at < times; at++) {
        await press(page, at)
        // Wait for everything that follows, including work that the page does when it is idle.
        await page.waitForTimeout(700)
      }
    }
    // The first runs only warm up the compiler.
    await pressAll(4)
    const browser = page.context().browser()!
    await browser.startTracing(page, { categories: TRACED })
    await pressAll(TIMES)
    const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] }
    const times = untilSeen(traceEvents).sort((a, b) => a - b)
    return SLOWED * times[Math.floor(times.length / 2)]!
  })
}

/** Returns the thread's processor time from each press or click until the next frame is committed, in milliseconds. */
function untilSeen(events: readonly TraceEvent[]): number[] {
  const endOf = ({ ts, dur = 0 }: TraceEvent) => ts + dur
  return events.flatMap((press) => {
    if (press.name !== 'EventDispatch' || !/^(?:keydown|click)$/.test(press.args.data?.type ?? '')) return []
    const after = events
      .filter(({ pid, tid, ts }) => pid === press.pid && tid === press.tid && ts >= press.ts)
      .sort((a, b) => a.ts - b.ts || endOf(b) - endOf(a))
    const seen = after.find(({ name, ts }) => name === 'Commit' && ts > endOf(press))
    if (!seen) return []
    let [end, time] = [0, 0]
    for (const event of after) {
      // A nested event is included in the outer one.
      if (event.ts < end || endOf(event) > endOf(seen)) continue
      end = endOf(event)
      time += event.tdur ?? 0
    }
    return [time / 1000]
  })
}

const row = (name: string, limit: number, measure: () => Promise<number>): Row => ({
  name,
  measure,
  against: 'the limit for an instant response',
  unavoidable: async () => limit,
})

const press = (key: string) => (page: Page) => page.keyboard.press(key)

/** Each action is measured with a change of 65 files, and with one of 500. */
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
