import { oncePer } from '../../../common/once.ts'
import type { FileList, FunctionRef } from '../../packs/contract.ts'
import { ENTRY_GREPS } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { VENDORED } from '../../packs/shared/project.ts'
import type { Run } from '../reading/run.ts'
import { mayFit, mayHold } from '../reading/search.ts'
import { isSource, READER_GLOBS } from '../text/source-files.ts'
import { entryDefsOf } from './definitions.ts'
import { isTest, layerByPath } from './tests.ts'

const MOST_ENTRY_FILES = 400
const MOST_MOUNTS = 4
const MOST_FOUND = 400
const MOST_NAMES = 60
const MOST_CALLERS = 300
const MOST_READ = 3000
const SHORTEST_NAME = 4

/** The criteria for finding files with affected entry points. */
interface Leads {
  functions: Iterable<FunctionRef>
  /** The names by which other code uses these functions. */
  names: readonly string[]
  /** Returns the files that mount routers. Some also declare routes, even without any of `names`. */
  mounting(): readonly string[]
  /** Returns the files whose routers others mount, with these others. */
  mounted(): ReadonlyMap<string, ReadonlySet<string>>
  /** Returns the files with routes that a program adds. */
  adding(): Iterable<string>
}

/** Returns the files whose entry points may be affected by a change of these functions. */
export function entryFiles(run: Run, { functions, names, mounting, mounted, adding }: Leads): Set<string> {
  const isShown = (path: string) => isTest(path, run.config)
  // An application may have a module for samples or tests, and then mounts its routes.
  const isMounted = (path: string, levels = MOST_MOUNTS): boolean =>
    levels > 0 && [...(mounted().get(path) ?? [])].some((other) => !isShown(other) || isMounted(other, levels - 1))
  const mayDeclare = (path: string) => !isShown(path) || (isSource(path) && !VENDORED.test(path) && isMounted(path))
  const changed = run.reviewed
    .filter(({ path, layer, status }) => layer !== 'schema' && status !== 'deleted' && mayDeclare(path))
    .map(({ path }) => path)
  const placed = entryPaths(run)
  const hidden = [...mounted().keys()].filter(isShown)
  const few = placed.size <= MOST_ENTRY_FILES
  const files = new Set(
    few
      ? [...placed, ...[...mayFit(run, ENTRY_GREPS, MOST_FOUND), ...mounting(), ...hidden].filter(mayDeclare)]
      : changed.filter((path) => placed.has(path)),
  )
  const callers = new Set([...callingFiles(run, names), ...importers(run, functions)])
  const others = [...callers].filter((path) => !files.has(path) && mayDeclare(path))
  // Common names occur everywhere. Files near the change are more likely to mean the changed function.
  const near = new Set(run.reviewed.flatMap(({ path }) => foldersAbove(path)))
  const rank = (path: string) =>
    foldersAbove(path).filter((folder) => near.has(folder)).length + (placed.has(path) ? MOST_FOLDERS + 1 : 0)
  const ranked = others.map((path) => ({ path, rank: rank(path) })).sort((a, b) => b.rank - a.rank)
  return new Set([...files, ...firstDeclaring(run, ranked), ...changed, ...adding()])
}

/** By the user's own rules for layers. The list of files is the same object until a file is added or removed. */
const knownEntryPaths = oncePer((_: FileList) => new Map<string, ReadonlySet<string>>())

/** Returns the files whose paths place them among the entry points. */
function entryPaths({ workingFiles, config }: Run): ReadonlySet<string> {
  const rules = config.own.map(({ layer, match }) => `${layer} ${match}`).join('\n')
  const known = knownEntryPaths(workingFiles)
  const paths = known.get(rules) ?? new Set([...workingFiles].filter((path) => layerByPath(path, config) === 'entry'))
  known.set(rules, paths)
  return paths
}

/** Returns the first files that declare entry points. Most callers don't. */
function firstDeclaring(run: Run, ranked: readonly { path: string }[]): string[] {
  const found: string[] = []
  for (const { path } of ranked.slice(0, MOST_READ)) {
    if (run.known(path, entryDefsOf).length > 0) found.push(path)
    if (found.length === MOST_CALLERS) break
  }
  return found
}

const MOST_FOLDERS = 2

/** Returns the top folders of a path, which identify the program in a monorepo. */
const foldersAbove = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .slice(0, MOST_FOLDERS)
    .map((_, at, folders) => folders.slice(0, at + 1).join('/'))

// Files with these names are imported by the name of their folder.
const OF_FOLDER = /^(?:index|__init__|mod|main)$/

/** Returns the files that may import functions with very short names. Searching for "get" would match everything. */
function importers(run: Run, functions: Iterable<FunctionRef>): string[] {
  const modules = Array.from(functions, ({ file, fn }) => (memberName(fn).length < SHORTEST_NAME ? file : []))
  const names = new Set(modules.flat().map(importedAs).filter(Boolean))
  return names.size > 0
    ? mayHold(run, { patterns: [...names].slice(0, MOST_NAMES), as: 'words', globs: READER_GLOBS })
    : []
}

/** Returns the last word of the name by which other files import a module. */
function importedAs(path: string): string {
  const [folder = '', name = ''] = path
    .replace(/\.[^./]+$/, '')
    .split('/')
    .slice(-2)
  const module = OF_FOLDER.test(name) || path.endsWith('.go') ? folder : name
  return module.split(/\W/).at(-1) ?? ''
}

function callingFiles(run: Run, names: readonly string[]): string[] {
  const patterns = [...new Set(names)].filter((name) => name.length >= SHORTEST_NAME).slice(0, MOST_NAMES)
  return mayHold(run, { patterns, as: 'words', globs: READER_GLOBS })
}
