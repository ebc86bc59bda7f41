import { analyze } from '../../src/analysis/analyze.ts'
import { scratchRepo, writeFiles } from './scratch.ts'

/** Returns the full paths of the routes in these files. Each file starts with a line "=== path". */
export function routesOf(files: string): string[] {
  const repo = scratchRepo({ 'README.md': 'Shop' })
  const texts = files.split(/^=== /m).slice(1)
  writeFiles(repo, Object.fromEntries(texts.map((file) => file.split(/\n(.*)/s, 2))))
  return analyze(repo, { atlas: null })
    .entries.map(({ key }) => key)
    .sort()
}
