import { keeping, once, oncePer } from '../../../common/once.ts'
import type { FunctionRef } from '../contract.ts'
import { isWritten } from '../shared/project.ts'
import {
  folderOf,
  type GoIndex,
  type GoPackage,
  importedPackage,
  isForeign,
  isPackageFile,
  type Method,
  usableFrom,
} from './packages.ts'
import { declarations, functions, type GoImport, importsOf, onlyCode } from './reader.ts'

/** The type is empty for the result of `orders.New()`, which has any type of that package. */
type Held = { type: string; pkg?: string }
/** Lazy, because the first shapes usually tell. */
interface HeldTypes {
  /** Types by name, for each of `SHAPES`. The most reliable one comes first. */
  shapes: readonly (() => ReadonlyMap<string, Held>)[]
  /** Names of objects, by the variable that gets the result of one of their methods. */
  results: () => ReadonlyMap<string, string>
  /** Names of variables and fields, by the variable that gets their value or one of their elements. */
  copied: () => ReadonlyMap<string, string>
}

const TYPE = String.raw`\*?(?:\[\]\*?)?(?:([a-z]\w*)\.)?([A-Z]\w*)`
// Reads the names backwards, so that a long list is only scanned once.
const NAMES = String.raw`:?=(?<=((?:\w+\s*,\s*)*\w+)\s*:?=)\s*`
const ASSIGNED = String.raw`${NAMES}&?(?:([a-z]\w*)\.)?`
const SHAPES = [
  new RegExp(String.raw`${ASSIGNED}([A-Z]\w*)\s*\{`, 'g'),
  new RegExp(String.raw`\bvar\s+(\w+)\s+${TYPE}`, 'g'),
  // `new(Order)`, `value.(*Order)`, `parse[*Order](text)`
  new RegExp(String.raw`${NAMES}(?:new\(|[\w.]+\[|[\w.]+\.\()${TYPE}[)\]]`, 'g'),
  new RegExp(String.raw`${ASSIGNED}New([A-Z]\w*|)\(`, 'g'),
  new RegExp(String.raw`[(,]\s*(\w+)\s+${TYPE}(?=\s*[,)])`, 'g'),
  new RegExp(String.raw`^[ \t]+(\w+)[ \t]+${TYPE}[ \t]*(?:${'`'}|//|$)`, 'gm'),
  // A type without a name is embedded, and gives the field its own.
  new RegExp(String.raw`(?:^[ \t]+|\bstruct[ \t]*\{[ \t]*)(?=\*?(?:\w+\.)?(\w+))${TYPE}[ \t]*(?:${'`'}|//|\}|$)`, 'gm'),
]

// `for _, order := range shop.orders {`, `orders := shop.orders`
const COPIED =
  /:=(?<=\b(\w+)[ \t]*:=)[ \t]*(?:range[ \t]+)?(?:\w+\.)*([A-Za-z_]\w*)(?:\[[^\]\n]*\])?[ \t]*(?:\{[ \t]*)?$/gm

// `flags := cmd.Flags()`
const RESULT = /:=(?<=\b(\w+)(?:[ \t]*,[ \t]*\w+)*[ \t]*:=)[ \t]*(?:\w+\.)*([A-Za-z_]\w*)\.\w+\(/g

const heldTypes = (text: string): HeldTypes => ({
  shapes: SHAPES.map((shape) =>
    once(() => {
      const held = new Map<string, Held>()
      for (const [, names = '', pkg, type = ''] of text.matchAll(shape))
        for (const name of names.split(/\s*,\s*/)) if (!held.has(name)) held.set(name, { type, pkg })
      return held
    }),
  ),
  results: once(() => new Map(Array.from(text.matchAll(RESULT), ([, name = '', from = '']) => [name, from]))),
  copied: once(() => new Map(Array.from(text.matchAll(COPIED), ([, name = '', from = '']) => [name, from]))),
})

/** Tries the most reliable shapes first, each in the piece before the file. */
function typeOf(name: string, piece: HeldTypes, file: HeldTypes, copies = 2): Held | undefined {
  const from = copies > 0 ? piece.copied().get(name) : undefined
  const copied = from && from !== name ? typeOf(from, piece, file, copies - 1) : undefined
  if (copied) return copied
  for (const [shape, held] of piece.shapes.entries()) {
    const found = held().get(name) ?? file.shapes[shape]?.().get(name)
    if (found) return found
  }
  return undefined
}

const readFile = (text: string) => ({
  text,
  imports: importsOf(text),
  held: heldTypes(text),
  own: once(() => new Set([...functions(text), ...declarations(text)].map(({ name }) => name))),
})

// Cached, because the functions of a file are read one after the other.
let lastFile = readFile('')
function fileOf(text: string) {
  if (lastFile.text !== text) lastFile = readFile(text)
  return lastFile
}

/** Too many unrelated types have these methods to guess the right one. */
const COMMON = new Set(
  `Error String Close Get Set Do Run Start Stop Write Read ServeHTTP Lock Unlock Len Less Swap Next Scan Exec Query
  QueryRow Find First Create Save Delete Update Updates Where Model Table Order Limit Bind JSON Param Context Value Err
  Done Wait Add Init New Handle Validate Execute Send Load Store List Count Copy Reset Parse Format Open Name Type Key
  Keys Values Has Remove Push Pop Print Printf Println Errorf Info Debug Warn Fatal With Use Group Register Process Build
  Config Header Status Body Flush`.split(/\s+/),
)
const MOST_FOLLOWED = 6
const MOST_ANYWHERE = 3
const SHORTEST_ANYWHERE = 5

// Errors, files, responses, times and lists of the standard library have these methods, so a call is only followed if
// the receiver's type is known.
const ANYBODYS = new Set(
  `Error Is As Unwrap String Len Less Swap Close Read ReadAt ReadFrom Seek Write WriteAt WriteTo WriteString IsDir Mode
  ModTime Sys WriteHeader Hijack RoundTrip Deadline After Before Equal IsZero Sub Unix UTC MarshalJSON UnmarshalJSON
  MarshalText UnmarshalText`.split(/\s+/),
)
// Removed from the code, where `package main` would look like a use of `main()`.
const PACKAGE = /^package \w+/m
// A method may have the name of a type or a function.
const METHOD_NAME = /^(func[ \t]*\([^()\n]*\)[ \t]*)\w+/gm
// A chain of calls may continue on the next line.
const CONTINUED = /\.[ \t]*\n\s*/g
const FIELD_DECLARED = /^[ \t]+(?:\w+, *)*$/
const FIELD_TYPE = /^(?:, *\w+)*[ \t]+[\w*[]/
const FIELD_SET = /^(?!.*\bcase\b)(?:.*[{,])?[ \t]*$/
/** The keys of these literals are values. */
const HAS_KEYS = /\bmap\[|\[\.{3}\]/

const LOCALS = /:=(?<=((?:\w+[ \t]*,[ \t]*)*\w+)[ \t]*:=)/g
const QUALIFIED = /(?<![\w.])(\w+)\.([A-Z]\w*)/g
const WORD = /(?<![\w.])[A-Za-z_]\w*/g
// `store.Orders().Place(…)`
const ON_RESULT = /(?:\b(\w+)\.(?:\w+\.){0,5})?\b(\w+)\(\)\.(\w+)\s*\(/g
// The first group is a dot: after it, a name is a field, even if a package has the same name.
const METHOD_CALL = /(\.?)\b((?:\w+\.){0,20})(\w+)\.(\w+)\s*\(/g

/** `foreign` has the names of packages outside the repository. */
type Reach = {
  own: GoPackage | undefined
  imported: ReadonlyMap<string, GoPackage>
  /** Packages whose names are used without a prefix. */
  merged: readonly GoPackage[]
  foreign: ReadonlySet<string>
  /** Whether the types of a folder can be used. */
  isUsable(folder: string): boolean
}

function reachOf(index: GoIndex, path: string, imports: readonly GoImport[]): Reach {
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
    isUsable: usableFrom(index, folderOf(path), folders),
  }
}

/** Returns functions and types of other files that a piece of a file uses. */
export const callsIn = (index: GoIndex, path: string, text: string, piece: string): FunctionRef[] =>
  reachedFrom(index, path, text, piece).filter(({ file }) => file !== path)

/** The same for its own file. */
export const callsWithin = (index: GoIndex, path: string, text: string, piece: string): string[] =>
  reachedFrom(index, path, text, piece).flatMap(({ file, fn }) => (file === path ? fn : []))

// Cached, because `callsIn` and `callsWithin` are usually called with the same piece.
let last: { index: GoIndex; path: string; text: string; piece: string; reached: FunctionRef[] } | undefined

function reachedFrom(index: GoIndex, path: string, text: string, piece: string): FunctionRef[] {
  const isSame = last?.index === index && last.path === path && last.piece === piece && last.text === text
  if (!last || !isSame) last = { index, path, text, piece, reached: findReached(index, path, text, piece) }
  return last.reached
}

function findReached(index: GoIndex, path: string, text: string, piece: string): FunctionRef[] {
  if (!isPackageFile(path)) return []
  const file = fileOf(text)
  const code = onlyCode(piece).replace(PACKAGE, '').replace(METHOD_NAME, '$1').replace(CONTINUED, '.')
  const reach = reachOf(index, path, file.imports)
  const reached = new Map<string, FunctionRef>()
  const add = (target: string | undefined, fn: string) => {
    if (target !== undefined) reached.set(`${target}\0${fn}`, { file: target, fn })
  }

  for (const [, alias = '', name = ''] of code.matchAll(QUALIFIED))
    add(reach.imported.get(alias)?.decls.get(name), name)
  const hasKeys = HAS_KEYS.test(code)
  const locals = new Set(
    piece === text ? [] : Array.from(code.matchAll(LOCALS), ([, names = '']) => names.split(/\s*,\s*/)).flat(),
  )
  const declaring = (name: string) => {
    if (locals.has(name)) return undefined
    // Of several files with the name, for different systems, this one is meant.
    if (file.own().has(name)) return path
    const merged = /^[A-Z]/.test(name) ? reach.merged.find(({ decls }) => decls.has(name)) : undefined
    return (merged ?? reach.own)?.decls.get(name)
  }
  for (const { 0: name, index } of code.matchAll(WORD)) {
    const target = declaring(name)
    if (target !== undefined && !namesField(code, index, name, hasKeys)) add(target, name)
  }

  const packageNames = new Set(file.imports.map(({ alias }) => alias))
  const held = piece === text ? file.held : heldTypes(piece)
  const calls = new Map([...code.matchAll(METHOD_CALL)].map((call) => [call[0], call]))
  const holdsForeign = (name: string) => {
    const type = typeOf(name, held, file.held)
    return reach.foreign.has(type ? (type.pkg ?? '') : name)
  }
  for (const [, dot, chain = '', receiver = '', name = ''] of calls.values()) {
    if (!dot && !chain && (packageNames.has(receiver) || receiver === 'err')) continue
    const type = typeOf(receiver, held, file.held)
    // Members of foreign objects are foreign, too: `request.Header.Get()`.
    const owner = type ? receiver : chain.split('.')[0] || receiver
    // A field rarely has the type that contains it: in a method `App.Place`, `app.core.Place()` calls another `Place`.
    const holder = typeOf(chain.split('.')[0] ?? '', held, file.held)?.type
    const outer = holder === type?.type ? undefined : holder
    if (holdsForeign(owner)) continue
    // A foreign object rarely returns one of this repository, unless it is a container.
    const from = type || chain ? undefined : held.results().get(receiver)
    const mayBeAnywhere = !from || !holdsForeign(from)
    const methods = calledLike(receiver, methodsMeant(index, reach, receiver, name, type, outer, mayBeAnywhere))
    for (const { file, type } of methods.slice(0, MOST_FOLLOWED)) add(file, `${type}.${name}`)
  }
  for (const [, first = '', receiver = '', name = ''] of code.matchAll(ON_RESULT)) {
    if (first && holdsForeign(first)) continue
    const [method, ...others] = calledLike(receiver, methodsMeant(index, reach, receiver, name, undefined, undefined))
    if (method && others.length === 0) add(method.file, `${method.type}.${name}`)
  }
  return [...reached.values()]
}

// Lines may be very long.
const MOST_CONTEXT = 200

/** Whether a name is that of a field, even if the package has such a type: `Service string`, `{Service: "orders"}`. */
function namesField(code: string, index: number, name: string, hasKeys: boolean): boolean {
  const end = index + name.length
  if (!/[:,\s]/.test(code[end] ?? '')) return false
  const before = code.slice(Math.max(0, index - MOST_CONTEXT), index)
  const line = before.slice(before.lastIndexOf('\n') + 1)
  if (code[end] === ':') return !hasKeys && code[end + 1] !== '=' && FIELD_SET.test(line)
  return FIELD_DECLARED.test(line) && FIELD_TYPE.test(code.slice(end, end + MOST_CONTEXT))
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
    (interfaces.get(type) ?? ['*']).flatMap((each) =>
      each.startsWith('*') && each !== '*' && levels > 0 ? required(each.slice(1), levels - 1) : each,
    )
  return keeping((type) => (interfaces.has(type) ? required(type) : []))
})
const MOST_EMBEDDED = 4

/** Returns a method of the types that have all methods of an interface, or of those in its package if some are unknown. */
function implementing(index: GoIndex, name: string, home: GoPackage | undefined, type: string): readonly Method[] {
  const required = home ? requiredBy(home)(type) : []
  if (!home || !required.includes(name)) return []
  const isPartial = required.includes('*')
  const types = required.filter((each) => each !== '*').map(typesWith(index))
  return ((isPartial ? home : index).methods.get(name) ?? []).filter(
    (method) => !method.gone && types.every((having) => having.has(typeKey(method))),
  )
}

/**
 * Returns the methods of the receiver's type, or of types that implement it, or else those in nearby packages. If many
 * types have such a method, the receiver must be named after one of them.
 */
function methodsMeant(
  index: GoIndex,
  reach: Reach,
  receiver: string,
  name: string,
  held: Held | undefined,
  outer: string | undefined,
  mayBeAnywhere = true,
): readonly Method[] {
  if (!held && ANYBODYS.has(name)) return []
  // Other packages can't use programs and methods in lower case.
  const isWithin = ({ file }: Method) => {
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
  if (held) {
    const home = reach.imported.get(held.pkg ?? '')
    // A removed method may have moved with its type, whose old name can still refer to it.
    const hasMoved = ({ gone, type }: Method) => gone && there.some((other) => other.type === type)
    const typed = (methods: readonly Method[] = []) =>
      methods.filter((method) => (method.type === held.type || (home && !held.type)) && !hasMoved(method))
    const declaring = home ?? reach.own
    choices.unshift(
      typed(declaring?.methods.get(name)),
      implementing(index, name, declaring, held.type),
      home ? [] : typed(all),
      namedLike(index, name, held).filter(isWithin),
    )
  }
  return (
    choices.find((methods) => methods.length) ??
    (isRare && mayBeAnywhere && name.length >= SHORTEST_ANYWHERE ? there : [])
  )
}

const onlyOne = <T>(found: readonly T[]): readonly T[] => (found.length === 1 ? found : [])

const wordsOf = (name: string): string[] =>
  name.match(/[A-Z]*[a-z\d]+|[A-Z]+/g)?.map((word) => word.toLowerCase()) ?? []

/** Returns the words for which a variable with the method's type may be named. */
const namesFor = oncePer(({ type, file }: Method): readonly string[] => [
  type.toLowerCase(),
  ...wordsOf(type),
  folderOf(file).split('/').at(-1)?.toLowerCase() ?? '',
])

/** Whether a variable is named after the method's type or package: `orders`, `svc` or `orderSvc` for `OrderService`. */
function isNamedAfter(variable: string, method: Method): boolean {
  const names = namesFor(method)
  const isAnyOf = (part: string) => {
    const word = part.replace(/s$/, '')
    return (
      word.length >= SHORTEST_NAME &&
      names.some(
        (name) =>
          name.includes(word) ||
          (name.length >= SHORTEST_LIKENESS && word.includes(name)) ||
          isAbbreviation(word, name),
      )
    )
  }
  const words = wordsOf(variable)
  return words.length > 0 && words.every(isAnyOf)
}

/** Whether a word contains the letters in their order, and starts with the first one. */
function isAbbreviation(letters: string, word: string): boolean {
  let found = 0
  for (const letter of word) if (letter === letters[found]) found++
  return word[0] === letters[0] && found === letters.length
}

const SHORTEST_LIKENESS = 3
const SHORTEST_NAME = 2

/** Prefers types that are named like the receiver: `repos.Orders.Create()`. */
function calledLike(receiver: string, methods: readonly Method[]): readonly Method[] {
  if (methods.length < 2) return methods
  const words = wordsOf(receiver).filter((word) => word.length >= SHORTEST_LIKENESS)
  const like = (parts: readonly string[]) =>
    parts.length > 0 ? methods.filter(({ type }) => parts.every((part) => type.toLowerCase().includes(part))) : []
  const choices = [like(words), like(words.map((word) => word.replace(/(?:ies|s)$/, '')))]
  return closest(receiver, choices.find((alike) => alike.length > 0) ?? methods)
}

/** Of the types that start with the receiver's name, returns only the shortest: `OrderStore`, not `OrderItemStore`. */
function closest(receiver: string, methods: readonly Method[]): readonly Method[] {
  const start = receiver.toLowerCase().replace(/s$/, '')
  const own = methods.filter(({ type }) => type.toLowerCase().startsWith(start))
  const fewest = Math.min(...own.map(({ type }) => wordsOf(type).length))
  return own.length > 0 ? own.filter(({ type }) => wordsOf(type).length === fewest) : methods
}

/** A generated server forwards each request to a hand-written method, through an interface. */
function implementedBy({ methods }: GoIndex, path: string, text: string, name: string): FunctionRef | undefined {
  if (!isWritten(text)) return undefined
  const [only, ...others] = methods.get(name)?.filter(({ file, gone }) => file !== path && !gone) ?? []
  return only && others.length === 0 ? { file: only.file, fn: `${only.type}.${name}` } : undefined
}

export function definitionOf(index: GoIndex, path: string, text: string, handler: string): FunctionRef | undefined {
  const parts = handler.split('.').filter(Boolean)
  const name = parts.at(-1)
  if (name === undefined) return undefined
  const receiver = parts.at(-2)
  const { imports } = fileOf(text)
  const declaredBy = (pkg: GoPackage | undefined) => {
    const file = pkg?.decls.get(name)
    return file === undefined ? undefined : { file, fn: name }
  }
  if (receiver === undefined) {
    if (functions(text).some((each) => each.name === name)) return { file: path, fn: name }
    return declaredBy(index.pkgs.get(folderOf(path)))
  }
  if (parts.length === 2 && imports.some(({ alias }) => alias === receiver)) {
    const imported = reachOf(index, path, imports).imported.get(receiver)
    // In `api api.Server`, the variable hides the package.
    const [method, ...others] = imported?.methods.get(name) ?? []
    const isOnly = method && others.length === 0
    return declaredBy(imported) ?? (isOnly ? { file: method.file, fn: `${method.type}.${name}` } : undefined)
  }
  // `orders.Controller.List`
  const [method] = index.methods.get(name)?.filter(({ type, gone }) => type === receiver && !gone) ?? []
  if (method && /^[A-Z]/.test(receiver)) return { file: method.file, fn: `${receiver}.${name}` }
  const implemented = implementedBy(index, path, text, name)
  if (implemented) return implemented
  const called = callsIn(index, path, text, `${parts.join('.')}()`).find(({ fn }) => fn.endsWith(`.${name}`))
  if (called) return called
  const own = functions(text).find((each) => each.name === name || each.name.endsWith(`.${name}`))
  return own && { file: path, fn: own.name }
}
