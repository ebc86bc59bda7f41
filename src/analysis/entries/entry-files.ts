import { ENTRY_GREPS } from '../../packs/registry.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { mayFit, mayHold } from '../reading/search.ts'
import { isSource, READER_GLOBS, TEST_FILE } from '../text/source-files.ts'

const MOST_ENTRY_FILES = 400
const MOST_FOUND = 400
const MOST_NAMES = 60
const MOST_CALLERS = 300
const SHORTEST_NAME = 4

/** The files whose entry points the change may concern; `names` are those of the functions that it changed. */
export function entryFiles(run: Run, names: readonly string[]): Set<string> {
  const layerByPath = (path: string) =>
    isSource(path) && !TEST_FILE.test(path) && !IGNORE.test(path) ? roleOf(path, run.config, '') : 'test'
  const mayDeclare = (path: string) => layerByPath(path) !== 'test'
  const changed = run.reviewed
    .filter(({ path, layer, status }) => layer !== 'schema' && status !== 'deleted' && mayDeclare(path))
    .map(({ path }) => path)
  const placed = new Set([...run.workingFiles].filter((path) => layerByPath(path) === 'entry'))
  const few = placed.size <= MOST_ENTRY_FILES
  const files = new Set(
    few
      ? [...placed, ...mayFit(run, ENTRY_GREPS, MOST_FOUND).filter(mayDeclare)]
      : changed.filter((path) => placed.has(path)),
  )
  const callers = callingFiles(run, names).filter((path) => !files.has(path) && mayDeclare(path))
  const placedFirst = callers.sort((a, b) => Number(placed.has(b)) - Number(placed.has(a)))
  return new Set([...files, ...placedFirst.slice(0, MOST_CALLERS), ...changed])
}

function callingFiles(run: Run, names: readonly string[]): string[] {
  const patterns = [...new Set(names)].filter((name) => name.length >= SHORTEST_NAME).slice(0, MOST_NAMES)
  return mayHold(run, { patterns, as: 'words', globs: READER_GLOBS })
}
