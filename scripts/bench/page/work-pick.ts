import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage } from '../input/in-page.ts'
import type { Row } from '../input/row.ts'

const CHANGES = Array.from({ length: 1000 }, (_, at) => workItem(`change-${at}`))

interface Page {
  document: {
    body: { offsetHeight: number }
    getElementById(id: string): { click(): void }
    querySelectorAll(match: string): ArrayLike<{ click(): void }>
  }
}

/** Measures how long it takes to redraw the list for selecting changes, and then to select one, in milliseconds. */
function timePicks(): Promise<{ drawn: number; ticked: number }> {
  return inPage(async (page) => {
    await playEngineIn(page, CHANGES)
    await page.locator('#sideMenuBtn').click()
    await page.getByText('Pick what to show…').click()
    await page.locator('#pickRows [data-pick]').first().waitFor()
    return page.evaluate(() => {
      const { document } = globalThis as unknown as Page
      const time = (run: () => void) => {
        const start = performance.now()
        run()
        return performance.now() - start + 0 * document.body.offsetHeight
      }
      const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
      const boxes = document.querySelectorAll('#pickRows [data-pick]')
      const drawn = median(Array.from({ length: 11 }, () => time(() => document.getElementById('pickAll').click())))
      const ticked = median(Array.from({ length: 301 }, (_, at) => time(() => boxes[at]!.click())))
      return { drawn, ticked }
    })
  })
}

export const pickTick: Row = {
  name: 'a tick among 1,000 changes to pick from',
  measure: async () => (await timePicks()).ticked,
  against: 'drawing that list',
  unavoidable: async () => (await timePicks()).drawn,
}
