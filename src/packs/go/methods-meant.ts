import { keeping, oncePer } from '../../../common/once.ts'
import type { Held } from './held-types.ts'
import {
  folderOf,
  type GoIndex,
  type GoPackage,
  importedPackage,
  isBuiltWith,
  isForeign,
  type Method,
  usableFrom,
} from './packages.ts'
import type { GoImport } from './reader.ts'
import { calledLike, isFullName, isNamedAfter } from './receivers.ts'

/** Too many unrelated types have these methods to guess the right one. */
const COMMON = new Set(
  `Error String Close Get Set Do Run Start Stop Write Read ServeHTTP Lock Unlock Len Less Swap Next Scan Exec Query
  QueryRow Find First Create Save Delete Update Updates Where Model Table Order Limit Bind JSON Param Context Value Err
  Done Wait Add Init New Handle Validate Execute Send Load Store List Count Copy Reset Parse Format Open Name Type Key
  Keys Values Has Remove Push Pop Print Printf Println Errorf Info Debug Warn Fatal With Use Group Register Process Build
  Config Header Status Body Flush`.split(/\s+/),
)
const MOST_ANYWHERE = 3
const SHORTEST_ANYWHERE = 5

// Errors, files, responses, times, lists and transactions of libraries have these methods, so a call is only followed if
// the receiver's type is known.
const ANYBODYS = new Set(
  `Error Is As Unwrap String Len Less Swap Close Read ReadAt ReadFrom Seek Write WriteAt WriteTo WriteString IsDir Mode
  ModTime Sys WriteHeader Hijack RoundTrip Deadline After Before Equal IsZero Sub Unix UTC Decode Encode MarshalJSON
  UnmarshalJSON MarshalText UnmarshalText Begin BeginTx Commit Rollback`.split(/\s+/),
)

/** `foreign` has the names of packages outside the repository. */
export type Reach = {
  own: GoPackage | undefined
  imported: ReadonlyMap<string, GoPackage>
  /** Packages whose names are used without a prefix. */
  merged: readonly GoPackage[]
  foreign: ReadonlySet<string>
  /** Whether the types of a folder can be used. */
  isUsable(folder: string): boolean
  isBuiltWith(path: string): boolean
}

export function reachOf(index: GoIndex, path: string, imports: readonly GoImport[]): Reach {
  const imported = imports.flatMap(({ alias, path }): [string, GoPackage][] => {
    const found = alias === '_' ? undefined : importedPackage(index, path)
    return found ? [[alias, found]] : []
  })
  const foreign = imports.filter((each) => isForeign(index, each.path)).map(({ alias }) => alias)
  const folders = imported.flatMap(([, { files }]) => files.slice(0, 1).map(folderOf))
  return {
    own: index.pkgs.get(folderOf(path)),
    imported: new Map(imported),
    merged: imported.flatMap(([alias, found]) => (alias === '.' ? found : [])),
    foreign: new Set(foreign),
    isBuiltWith: (other) => isBuiltWith(path, other),
    isUsable: usableFrom(index, folderOf(path), folders),
  }
}

/**
 * Returns methods of types that are named like an interface: `PgRepository` for `Repository`. As this is a guess,
 * removed methods don't count.
 */
function namedLike({ methods }: GoIndex, name: string, held: Held): readonly Method[] {
  const isLike = (type: string) =>
    type.endsWith(held.type) || held.type.endsWith(type.charAt(0).toUpperCase() + type.slice(1))
  return (held.type && methods.get(name)?.filter(({ type, gone }) => !gone && isLike(type))) || []
}

const typeKey = ({ file, type }: Method) => `${folderOf(file)}#${type}`

/** By index, then by method: the types that have it. */
const typesWith = oncePer(({ methods }: GoIndex) => keeping((name) => new Set(methods.get(name)?.map(typeKey))))

/** Returns the methods of an interface, with "*" if it contains interfaces of other packages. */
const requiredBy = oncePer(({ interfaces }: GoPackage) => {
  const required = (type: string, levels = MOST_EMBEDDED): string[] =>
    (interfaces.get(type) ?? IN_LIBRARIES[type] ?? ['*']).flatMap((each) =>
      each.startsWith('*') && each !== '*' && levels > 0 ? required(each.slice(1), levels - 1) : each,
    )
  return keeping((type) => (interfaces.has(type) ? required(type) : []))
})
const MOST_EMBEDDED = 4
/** The methods that interfaces of libraries require. */
export const IN_LIBRARIES: Readonly<Record<string, readonly string[]>> = { 'http.Handler': ['ServeHTTP'] }

/** Returns a method of the types that have all methods of an interface, or of those in its package if some are unknown. */
export function implementationsOf(index: GoIndex, home: GoPackage, type: string, name: string): readonly Method[] {
  const required = requiredBy(home)(type)
  if (!required.includes(name)) return []
  const isPartial = required.includes('*')
  const types = required.filter((each) => each !== '*').map(typesWith(index))
  return ((isPartial ? home : index).methods.get(name) ?? []).filter(
    (method) => !method.gone && types.every((having) => having.has(typeKey(method))),
  )
}

/**
 * Returns the methods that a call of an interface may mean. Types like `repository` next to the interface `Repository`,
 * or else like `PgRepository`, are preferred.
 */
function implementing(index: GoIndex, name: string, home: GoPackage | undefined, type: string): readonly Method[] {
  if (!home) return []
  const found = implementationsOf(index, home, type, name)
  const own = found.filter((each) => each.type.toLowerCase() === type.toLowerCase() && home.files.includes(each.file))
  const named = found.filter((each) => each.type.toLowerCase().endsWith(type.toLowerCase()))
  return [own, named].find((methods) => methods.length > 0) ?? found
}

/** A call of the method `name`. */
interface MethodUse {
  receiver: string
  name: string
  /** The type of the receiver, if it is known. */
  held?: Held
  /** A type whose methods aren't meant. */
  outer?: string
  /** Set if the method may belong to a package that the file doesn't import. */
  mayBeAnywhere: boolean
}

/**
 * Returns the methods of the receiver's type, or of types that implement it, or else those in nearby packages. If many
 * types have such a method, the receiver must be named after one of them.
 */
export function methodsMeant(
  index: GoIndex,
  reach: Reach,
  { receiver, name, held, outer, mayBeAnywhere }: MethodUse,
): readonly Method[] {
  if (!held && ANYBODYS.has(name)) return []
  // Other packages can't use programs and methods in lower case.
  const isWithin = ({ file }: Method) => {
    if (!reach.isBuiltWith(file)) return false
    const folder = folderOf(file)
    const pkg = index.pkgs.get(folder)
    return pkg === reach.own || (/^[A-Z]/.test(name) && !pkg?.decls.has('main') && reach.isUsable(folder))
  }
  const all = (index.methods.get(name) ?? []).filter((method) => method.type !== outer && isWithin(method))
  // Don't guess that a call refers to a removed method.
  const there = all.filter(({ gone }) => !gone)
  const near = [...new Set([reach.own, ...reach.imported.values()])]
    .flatMap((each) => each?.methods.get(name) ?? [])
    .filter((method) => !method.gone && method.type !== outer && isWithin(method))
  const isRare = there.length <= MOST_ANYWHERE && !COMMON.has(name)
  const named = () =>
    calledLike(
      receiver,
      near.filter((method) => isNamedAfter(receiver, method)),
    )
  const choices: (readonly Method[])[] = [isRare ? near : onlyOne(named())]
  if (!held) choices.unshift(onlyOne(there.filter((method) => isFullName(receiver, method))))
  if (held) {
    const home = reach.imported.get(held.pkg ?? '')
    // A removed method may have moved with its type, whose old name can still refer to it.
    const hasMoved = ({ gone, type }: Method) => gone && there.some((other) => other.type === type)
    const typed = (methods: readonly Method[] = []) =>
      methods.filter((method) => (method.type === held.type || (home && !held.type)) && !hasMoved(method))
    const declaring = home ?? reach.own
    // `orders.NewHandler()` may return a foreign type.
    const isDeclared = !home || home.decls.has(held.type)
    choices.unshift(
      typed(declaring?.methods.get(name)),
      implementing(index, name, declaring, held.type),
      home ? [] : typed(all),
      namedLike(index, name, held).filter(
        (method) =>
          isWithin(method) &&
          (isDeclared || home.files.includes(method.file)) &&
          (mayBeAnywhere || near.includes(method)),
      ),
    )
  }
  return (
    choices.find((methods) => methods.length) ??
    (isRare && mayBeAnywhere && name.length >= SHORTEST_ANYWHERE ? there : [])
  )
}

const onlyOne = <T>(found: readonly T[]): readonly T[] => (found.length === 1 ? found : [])
