import type { EntryPoint } from '../../common/records/findings.ts'
import { analyze } from '../../src/analysis/analyze.ts'
import { scratchRepo, writeFiles } from './scratch.ts'

/** Returns the entry points of an application, by path of its files. */
export function entriesIn(files: Readonly<Record<string, string>>): readonly EntryPoint[] {
  const repo = scratchRepo({ 'README.md': 'Shop' })
  writeFiles(repo, files)
  return analyze(repo, { atlas: null }).entries
}

/** Returns the full paths of the routes in these files. Each file starts with a line "=== path". */
export function routesOf(files: string): string[] {
  const texts = files.split(/^=== /m).slice(1)
  return entriesIn(Object.fromEntries(texts.map((file) => file.split(/\n(.*)/s, 2))))
    .map(({ key }) => key)
    .sort()
}
