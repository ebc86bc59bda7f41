import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import type { WorkItem } from '../../common/records/work.ts'
import { playEngine } from './page.ts'
import type { PlayedEngine } from './played-engine.ts'

/**
 * Opens our page on a played engine, with its `ports` and `reviewState`: a test can call and stand in for
 * other rooms.
 */
export async function playWithPorts(changes: WorkItem[]): Promise<PlayedEngine> {
  const { outputFiles } = await build({
    stdin: {
      contents: `import './main.ts'
        import { ports } from './core/ports.ts'
        import { reviewState } from './core/review-state.ts'
        Object.assign(window, { ports, reviewState })`,
      resolveDir: fileURLToPath(new URL('../../ui', import.meta.url)),
    },
    bundle: true,
    write: false,
    format: 'esm',
    jsx: 'automatic',
  })
  return playEngine(changes, { script: outputFiles[0]!.text })
}
