import { sameItems } from '../../../common/same-items.ts'
import { knownFiles, type ReadFile } from '../../git/files/known-files.ts'
import { listWorkingFiles, readWorking } from '../../git/files/working-files.ts'
import type { FileList, LanguageReader } from '../contract.ts'
import { settingsIn } from '../shared/file-lists.ts'
import * as calls from './calls.ts'
import { readQueries } from './data/sqlc.ts'
import { goApp } from './examples/app.ts'
import { changedWords } from './index-changes.ts'
import {
  declaredIn,
  type GoIndex,
  type GoneNames,
  importedPackage,
  indexPackages,
  isShared,
  withGone,
} from './packages.ts'
import { creates, declarations, dependencies, functions, importsOf, typesIn } from './reader.ts'

const MOST_QUERY_FILES = 200
// Migrations and schemas contain no named queries.
const NO_QUERIES = /(?:^|\/)(?:migrations?|schema)(?:\/|\.sql$)/

/** The repository that is being read. A new object invalidates all indexes. */
let reading: { root: string; read?: WeakRef<ReadFile> } = { root: '' }

interface Indexed {
  index: GoIndex
  /** The value of `reading` when the files were last checked. */
  reading: typeof reading
}

const indexes = new WeakMap<FileList, Indexed>()
const withGoneNames = new WeakMap<GoneNames, { of: GoIndex; index: GoIndex }>()

/** Returns the same index as long as the files declare the same names. */
function indexOf(files: FileList): GoIndex {
  const known = indexes.get(files)
  if (known?.reading === reading) return known.index
  const { root } = reading
  const read = reading.read?.deref() ?? knownFiles(root, ['*.go'])
  const declared = new Map(
    Array.from(files)
      .filter(isShared)
      .map((path) => [path, read(path, declaredIn)]),
  )
  const isKnown =
    known &&
    settingsIn(files) &&
    [...declared].every(([path, names]) => sameItems(names, known.index.declared.get(path) ?? []))
  const index = isKnown
    ? known.index
    : indexPackages(files, settingsIn(files) ?? ((path) => readWorking(root, path)), (path) => declared.get(path) ?? [])
  indexes.set(files, { index, reading })
  return index
}

function indexWith(files: FileList, gone?: GoneNames): GoIndex {
  const of = indexOf(files)
  if (!gone) return of
  const known = withGoneNames.get(gone)
  const index = known?.of === of ? known.index : withGone(of, gone)
  withGoneNames.set(gone, { of, index })
  return index
}

const importPaths = (text: string) => importsOf(text).map(({ path }) => path)

function queryFiles(repo: string): string[] {
  try {
    const files = listWorkingFiles(repo, ['*.sql']).filter((path) => !NO_QUERIES.test(path))
    return files.slice(0, MOST_QUERY_FILES)
  } catch {
    return []
  }
}

export const goReader: LanguageReader = {
  id: 'go',
  name: 'Go',
  syntax: 'script',
  passing: 'positions',
  sharesFolder: true,
  files: /\.go$/,
  globs: ['*.go'],
  comment: /^\s*\/\//,
  functions,
  declarations,
  pureTypes: typesIn,
  creates,
  imports: importPaths,
  valueImports: importPaths,
  // In Go, the name of a package always precedes the names in it.
  namedImports: () => new Map(),
  moduleImports: () => new Map(),
  importedFrom: (path, text, name, files) => calls.definitionOf(indexOf(files), path, text, name)?.file,
  resolve(_path, specifier, files, repo) {
    if (repo !== undefined && repo !== reading.root) reading = { root: repo }
    return importedPackage(indexOf(files), specifier)?.files[0]
  },
  callsIn: (path, text, piece, files, gone) => calls.callsIn(indexWith(files, gone), path, text, piece),
  callsWithin: (path, text, piece, files) => calls.callsWithin(indexOf(files), path, text, piece),
  links: (path, text, files, gone) => [
    ...new Set(calls.callsIn(indexWith(files, gone), path, text, text).map(({ file }) => file)),
  ],
  definitionOf: (path, text, handler, files, line) => calls.definitionOf(indexOf(files), path, text, handler, line),
  index: indexOf,
  changedWords,
  prepare(repo, read) {
    // Weak, because it may keep a whole analysis in memory.
    reading = { root: repo, read: read && new WeakRef(read) }
    readQueries(() => queryFiles(repo).map((path) => readWorking(repo, path)))
  },
  manifests: { files: /(?:^|\/)go\.mod$/, dependencies },
  example: goApp,
}
