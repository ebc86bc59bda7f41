import type { FunctionRef } from '../contract.ts'
import { isWritten } from '../shared/project.ts'
import { folderOf, type GoIndex, type GoPackage, importedPackage, isForeign, type Method } from './packages.ts'
import { functions, type GoImport, importsOf, onlyCode } from './reader.ts'

type Held = { type: string; pkg?: string }
/** What names hold, by the way in which the text says so; the surest comes first. */
type HeldTypes = readonly ReadonlyMap<string, Held>[]

const TYPE = String.raw`\*?(?:\[\])?(?:([a-z]\w*)\.)?([A-Z]\w*)`
// The names before an assignment are read backwards from it, so that a long list is read once.
const ASSIGNED = String.raw`:?=(?<=((?:\w+\s*,\s*)*\w+)\s*:?=)\s*&?(?:([a-z]\w*)\.)?`
const SHAPES = [
  new RegExp(String.raw`${ASSIGNED}([A-Z]\w*)\s*\{`, 'g'),
  new RegExp(String.raw`\bvar\s+(\w+)\s+${TYPE}`, 'g'),
  new RegExp(String.raw`${ASSIGNED}New([A-Z]\w*)\(`, 'g'),
  new RegExp(String.raw`[(,]\s*(\w+)\s+${TYPE}(?=\s*[,)])`, 'g'),
  new RegExp(String.raw`^[ \t]+(\w+)[ \t]+${TYPE}[ \t]*(?:${'`'}|$)`, 'gm'),
]

const heldTypes = (text: string): HeldTypes =>
  SHAPES.map((shape) => {
    const held = new Map<string, Held>()
    for (const [, names = '', pkg, type = ''] of text.matchAll(shape))
      for (const name of names.split(/\s*,\s*/)) if (!held.has(name)) held.set(name, { type, pkg })
    return held
  })

/** The sure shapes are asked first, each in the piece at hand before the whole file. */
function typeOf(name: string, piece: HeldTypes, file: HeldTypes): Held | undefined {
  for (const [shape, held] of piece.entries()) {
    const found = held.get(name) ?? file[shape]?.get(name)
    if (found) return found
  }
  return undefined
}

const readFile = (text: string) => ({ text, imports: importsOf(text), held: heldTypes(text) })

// A file is asked about function by function.
let lastFile = readFile('')
function fileOf(text: string) {
  if (lastFile.text !== text) lastFile = readFile(text)
  return lastFile
}

/** Too many unrelated types have these for a call to tell which is meant. */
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

// What everybody's errors, readers and lists have; only the type tells whose it is.
const ANYBODYS = new Set('Error String Close Read Write Len Less Swap Unwrap'.split(' '))
// `package main` calls no `main()`.
const PACKAGE = /^package \w+/m

const QUALIFIED = /(?<![\w.])(\w+)\.([A-Z]\w*)/g
const WORD = /(?<![\w.])[A-Za-z_]\w*/g
// After a dot stands a field, even when it is called like a package.
// `store.Orders().Place(…)`
const ON_RESULT = /(?:\b(\w+)\.(?:\w+\.){0,5})?\b(\w+)\(\)\.(\w+)\s*\(/g
const METHOD_CALL = /(\.?)\b((?:\w+\.){0,20})(\w+)\.(\w+)\s*\(/g

/** The packages that a file can name; `foreign` are the names of those outside of the repository. */
type Reach = {
  own: GoPackage | undefined
  imported: ReadonlyMap<string, GoPackage>
  foreign: ReadonlySet<string>
}

function reachOf(index: GoIndex, path: string, imports: readonly GoImport[]): Reach {
  const imported = imports.flatMap(({ alias, path }): [string, GoPackage][] => {
    const found = alias === '_' ? undefined : importedPackage(index, path)
    return found ? [[alias, found]] : []
  })
  const foreign = imports.filter((each) => isForeign(index, each.path)).map(({ alias }) => alias)
  return { own: index.pkgs.get(folderOf(path)), imported: new Map(imported), foreign: new Set(foreign) }
}

/** What a piece of a file reaches in other files. */
export const callsIn = (index: GoIndex, path: string, text: string, piece: string): FunctionRef[] =>
  reachedFrom(index, path, text, piece).filter(({ file }) => file !== path)

/** What it reaches in its own. */
export const callsWithin = (index: GoIndex, path: string, text: string, piece: string): string[] =>
  reachedFrom(index, path, text, piece).flatMap(({ file, fn }) => (file === path ? fn : []))

// Both are asked of the same piece.
let last: { index: GoIndex; path: string; text: string; piece: string; reached: FunctionRef[] } | undefined

function reachedFrom(index: GoIndex, path: string, text: string, piece: string): FunctionRef[] {
  const isSame = last?.index === index && last.path === path && last.piece === piece && last.text === text
  if (!last || !isSame) last = { index, path, text, piece, reached: findReached(index, path, text, piece) }
  return last.reached
}

function findReached(index: GoIndex, path: string, text: string, piece: string): FunctionRef[] {
  const file = fileOf(text)
  const code = onlyCode(piece).replace(PACKAGE, '')
  const reach = reachOf(index, path, file.imports)
  const reached = new Map<string, FunctionRef>()
  const add = (target: string | undefined, fn: string) => {
    if (target !== undefined) reached.set(`${target}\0${fn}`, { file: target, fn })
  }

  for (const [, alias = '', name = ''] of code.matchAll(QUALIFIED))
    add(reach.imported.get(alias)?.decls.get(name), name)
  for (const [name] of code.matchAll(WORD)) add(reach.own?.decls.get(name), name)

  const packageNames = new Set(file.imports.map(({ alias }) => alias))
  const held = piece === text ? file.held : heldTypes(piece)
  const calls = new Map([...code.matchAll(METHOD_CALL)].map((call) => [call[0], call]))
  const holdsForeign = (name: string) => {
    const type = typeOf(name, held, file.held)
    return reach.foreign.has(type ? (type.pkg ?? '') : name)
  }
  for (const [, dot, chain = '', receiver = '', name = ''] of calls.values()) {
    if (!dot && !chain && packageNames.has(receiver)) continue
    const type = typeOf(receiver, held, file.held)
    // What foreign things hold is foreign too: `request.Header.Get()`.
    const owner = type ? receiver : chain.split('.')[0] || receiver
    // What a field holds is hardly of the type that has the field: `app.core.Place()` in a method `App.Place`.
    const holder = typeOf(chain.split('.')[0] ?? '', held, file.held)?.type
    const outer = holder === type?.type ? undefined : holder
    const methods = holdsForeign(owner)
      ? implementing(index, name, type)
      : calledLike(receiver, methodsMeant(index, reach, name, type, outer))
    for (const { file, type } of methods.slice(0, MOST_FOLLOWED)) add(file, `${type}.${name}`)
  }
  for (const [, first = '', receiver = '', name = ''] of code.matchAll(ON_RESULT)) {
    if (first && holdsForeign(first)) continue
    const [method, ...others] = calledLike(receiver, methodsMeant(index, reach, name, undefined, undefined))
    if (method && others.length === 0) add(method.file, `${method.type}.${name}`)
  }
  return [...reached.values()]
}

/** The methods of types called like an interface: `PgRepository` is a `Repository`. That is a guess, and breaks nobody. */
const implementing = ({ methods }: GoIndex, name: string, held: Held | undefined): readonly Method[] =>
  (held &&
    methods.get(name)?.filter(({ type, gone }) => !gone && (type.endsWith(held.type) || held.type.endsWith(type)))) ||
  []

/** The methods that a call may mean: of the type its receiver holds, of what implements it, or else of what is near. */
function methodsMeant(
  index: GoIndex,
  reach: Reach,
  name: string,
  held: Held | undefined,
  outer: string | undefined,
): readonly Method[] {
  if (!held && ANYBODYS.has(name)) return []
  // Nobody imports a program.
  const isWithin = ({ file }: Method) => {
    const pkg = index.pkgs.get(folderOf(file))
    return pkg === reach.own || !pkg?.decls.has('main')
  }
  const all = (index.methods.get(name) ?? []).filter((method) => method.type !== outer && isWithin(method))
  // Nobody calls what is gone, as far as a guess goes.
  const there = all.filter(({ gone }) => !gone)
  const near = [...new Set([reach.own, ...reach.imported.values()])]
    .flatMap((each) => each?.methods.get(name) ?? [])
    .filter(({ gone, type }) => !gone && type !== outer)
  const choices: (readonly Method[])[] = [near]
  if (held) {
    const home = reach.imported.get(held.pkg ?? '')
    const typed = (methods: readonly Method[] = []) => methods.filter(({ type }) => type === held.type)
    choices.unshift(
      ...(home ? [typed(home.methods.get(name))] : [typed(reach.own?.methods.get(name)), typed(all)]),
      implementing(index, name, held),
    )
  }
  const followed = there.length <= MOST_ANYWHERE && name.length >= SHORTEST_ANYWHERE && !COMMON.has(name)
  return choices.find((methods) => methods.length) ?? (followed ? there : [])
}

const SHORTEST_LIKENESS = 3

/** Of the methods that a call may mean, those of types that its receiver is named after: `repos.Orders.Create()`. */
function calledLike(receiver: string, methods: readonly Method[]): readonly Method[] {
  if (methods.length < 2) return methods
  const words = receiver.match(/[A-Z]?[a-z]+/g)?.map((word) => word.toLowerCase()) ?? []
  const like = (parts: readonly string[]) =>
    parts.length > 0 && parts.every((part) => part.length >= SHORTEST_LIKENESS)
      ? methods.filter(({ type }) => parts.every((part) => type.toLowerCase().includes(part)))
      : []
  const choices = [like(words), like(words.map((word) => word.replace(/(?:ies|s)$/, '')))]
  return choices.find((alike) => alike.length > 0) ?? methods
}

/** The method that people wrote for a handler of a generated server, which hands each request on by way of an interface. */
function implementedBy({ methods }: GoIndex, path: string, text: string, name: string): FunctionRef | undefined {
  if (!isWritten(text)) return undefined
  const [only, ...others] = methods.get(name)?.filter(({ file, gone }) => file !== path && !gone) ?? []
  return only && others.length === 0 ? { file: only.file, fn: `${only.type}.${name}` } : undefined
}

/** The function that a handler's name stands for. */
export function definitionOf(index: GoIndex, path: string, text: string, handler: string): FunctionRef | undefined {
  const parts = handler.split('.').filter(Boolean)
  const name = parts.at(-1)
  if (name === undefined) return undefined
  const receiver = parts.at(-2)
  const implemented = receiver === undefined ? undefined : implementedBy(index, path, text, name)
  if (implemented) return implemented
  const { imports } = fileOf(text)
  const declaredBy = (pkg: GoPackage | undefined) => {
    const file = pkg?.decls.get(name)
    return file === undefined ? undefined : { file, fn: name }
  }
  if (receiver === undefined) {
    if (functions(text).some((each) => each.name === name)) return { file: path, fn: name }
    return declaredBy(index.pkgs.get(folderOf(path)))
  }
  if (parts.length === 2 && imports.some(({ alias }) => alias === receiver))
    return declaredBy(reachOf(index, path, imports).imported.get(receiver))
  const called = callsIn(index, path, text, `${receiver}.${name}()`).find(({ fn }) => fn.endsWith(`.${name}`))
  if (called) return called
  const own = functions(text).find((each) => each.name === name || each.name.endsWith(`.${name}`))
  return own && { file: path, fn: own.name }
}
