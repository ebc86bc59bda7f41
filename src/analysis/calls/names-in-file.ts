import { groupBy } from '../../../common/group-by.ts'
import { once } from '../../../common/once.ts'
import type { Declared, FileList, FunctionRef, Given, Provided, TypedName } from '../../packs/contract.ts'
import { fileNamed, languageOf } from '../../packs/registry.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { importedNames } from '../text/imported-names.ts'
import { methodsIn } from './classes.ts'
import { importedWords } from './import-lines.ts'

interface FileNames {
  declared: string[]
  given: Given[]
  types: TypedName[]
}

/** Returns the individually imported names of a text, by local name. */
export function namesImported(path: string, text: string, files: FileList): Map<string, FunctionRef> {
  const { namedImports, resolveInherited } = languageOf(path)
  const found = namedImports(path, text, files)
  for (const { local, name, specifier } of resolveInherited ? importedNames(text) : []) {
    const file = name && !found.has(local) && resolveInherited?.(path, specifier, files)
    if (file) found.set(local, { file, fn: name })
  }
  return found
}

/** Returns the name of a declaration. */
export const called = ({ name }: Declared) => name

export const providedIn = (text: string, path: string): Provided[] => languageOf(path).provided?.(text) ?? []

export const namesIn = (text: string, path: string): FileNames => {
  const { declarations, given, types } = languageOf(path)
  return {
    declared: declarations(text).map(called),
    given: given?.(text) ?? [],
    types: types?.(text) ?? [],
  }
}

export const importsOf = (text: string, path: string): string[] => languageOf(path).imports(text)

/** The names that a file declares, imports and exports. */
export type OpenFile = ReturnType<typeof openFile>

/** `gone` has the names that the file no longer declares, but may still be searched for. */
export function openFile(
  run: Pick<Run, 'known' | 'textOf'>,
  path: string,
  workingFiles: FileList,
  gone: ReadonlySet<string> = new Set(),
) {
  const { declared, given, types } = run.known(path, namesIn)
  const { moduleImports, importedFrom, resolveInherited } = languageOf(path)
  const text = () => run.textOf(path)
  const words = once(() => importedWords(text().split('\n')))
  return {
    given,
    types: once(() => groupBy(types, ([name]) => name)),
    typesUpwards: once(() =>
      groupBy(
        [...types].sort((a, b) => b[2] - a[2]),
        ([name]) => name,
      ),
    ),
    functions: new Set([...functionsAt(run, path).map(called), ...gone]),
    declared: new Set(declared),
    classesWith: (method: string) =>
      run.known(path, methodsIn).flatMap(([name, owner]) => (name === method ? owner : [])),
    named: once(() => namesImported(path, text(), workingFiles)),
    modules: once(() => moduleImports(path, text(), workingFiles)),
    isImported: (name: string) => words().has(name),
    /** Returns the file behind any other kind of import. */
    other(name: string) {
      if (!words().has(name)) return undefined
      const found = importedFrom(path, text(), name, workingFiles)
      if (found || !resolveInherited) return found
      // The word may only be part of a module's path.
      const specifier = importedNames(text()).find(({ local }) => local === name)?.specifier
      return specifier && resolveInherited(path, specifier, workingFiles)
    },
    resolve: (specifier: string) => fileNamed(path, specifier, workingFiles),
  }
}
