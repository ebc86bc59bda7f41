import { ENTRY_GREPS } from '../packs/registry.ts'
import { IGNORE } from '../packs/shared/project.ts'
import { shortName } from './called-names.ts'
import { roleOf } from './roles.ts'
import { isSource, READER_GLOBS, type Run, TEST_FILE } from './run.ts'
import { mayFit, mayHold } from './search.ts'

const MOST_ENTRY_FILES = 400
const MOST_FOUND = 400
const MOST_NAMES = 60
const MOST_CALLERS = 300
const SHORTEST_NAME = 4

/** The files whose entry points the change may concern. */
export function entryFiles(run: Run, changedFunctions: Iterable<string>): Set<string> {
  const mayDeclare = (path: string) =>
    isSource(path) && !TEST_FILE.test(path) && !IGNORE.test(path) && roleOf(path, run.config, '') !== 'test'
  const changed = run.reviewed.filter(
    ({ path, layer, status }) => layer !== 'schema' && status !== 'deleted' && mayDeclare(path),
  )
  const named = new Set(
    [...run.workingFiles].filter((path) => mayDeclare(path) && roleOf(path, run.config, '') === 'entry'),
  )
  const few = named.size <= MOST_ENTRY_FILES
  const files = new Set(few ? named : changed.flatMap(({ path }) => (named.has(path) ? path : [])))
  if (few) for (const path of mayFit(run, ENTRY_GREPS, MOST_FOUND)) if (mayDeclare(path)) files.add(path)

  const callers = callingFiles(run, changedFunctions).filter((path) => !files.has(path) && mayDeclare(path))
  const byPlace = [...callers.filter((path) => named.has(path)), ...callers.filter((path) => !named.has(path))]
  for (const path of byPlace.slice(0, MOST_CALLERS)) files.add(path)
  for (const { path } of changed) files.add(path)
  return files
}

function callingFiles(run: Run, changedFunctions: Iterable<string>): string[] {
  const names = [...changedFunctions].map((key) => shortName(key.slice(key.lastIndexOf('#') + 1)))
  const patterns = [...new Set(names)].filter((name) => name.length >= SHORTEST_NAME).slice(0, MOST_NAMES)
  return mayHold(run, { patterns, as: 'words', globs: READER_GLOBS })
}
