import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import type { WorkItem } from '../../common/records/work.ts'
import { playEngine } from './page.ts'
import type { PlayedEngine, PlayOptions } from './played-engine.ts'

interface Options extends Omit<PlayOptions, 'script'> {
  /** Files (from `ui/`) whose exports the page has in `modules`. */
  files?: string[]
}

/**
 * Opens our page on a played engine, with its `ports` and `reviewState`: a test can call and stand in for
 * other rooms.
 */
export async function playWithPorts(
  changes: WorkItem[],
  { files = [], ...options }: Options = {},
): Promise<PlayedEngine> {
  const { outputFiles } = await build({
    stdin: {
      contents: `import './main.ts'
        import { ports } from './core/ports.ts'
        import { reviewState } from './core/review-state.ts'
        ${files.map((file, at) => `import * as file${at} from './${file}'`).join('\n')}
        const modules = { ${files.map((_, at) => `...file${at}`).join(', ')} }
        Object.assign(window, { ports, reviewState, modules })`,
      resolveDir: fileURLToPath(new URL('../../ui', import.meta.url)),
    },
    bundle: true,
    write: false,
    format: 'esm',
    jsx: 'automatic',
  })
  return playEngine(changes, { ...options, script: outputFiles[0]!.text })
}
