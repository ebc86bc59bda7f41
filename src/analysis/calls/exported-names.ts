import { firstFound } from '../../../common/first-found.ts'
import type { FunctionRef, Given } from '../../packs/contract.ts'
import type { OpenFile } from './names-in-file.ts'

/** Refers to a module as a whole. */
export const ALL = '*'

// The modules of a Python package are its members, even if it doesn't import them.
const PACKAGE = /(?:^|\/)__init__\.py$/

/** Prevents endless searches, because re-exports and classes can be circular. */
export interface Search {
  /** Whether the question hasn't been asked in this search. */
  isNew(...question: readonly string[]): boolean
  /** Starts a new search. */
  fresh<T>(find: () => T): T
}

export function createSearch(): Search {
  let asked = new Set<string>()
  return {
    isNew: (...question) => asked.size < asked.add(question.join('\0')).size,
    fresh(find) {
      asked = new Set()
      return find()
    },
  }
}

export interface ExportedNames {
  /** Returns what a file exports under a name. */
  givenBy(path: string, name: string): FunctionRef | undefined
  /** Returns what a name refers to in a file: a declaration or an import. */
  seenIn(path: string, name: string): FunctionRef | undefined
}

/** Follows imports and re-exports through the files. */
export function exportedNames(fileAt: (path: string) => OpenFile, { isNew }: Search): ExportedNames {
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
    const found = firstFound(all, (file) => givenBy(file, name))
    if (found || !PACKAGE.test(path)) return found
    const module = resolve(`.${name}`)
    return module ? { file: module, fn: ALL } : undefined
  }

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

  return { givenBy, seenIn }
}
