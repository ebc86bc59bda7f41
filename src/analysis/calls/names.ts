import { firstFound } from '../../../common/first-found.ts'
import { groupBy } from '../../../common/group-by.ts'
import { keeping, once } from '../../base/once.ts'
import type { Declared, FileList, FunctionRef, Given, Provided, TypedName } from '../../packs/contract.ts'
import { fileNamed, LANGUAGES, languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { importedNames } from '../text/imported-names.ts'
import { importedWords } from './import-lines.ts'

/** What the change took away, for those that still name it. */
export interface Gone {
  /** The working files, and with them the deleted paths and the old paths of moved files. */
  filesWithGone: FileList
  /** By file, the names that it declared at the base and no longer declares. */
  names: ReadonlyMap<string, ReadonlySet<string>>
}

/** Follows names through files that pass them on, and methods to the classes of what they are called on. */
export interface Names {
  /** Notes that what is being found depends on a file's text, and on where its imports lead. */
  see(path: string): void
  functionsAt(path: string): Declared[]
  /** The names that a file imports one by one, by their local names. */
  importedBy(path: string): ReadonlyMap<string, FunctionRef>
  /** Whether a file of the change declares something by a name. */
  isChanged(name: string): boolean
  /** Where a function is declared that a file gives to others. */
  origin(ref: FunctionRef): FunctionRef | undefined
  /**
   * The function that a name or a chain like `this.orders.place` means in a file; of several objects called alike the last
   * above a line counts.
   */
  meant(path: string, chain: readonly string[], line?: number): FunctionRef | undefined
  /** The function that a framework calls for a value of this type. */
  providerOf(path: string, type: string): FunctionRef | undefined
}

/** What a file says of its names. */
interface FileNames {
  declared: string[]
  given: Given[]
  types: TypedName[]
}

/** The names that a text imports one by one, by their local names. */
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

/** A text that stands for the files to which a file's imports lead: the same text means the same files. */
function whereImportsLead(path: string, imports: readonly string[], among: FileList): string {
  const ofFiles = leads.get(among) ?? new Map<string, { imports: readonly string[]; files: string }>()
  leads.set(among, ofFiles)
  const last = ofFiles.get(path)
  if (last?.imports === imports) return last.files
  const { resolve, resolveInherited } = languageOf(path)
  // What Python imports from a package may be a file of it, or a name of the package itself.
  const specifiers = new Set(imports.flatMap((specifier) => [specifier, ...(/^\.+/.exec(specifier) ?? [])]))
  const files = Array.from(
    specifiers,
    (specifier) => `${resolve(path, specifier, among) ?? ''}:${resolveInherited?.(path, specifier, among) ?? ''}`,
  ).join()
  ofFiles.set(path, { imports, files })
  return files
}

/** Stands for a file as a whole. */
const ALL = '*'
const OWN = new Set(['this', 'self', 'cls'])

const namesByRun = new WeakMap<Run, Names>()

/** The names of a run's files. */
export function namesOf(run: Run): Names {
  const names = namesByRun.get(run) ?? readNames(run)
  namesByRun.set(run, names)
  return names
}

/** Reads names, with `gone` as if the files still declared those that are. */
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
  const isChanged = findings.source('changed name', (name) => changed().has(name))
  const indexFor = findings.source(`index${gone ? ' with gone' : ''}`, (id) =>
    LANGUAGES.find((reader) => reader.id === id)?.index?.(workingFiles),
  )
  const heirs = once(() =>
    groupBy(
      run.reviewed.flatMap(({ path }) =>
        run
          .known(path, namesIn)
          .types.flatMap(([name, type]) => (/^[A-Z]/.test(name) ? { path, type: memberName(type) } : [])),
      ),
      ({ type }) => type,
    ),
  )
  const heirOf = findings.source('heir', (method) => {
    const type = method.slice(0, method.indexOf('.'))
    const hasIt = ({ path }: { path: string }) => functionsAt(run, path).some(({ name }) => name === memberName(method))
    return heirs().get(type)?.find(hasIt)?.path
  })
  const leadsFrom = findings.source(`imports${gone ? ' with gone' : ''}`, (path) =>
    whereImportsLead(path, run.known(path, importsOf), workingFiles),
  )
  const goneFrom = findings.source('gone from', (path) => [...(gone?.names.get(path) ?? [])].join())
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
      functions: new Set([...functionsAt(run, path).map(called), ...(gone?.names.get(path) ?? [])]),
      declared: new Set(declared),
      named: once(() => namesImported(path, text(), workingFiles)),
      modules: once(() => moduleImports(path, text(), workingFiles)),
      isImported: (name: string) => words().has(name),
      /** The file behind an import of any other form. */
      other(name: string) {
        if (!words().has(name)) return undefined
        const specifier = () => importedNames(text()).find(({ local }) => local === name)?.specifier ?? ''
        return importedFrom(path, text(), name, workingFiles) ?? resolveInherited?.(path, specifier(), workingFiles)
      },
      resolve: (specifier: string) => fileNamed(path, specifier, workingFiles),
    }
  }

  // Files pass names on to each other in circles, too: so no question is asked twice on the way to an answer.
  let asked = new Set<string>()
  const isNew = (...question: string[]) => asked.size < asked.add(question.join('\0')).size

  /** What others get from a file by a name. */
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

  /** What a name stands for in a file: something of its own, or what it imports. */
  function seenIn(path: string, name: string): FunctionRef | undefined {
    if (!isNew('seen', path, name)) return undefined
    const { functions, declared, named, modules, isImported, other } = fileAt(path)
    // Only a method may have the same name as something that the file imports.
    const isOwn = functions.has(name) || declared.has(name)
    if (isOwn && !isImported(name)) return { file: path, fn: name }
    const ref = named().get(name)
    if (ref) return givenBy(ref.file, ref.fn) ?? ref
    const module = modules().get(name) ?? other(name)
    if (!module) return isOwn ? { file: path, fn: name } : undefined
    // It may be the default export, or one of several names taken from a \`require\`.
    const single = modules().has(name) ? undefined : (givenBy(module, name) ?? givenBy(module, 'default'))
    return single ?? { file: module, fn: ALL }
  }

  /** The classes of what a name holds in a file, and what a class extends; those above a line first, the nearest of them. */
  const typesIn = (path: string, name: string, line = Number.POSITIVE_INFINITY) => {
    const all = fileAt(path).types().get(name) ?? []
    const above = all.filter((each) => each[2] <= line)
    return [...new Set([...above.reverse(), ...all].map(([, type]) => type))].map((type) => type.split('.'))
  }

  const heldBy = (path: string, name: string, line?: number) =>
    firstFound(typesIn(path, name, line), (type) => (isNew('type', path, ...type) ? objectIn(path, type) : undefined))

  /** What a chain of names holds. */
  function objectIn(path: string, [start = '', ...rest]: readonly string[], line?: number): FunctionRef | undefined {
    const isOwn = OWN.has(start)
    let at = isOwn ? heldBy(path, rest.shift() ?? '', line) : (seenIn(path, start) ?? heldBy(path, start, line))
    for (const name of rest) at = at && (at.fn === ALL ? givenBy(at.file, name) : heldBy(at.file, name))
    return at
  }

  /** The method of an object, or of what its class extends. */
  function methodOf({ file, fn }: FunctionRef, name: string): FunctionRef | undefined {
    if (fn === ALL) return givenBy(file, name)
    const own = () => (fileAt(file).functions.has(name) ? { file, fn: name } : undefined)
    const inherited = () =>
      firstFound(typesIn(file, fn), (type) => {
        const held = isNew('method', file, ...type) ? objectIn(file, type) : undefined
        return held && methodOf(held, name)
      })
    // An interface has no functions: what the change did is in a class that implements it.
    const heir = () => {
      const file = heirOf(`${fn}.${name}`)
      return file === undefined ? undefined : { file, fn: name }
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
  // Many files import the same names, and often by way of others that pass them on.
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
        const found = chain.length > 1 ? owner && methodOf(owner, name) : seenIn(path, name)
        return found?.fn === ALL ? undefined : found
      }),
  }
}
