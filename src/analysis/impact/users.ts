import { basename, dirname } from 'node:path/posix'
import { DATA } from '../../packs/shared/project.ts'
import { namesIn } from '../calls/names-in-file.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { importedNames } from '../text/imported-names.ts'
import { isSource, READER_GLOBS } from '../text/source-files.ts'
import type { ChangedModule } from './changed-modules.ts'
import { importName, packageOf } from './module-names.ts'
import { EXPORTED, type Taken } from './uses.ts'

/** Shorter names occur everywhere, so they aren't searched for. */
const SHORTEST_NAME = 3
const MOST_CANDIDATES = 2000
const MOST_NAMES = 200

/** By path: the changed modules that the file uses. */
export type Users = ReadonlyMap<string, readonly ChangedModule[]>

/** Returns the files that import changed modules, or use them within their package. */
export function directUsers(run: Run, modules: readonly ChangedModule[], { linksOf }: Taken): Users {
  const byPath = new Map(modules.map((module) => [module.path, module]))
  const users = new Map<string, readonly ChangedModule[]>()
  for (const path of naming(run, modules)) {
    const used = linksOf(path).flatMap((target) => byPath.get(target) ?? [])
    if (used.length > 0) users.set(path, used)
  }
  return users
}

/** Returns the files that use a changed module only through the re-exports of a direct user. */
export function furtherUsers(run: Run, direct: Users, { usesIn }: Taken): Users {
  const passedOn = new Set([...direct].flatMap(([path, used]) => (reexports(run, path) ? used : [])))
  const changed = new Set(run.files.map(({ path }) => path))
  const users = new Map<string, readonly ChangedModule[]>()
  for (const path of mentioning(run, [...passedOn])) {
    if (changed.has(path)) continue
    const files = new Set(usesIn(path).map(({ file }) => file))
    const used = [...passedOn].filter((module) => files.has(module.path) && !direct.get(path)?.includes(module))
    if (used.length > 0) users.set(path, used)
  }
  return users
}

/** Whether a file re-exports names of others, perhaps after importing them. */
const reexports = ({ known }: Run, path: string): boolean =>
  basename(path) === '__init__.py' ||
  known(path, namesIn).given.some(({ from }) => from) ||
  known(path, exportsImported)

function exportsImported(text: string): boolean {
  const exported = new Set(
    text
      .match(EXPORTED)
      ?.join()
      .match(/[\w$]+/g),
  )
  return exported.size > 0 && importedNames(text).some(({ local }) => exported.has(local))
}

/** Whether a file re-exports changed names of a module, so that it may affect others. */
export function passesOn(run: Run, path: string, { path: module, symbols }: ChangedModule): boolean {
  if (symbols.size === 0) return false
  if (basename(path) === '__init__.py')
    return (
      run
        .textOf(path)
        .match(/\w+/g)
        ?.some((word) => symbols.has(word)) ?? false
    )
  return run
    .known(path, namesIn)
    .given.some(({ own, from }) => from?.includes(importName(module)) && (own === '*' || symbols.has(own)))
}

/** Returns the files that contain a name under which a changed module may be imported, or used within its package. */
function naming(run: Run, modules: readonly ChangedModule[]): string[] {
  const names = modules.flatMap(({ path, symbols }) => {
    const called = packageOf(path) === undefined ? [] : [basename(dirname(path)), ...symbols.keys()]
    const name = importName(path)
    // Most changes edit texts like `lang/en.json`, and the module that loads them is always the same.
    return DATA.test(path) && name.length < SHORTEST_NAME ? called : [name, ...called]
  })
  const patterns = [...new Set(names)].flatMap((name) => {
    if (name === 'index' || !name) return []
    return name.length >= SHORTEST_NAME ? name : importsOf(name)
  })
  return mayHold(run, { patterns, as: 'text', globs: READER_GLOBS }, MOST_CANDIDATES).filter(isSource)
}

/**
 * Returns the texts with which a module with a very short name is imported, such as `@/lib/db`. The name alone would
 * match nearly every file.
 */
const importsOf = (name: string): string[] => [
  ...[`'`, '"', '.js', '.ts'].map((end) => `/${name}${end}`),
  `.${name} import `,
  `import ${name}`,
]

/** Returns the files that contain a changed name of these modules. If there are too many names, breaking ones win. */
function mentioning(run: Run, modules: readonly ChangedModule[]): string[] {
  const names = modules
    .flatMap(({ symbols }) => [...symbols])
    .filter(([name]) => name.length >= SHORTEST_NAME)
    .sort(([, a], [, b]) => Number(a.why === 'changed') - Number(b.why === 'changed'))
    .map(([name]) => name)
  const patterns = [...new Set(names)].slice(0, MOST_NAMES)
  return mayHold(run, { patterns, as: 'words', globs: READER_GLOBS }, MOST_CANDIDATES).filter(isSource)
}
