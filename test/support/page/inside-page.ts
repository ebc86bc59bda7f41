import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { build, type Plugin } from 'esbuild'
import type { WorkItem } from '../../../common/records/work.ts'
import { playEngine } from './page.ts'
import type { PlayedEngine, PlayOptions } from './played-engine.ts'

/**
 * Opens the page on a mock engine, with the exports of all its modules in `inside`. Tests can read and call them, and
 * assign functions to replace them.
 */
export async function playInside(
  changes: WorkItem[],
  options: Omit<PlayOptions, 'script'> = {},
): Promise<PlayedEngine> {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('../../../ui/main.ts', import.meta.url))],
    bundle: true,
    write: false,
    format: 'esm',
    jsx: 'automatic',
    plugins: [exposed],
  })
  return playEngine(changes, { ...options, script: outputFiles[0]!.text })
}

/** Adds setters to each module, since an exported function can only be replaced from inside its module. */
const exposed: Plugin = {
  name: 'exposed',
  setup({ onLoad }) {
    onLoad({ filter: /\/ui\/.*\.tsx?$/ }, async ({ path }) => {
      const text = await readFile(path, 'utf8')
      const members = [...text.matchAll(/^export (?:async )?(function|const) (\w+)/gm)].map(([, kind, name]) => {
        const set = kind === 'function' ? `set(run) { ${name} = run }, ` : ''
        return `${name}: { get: () => ${name}, ${set}configurable: true }`
      })
      const line = `Object.defineProperties(globalThis.inside ??= {}, { ${members.join(', ')} })`
      return { contents: `${text}\n${line}\n`, loader: path.endsWith('x') ? 'tsx' : 'ts' }
    })
  },
}
