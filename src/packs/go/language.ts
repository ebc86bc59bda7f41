import { listWorkingFiles, readWorking } from '../../git/files.ts'
import { knownFiles } from '../../git/known-files.ts'
import type { FileList, LanguageReader } from '../contract.ts'
import * as calls from './calls.ts'
import { readQueries } from './data/sqlc.ts'
import { goApp } from './examples/app.ts'
import { declaredIn, type GoIndex, type GoneNames, importedPackage, indexPackages, withGone } from './packages.ts'
import { declarations, dependencies, functions, importsOf } from './reader.ts'

const MOST_QUERY_FILES = 200
// Migrations and dumps of a schema name no queries.
const NO_QUERIES = /(?:^|\/)(?:migrations?|schema)(?:\/|\.sql$)/

let root = ''
const indexes = new WeakMap<FileList, GoIndex>()
const withGoneNames = new WeakMap<GoneNames, { of: GoIndex; index: GoIndex }>()

const readFile = (path: string) => readWorking(root, path)

function indexOf(files: FileList): GoIndex {
  const known = indexes.get(files)
  if (known) return known
  const read = knownFiles(root, ['*.go'])
  const index = indexPackages(files, readFile, (path) => read(path, declaredIn))
  indexes.set(files, index)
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
  files: /\.go$/,
  globs: ['*.go'],
  comment: /^\s*\/\//,
  functions,
  declarations,
  imports: importPaths,
  valueImports: importPaths,
  // Go writes every name of another package through that package.
  namedImports: () => new Map(),
  moduleImports: () => new Map(),
  importedFrom: (path, text, name, files) => calls.definitionOf(indexOf(files), path, text, name)?.file,
  resolve(_path, specifier, files, repo) {
    root = repo ?? root
    return importedPackage(indexOf(files), specifier)?.files[0]
  },
  callsIn: (path, text, piece, files, gone) => calls.callsIn(indexWith(files, gone), path, text, piece),
  callsWithin: (path, text, piece, files) => calls.callsWithin(indexOf(files), path, text, piece),
  links: (path, text, files, gone) => [
    ...new Set(calls.callsIn(indexWith(files, gone), path, text, text).map(({ file }) => file)),
  ],
  definitionOf: (path, text, handler, files) => calls.definitionOf(indexOf(files), path, text, handler),
  prepare(repo) {
    root = repo
    readQueries(() => queryFiles(repo).map((path) => readWorking(repo, path)))
  },
  manifests: { files: /(?:^|\/)go\.mod$/, dependencies },
  example: goApp,
}
