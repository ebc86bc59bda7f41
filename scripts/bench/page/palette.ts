import type { Analysis } from '../../../common/records/analysis.ts'
import { playEngineIn } from '../../../test/support/page/played-engine.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { inPage } from '../input/in-page.ts'
import type { Row } from '../input/row.ts'

const PATHS = Array.from({ length: 20_000 }, (_, at) => {
  return `packages/area-${at % 12}/src/feature-${at % 60}/part-${at % 300}/Module${at}.ts`
})

function manyFiles(): Analysis {
  const { files, ...rest } = sampleChange()
  const { hunks: _, ...file } = files[4]!
  return {
    ...rest,
    version: 1,
    nodes: [],
    edges: [],
    ops: [],
    files: PATHS.map((path) => ({ ...file, path, hunks: [] })),
  }
}

interface Field extends EventTarget {
  value: string
}

export const paletteKey: Row = {
  name: 'a key in the palette over 20,000 files',
  measure: () =>
    inPage(async (page) => {
      await playEngineIn(page, [workItem('a')], { answers: { '/api/analysis': manyFiles() } })
      await page.locator('#ftree [data-tdir]').first().waitFor()
      await page.keyboard.press('Meta+k')
      return page.evaluate(() => {
        const { document } = globalThis as unknown as {
          document: { getElementById(id: string): Field; body: { offsetHeight: number } }
        }
        const times = Array.from('module1module2module3', (_, at, text = 'module1module2module3') => {
          const field = document.getElementById('paletteInput')
          const start = performance.now()
          field.value = text.slice(at - (at % 7), at + 1)
          field.dispatchEvent(new Event('input', { bubbles: true }))
          return performance.now() - start + 0 * document.body.offsetHeight
        })
        return times.sort((a, b) => a - b)[10]!
      })
    }),
  against: 'making their paths lower case',
  unavoidable: () =>
    inPage((page) =>
      page.evaluate((paths) => {
        const times = Array.from({ length: 21 }, () => {
          const start = performance.now()
          const lower = paths.map((path) => path.toLowerCase())
          return performance.now() - start + 0 * lower.length
        })
        return times.sort((a, b) => a - b)[10]!
      }, PATHS),
    ),
}
