import { firstFound } from '../../../common/first-found.ts'
import { keeping } from '../../../common/once.ts'
import type { Declared, FunctionRef } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { ALL, createSearch, exportedNames } from './exported-names.ts'
import { type Gone, nameSources } from './name-sources.ts'
import { type OpenFile, openFile, providedIn } from './names-in-file.ts'

/** A function, and its class if that is known. */
export interface MethodRef extends FunctionRef {
  owner?: string
}

/** Resolves names through re-exports, and methods through the classes of their objects. */
export interface Names {
  /** Makes the current finding depend on a file's text, and on the files that its imports lead to. */
  see(path: string): void
  /** Makes the current finding depend on these files, but not on the text. */
  seeImported(path: string): void
  /** Makes the current finding depend on the names in all files, if the language's reader has an index of them. */
  seeIndex(path: string): void
  functionsAt(path: string): Declared[]
  /** Returns the individually imported names of a file, by local name. */
  importedBy(path: string): ReadonlyMap<string, FunctionRef>
  /** Returns the file from which another one imports a name in any way, also with `require`. */
  importedFrom(path: string, name: string): string | undefined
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
  const workingFiles = gone?.filesWithGone ?? run.workingFiles
  const { see, seeImported, seeIndex, isChanged, heirOf } = nameSources(run, workingFiles, gone)
  const files = new Map<string, OpenFile>()
  const fileAt = (path: string) => {
    see(path)
    const file = files.get(path) ?? openFile(run, path, workingFiles, gone?.names.get(path))
    files.set(path, file)
    return file
  }
  const { isNew, fresh } = createSearch()
  const { givenBy, seenIn } = exportedNames(fileAt, { isNew, fresh })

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

  // Cached, because many files import the same names, often through re-exports.
  const origins = keeping((key) => {
    const [file = '', fn = ''] = key.split('\0')
    return run.findings.once(() => fresh(() => givenBy(file, fn)))
  })
  return {
    see,
    seeImported,
    seeIndex,
    importedBy: (path) => fileAt(path).named(),
    importedFrom: (path, name) => fileAt(path).other(name),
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
