import { firstFound } from '../../../common/first-found.ts'
import { groupBy } from '../../../common/group-by.ts'
import { keeping, once } from '../../../common/once.ts'
import type { Declared, FileList, FunctionRef, Given, Provided, TypedName } from '../../packs/contract.ts'
import { fileNamed, LANGUAGES, languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { importedNames } from '../text/imported-names.ts'
import { methodsIn } from './classes.ts'
import { importedWords } from './import-lines.ts'

/** Removed files and names, for finding the code that still uses them. */
export interface Gone {
  /** The working files, plus deleted paths and the old paths of moved files. */
  filesWithGone: FileList
  /** By path: the names that the file declared at the base, but no longer does. */
  names: ReadonlyMap<string, ReadonlySet<string>>
}

/** A function, and its class if that is known. */
export interface MethodRef extends FunctionRef {
  owner?: string
}

/** Resolves names through re-exports, and methods through the classes of their objects. */
export interface Names {
  /** Makes the current finding depend on a file's text, and on the files that its imports lead to. */
  see(path: string): void
  functionsAt(path: string): Declared[]
  /** Returns the individually imported names of a file, by local name. */
  importedBy(path: string): ReadonlyMap<string, FunctionRef>
  /** Whether a changed file declares this name. */
  isChanged(name: string): boolean
  /** Returns the declaration behind an exported name. */
  origin(ref: FunctionRef): FunctionRef | undefined
  /**
   * Returns the function that a name or a chain like `this.orders.place` refers to in a file. If several objects have
   * the same name, the last one above `line` counts.
   */
  meant(path: string, chain: readonly string[], line?: number): MethodRef | undefined
  /** Returns the file behind a name that stands for a whole module, or for its unnamed default export. */
  moduleOf(path: string, name: string): string | undefined
  /** Returns the function that a framework calls to provide a value of this type. */
  providerOf(path: string, type: string): FunctionRef | undefined
}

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

const called = ({ name }: Declared) => name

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

const leads = new WeakMap<FileList, Map<string, { imports: readonly string[]; files: string }>>()

/** Returns a text that identifies the files to which the imports of a file lead. */
function whereImportsLead(path: string, imports: readonly string[], among: FileList): string {
  const ofFiles = leads.get(among) ?? new Map<string, { imports: readonly string[]; files: string }>()
  leads.set(among, ofFiles)
  const last = ofFiles.get(path)
  if (last?.imports === imports) return last.files
  const { resolve, resolveInherited } = languageOf(path)
  // `from . import orders` may import a module or a name of the package itself, so resolve both.
  const specifiers = new Set(imports.flatMap((specifier) => [specifier, ...(/^\.+/.exec(specifier) ?? [])]))
  const files = Array.from(
    specifiers,
    (specifier) => `${resolve(path, specifier, among) ?? ''}:${resolveInherited?.(path, specifier, among) ?? ''}`,
  ).join()
  ofFiles.set(path, { imports, files })
  return files
}

/** Refers to a module as a whole. */
const ALL = '*'
const OWN = new Set(['this', 'self', 'cls'])

const namesByRun = new WeakMap<Run, Names>()

export function namesOf(run: Run): Names {
  const names = namesByRun.get(run) ?? readNames(run)
  namesByRun.set(run, names)
  return names
}

/** With `gone`, removed files and names are resolved as if they still existed. */
export function readNames(
  run: Pick<Run, 'known' | 'textOf' | 'workingFiles' | 'reviewed' | 'reviewedAt' | 'findings' | 'see'>,
  gone?: Gone,
): Names {
  const { findings } = run
  const workingFiles = gone?.filesWithGone ?? run.workingFiles
  const changed = once(
    () =>
      new Set(
        run.reviewed.flatMap(({ path, fns }) =>
          [...fns.map(called), ...run.known(path, namesIn).declared].map(memberName),
        ),
      ),
  )
  const isChanged = findings.source('changed name', (name) => changed().has(name), changed)
  const indexFor = findings.source(`index${gone ? ' with gone' : ''}`, (id) =>
    LANGUAGES.find((reader) => reader.id === id)?.index?.(workingFiles),
  )
  const heirs = once(() =>
    groupBy(
      run.reviewed.flatMap(({ path }) =>
        run
          .known(path, namesIn)
          .types.flatMap(([name, type]) => (/^[A-Z]/.test(name) ? { path, name, type: memberName(type) } : [])),
      ),
      ({ type }) => type,
    ),
  )
  const heirOf = findings.source('heir', (method) => {
    const [type, own] = [method.slice(0, method.indexOf('.')), memberName(method)]
    const heir = heirs()
      .get(type)
      ?.find(({ path, name }) => run.known(path, methodsIn).some(([method, owner]) => method === own && owner === name))
    return heir && `${heir.path}#${heir.name}`
  })
  const leadsFrom = findings.source(
    `imports${gone ? ' with gone' : ''}`,
    (path) => whereImportsLead(path, run.known(path, importsOf), workingFiles),
    // The text of the file is a dependency of its own.
    () => [workingFiles],
  )
  const goneFrom = findings.source(
    'gone from',
    (path) => [...(gone?.names.get(path) ?? [])].join(),
    () => Array.from(gone?.names ?? [], ([path, names]) => [path, ...names].join()),
  )
  const see = (path: string) => {
    run.see(path)
    const { id, index } = languageOf(path)
    if (index) indexFor(id)
    else leadsFrom(path)
    if (gone) goneFrom(path)
  }

  const files = new Map<string, ReturnType<typeof open>>()
  const fileAt = (path: string) => {
    see(path)
    const file = files.get(path) ?? open(path)
    files.set(path, file)
    return file
  }

  function open(path: string) {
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
      functions: new Set([...functionsAt(run, path).map(called), ...(gone?.names.get(path) ?? [])]),
      declared: new Set(declared),
      classesWith: (method: string) =>
        run.known(path, methodsIn).flatMap(([name, owner]) => (name === method ? owner : [])),
      named: once(() => namesImported(path, text(), workingFiles)),
      modules: once(() => moduleImports(path, text(), workingFiles)),
      isImported: (name: string) => words().has(name),
      /** Returns the file behind any other kind of import. */
      other(name: string) {
        if (!words().has(name)) return undefined
        const specifier = () => importedNames(text()).find(({ local }) => local === name)?.specifier ?? ''
        return importedFrom(path, text(), name, workingFiles) ?? resolveInherited?.(path, specifier(), workingFiles)
      },
      resolve: (specifier: string) => fileNamed(path, specifier, workingFiles),
    }
  }

  // Re-exports can be circular, so no question is asked twice in one search.
  let asked = new Set<string>()
  const isNew = (...question: string[]) => asked.size < asked.add(question.join('\0')).size

  /** Returns what a file exports under a name. */
  function givenBy(path: string, name: string): FunctionRef | undefined {
    if (!isNew('given', path, name)) return undefined
    const { given, resolve } = fileAt(path)
    const from = (each: Given) => (each.from === undefined ? path : resolve(each.from))
    const own = given.find((each) => each.name === name)
    if (own) {
      const file = from(own)
      if (!file || own.own === ALL) return file ? { file, fn: ALL } : undefined
      return own.from === undefined ? (seenIn(file, own.own) ?? { file, fn: own.own }) : givenBy(file, own.own)
    }
    const seen = seenIn(path, name)
    if (seen) return seen
    const all = given.flatMap((each) => (each.name === ALL && each.from !== undefined ? (from(each) ?? []) : []))
    return firstFound(all, (file) => givenBy(file, name))
  }

  /** Returns what a name refers to in a file: a declaration or an import. */
  function seenIn(path: string, name: string): FunctionRef | undefined {
    if (!isNew('seen', path, name)) return undefined
    const { functions, declared, named, modules, isImported, other } = fileAt(path)
    // If a name is both declared and imported, the declaration is a method.
    const isOwn = functions.has(name) || declared.has(name)
    if (isOwn && !isImported(name)) return { file: path, fn: name }
    const ref = named().get(name)
    if (ref) return givenBy(ref.file, ref.fn) ?? ref
    const module = modules().get(name) ?? other(name)
    if (!module) return isOwn ? { file: path, fn: name } : undefined
    // The name may be a default export, or one of several names from a `require`.
    const single = modules().has(name) ? undefined : (givenBy(module, name) ?? givenBy(module, 'default'))
    return single ?? { file: module, fn: ALL }
  }

  /** Returns the classes of a variable, or those that a class extends. The nearest one above `line` comes first. */
  const typesIn = (path: string, name: string, line = Number.POSITIVE_INFINITY) => {
    const { types, typesUpwards } = fileAt(path)
    // A Go file may have hundreds of variables with the same name.
    const found = new Set<string>()
    for (const [, type, at] of typesUpwards().get(name) ?? []) if (at <= line) found.add(type)
    for (const [, type] of types().get(name) ?? []) found.add(type)
    return [...found]
  }

  const heldBy = (path: string, name: string, line?: number) =>
    firstFound(typesIn(path, name, line), (type) =>
      isNew('type', path, type) ? objectIn(path, type.split('.')) : undefined,
    )

  /** Whether a file has a class that implements an interface or extends a class. */
  const hasHeir = (path: string, type: string) =>
    [...fileAt(path).types()].some(
      ([name, types]) => /^[A-Z]/.test(name) && types.some(([, each]) => memberName(each) === type),
    )

  /** Returns a class that the file doesn't export, if it extends another one. */
  const heirIn = (path: string, name: string): FunctionRef | undefined =>
    /^[A-Z]/.test(name) && fileAt(path).types().has(name) ? { file: path, fn: name } : undefined

  /** Returns the object that a chain of names refers to. */
  function objectIn(path: string, [start = '', ...rest]: readonly string[], line?: number): FunctionRef | undefined {
    const isOwn = OWN.has(start)
    let at = isOwn
      ? heldBy(path, rest.shift() ?? '', line)
      : (seenIn(path, start) ?? heirIn(path, start) ?? heldBy(path, start, line))
    for (const name of rest) at = at && (at.fn === ALL ? givenBy(at.file, name) : heldBy(at.file, name))
    return at
  }

  /** Returns a method of an object, which may be inherited. */
  function methodOf({ file, fn }: FunctionRef, name: string, isBase = false): MethodRef | undefined {
    if (fn === ALL) return givenBy(file, name)
    const own = () => {
      const { functions, classesWith } = fileAt(file)
      if (!functions.has(name)) return undefined
      const owners = classesWith(name)
      if (owners.includes(fn)) return { file, fn: name, owner: fn }
      // It belongs to another class of the file. If there are several, the type of a variable would have to be known.
      if (owners.length > 0 && (/^[A-Z]/.test(fn) || owners.length > 1)) return undefined
      return { file, fn: name }
    }
    const inherited = () =>
      firstFound(typesIn(file, fn), (type) => {
        const held = isNew('method', file, type) ? objectIn(file, type.split('.')) : undefined
        return held && methodOf(held, name, /^[A-Z]/.test(fn))
      })
    // An interface has no code, so look for a changed class that implements it.
    const heir = () => {
      const [file, owner] = (!isBase && heirOf(`${fn}.${name}`)?.split('#')) || []
      return file ? { file, fn: name, owner } : undefined
    }
    return /^[A-Z]/.test(fn) ? (own() ?? inherited() ?? heir()) : (inherited() ?? own())
  }

  function providerOf(path: string, type: string): FunctionRef | undefined {
    if (!languageOf(path).provided) return undefined
    const file = fileAt(path).named().get(type)?.file ?? path
    const provider = run.known(file, providedIn).find((each) => each.type === type)
    return provider && seenIn(file, provider.fn)
  }

  const fresh = <T>(find: () => T): T => {
    asked = new Set()
    return find()
  }
  // Cached, because many files import the same names, often through re-exports.
  const origins = keeping((key) => {
    const [file = '', fn = ''] = key.split('\0')
    return findings.once(() => fresh(() => givenBy(file, fn)))
  })
  return {
    see,
    importedBy: (path) => fileAt(path).named(),
    functionsAt: (path) => functionsAt(run, path),
    isChanged,
    providerOf: (path, type) => fresh(() => providerOf(path, type)),
    origin: ({ file, fn }) => origins(`${file}\0${fn}`)(),
    meant: (path, chain, line) =>
      fresh(() => {
        const name = chain.at(-1) ?? ''
        const owner = chain.length > 1 ? objectIn(path, chain.slice(0, -1), line) : undefined
        const found: MethodRef | undefined = chain.length > 1 ? owner && methodOf(owner, name) : seenIn(path, name)
        // Of several classes that implement an interface, a file means its own.
        const isOther = owner && found?.owner && heirOf(`${owner.fn}.${name}`) === `${found.file}#${found.owner}`
        if (isOther && found.file !== path && hasHeir(path, owner.fn)) return undefined
        return found?.fn === ALL ? undefined : found
      }),
    moduleOf: (path, name) =>
      fresh(() => {
        const found = seenIn(path, name)
        return found?.fn === ALL ? found.file : undefined
      }),
  }
}
