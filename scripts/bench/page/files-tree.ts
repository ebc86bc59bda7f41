import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Analysis } from '../../../common/records/analysis.ts'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { inPage, pageScript } from '../input/in-page.ts'
import type { Row } from '../input/row.ts'

const FILES = 3000

function manyFiles(): Analysis {
  const { files, ...rest } = sampleChange()
  const paths = Array.from({ length: FILES }, (_, at) => {
    return `packages/area-${at % 12}/src/feature-${at % 60}/part-${at % 300}/Module${at}.ts`
  })
  return { ...rest, nodes: [], edges: [], ops: [], files: paths.map((path) => ({ ...files[4]!, path })) }
}

interface TreePage {
  document: { body: { offsetHeight: number }; getElementById(id: string): { hidden: boolean } }
  tree: {
    renderFileTree(): void
    moveTreeCursor(key: string): void
    pageState: { openId: string; analysisOf: string; analysis: Analysis }
    analysisCache: Map<string, Analysis>
    treeFlags: { treeOpenDirs: Set<string> }
  }
}

/** Measures how long it takes to draw the whole tree, and then to move its cursor, in milliseconds. */
async function timeTree(): Promise<{ drawn: number; moved: number }> {
  const files = ['shell/files/tree/tree.ts', 'shell/files/cursors.ts', 'core/state/state.ts']
  const modules = files.map((file) => `export * from './${file}'`).join('\n')
  const content = await pageScript(modules, { format: 'iife', globalName: 'tree' })
  return inPage(async (page) => {
    const index = readFileSync(join(PKG_ROOT, 'dist/ui/index.html'), 'utf8')
    await page.setContent(index.replace(/<script type="module".*<\/script>/, ''))
    await page.addScriptTag({ content })
    return page.evaluate((analysis) => {
      const { document, tree } = globalThis as unknown as TreePage
      const time = (run: () => void) => {
        const start = performance.now()
        run()
        return performance.now() - start + 0 * document.body.offsetHeight
      }
      tree.pageState.openId = 'a'
      tree.pageState.analysisOf = 'a'
      tree.pageState.analysis = analysis
      tree.analysisCache.set('a', analysis)
      tree.treeFlags.treeOpenDirs = new Set(
        analysis.files.flatMap(({ path }) => path.split('/').map((_, at, parts) => parts.slice(0, at).join('/'))),
      )
      document.getElementById('secFiles').hidden = false
      const drawn = time(tree.renderFileTree)
      const moves = Array.from({ length: 51 }, () => time(() => tree.moveTreeCursor('j')))
      return { drawn, moved: moves.sort((a, b) => a - b)[25]! }
    }, manyFiles())
  })
}

export const treeCursor: Row = {
  name: 'moving the cursor in a tree of 3,000 files',
  measure: async () => (await timeTree()).moved,
  against: 'drawing that tree',
  unavoidable: async () => (await timeTree()).drawn,
}
