import { keeping, once, oncePer } from '../../../common/once.ts'
import type { FunctionRef } from '../contract.ts'
import { isWritten } from '../shared/project.ts'
import { type Part, partsOf } from './code-parts.ts'
import { embeddedPackages, type HeldTypes, heldTypes, typeOf } from './held-types.ts'
import { methodsMeant, type Reach, reachOf } from './methods-meant.ts'
import { folderOf, type GoIndex, type GoPackage, isPackageFile } from './packages.ts'
import { declarations, functions, importsOf, onlyCode } from './reader.ts'
import { calledLike } from './receivers.ts'

function readFile(text: string) {
  const imports = importsOf(text)
  return {
    text,
    imports,
    held: heldTypes(text),
    embedded: once(() => embeddedPackages(text)),
    own: once(() => new Set([...functions(text), ...declarations(text)].map(({ name }) => name))),
    reachIn: oncePer((index: GoIndex) => keeping((path) => reachOf(index, path, imports))),
  }
}

// Cached, because the functions of a file are read one after the other.
let lastFile = readFile('')
function fileOf(text: string) {
  if (lastFile.text !== text) lastFile = readFile(text)
  return lastFile
}

const MOST_FOLLOWED = 6
// Removed from the code, where `package main` would look like a use of `main()`.
const PACKAGE = /^package \w+/m
// A method may have the name of a type or a function.
const METHOD_NAME = /^(func[ \t]*\([^()\n]*\)[ \t]*)\w+/gm
// `orders.EXPECT().Place(…)` only prepares a mock.
const EXPECTED = /\.EXPECT\(\)\s*\.\s*\w+/g
// A chain of calls may continue on the next line.
const CONTINUED = /\.[ \t]*\n\s*/g
const FIELD_DECLARED = /^[ \t]+(?:\w+, *)*$/
const FIELD_TYPE = /^(?:, *\w+)*[ \t]+[\w*[]/
const FIELD_SET = /^(?!.*\bcase\b)(?:.*[{,])?[ \t]*$/

const QUALIFIED = /\.(?=[A-Z])(?<=(?<![\w.])(\w+)\.)(\w+)/g
const WORD = /(?<![\w.])[A-Za-z_]\w*/g
// `store.Orders().Place(…)`
const ON_RESULT = /\(\)\.(?<=(?:\b(\w+)\.(?:\w+\.){0,5})?\b(\w+)\(\)\.)(\w+)\s*\(/g
// The first group is a dot: after it, a name is a field, even if a package has the same name.
const METHOD_CALL = /(\.?)\b((?:\w+\.){0,20})(\w+)\.(\w+)\s*\(/g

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
  const isWhole = piece === text
  const code = onlyCode(piece)
    .replace(PACKAGE, '')
    .replace(EXPECTED, '')
    .replace(METHOD_NAME, '$1')
    .replace(CONTINUED, '.')
  const reach = file.reachIn(index)(path)
  const reached = [
    ...namesOfPackages(code, reach),
    ...namesWithoutPackage(code, reach, path, file.own()),
    ...methodsCalled(
      index,
      code,
      reach,
      file,
      isWhole ? file.held : heldTypes(headerAbove(text, text.indexOf(piece)) + piece),
    ),
  ].filter((each) => reach.isBuiltWith(each.file))
  return [...new Map(reached.map((each) => [`${each.file}\0${each.fn}`, each])).values()]
}

/** Returns the first line of the function around a position. */
function headerAbove(text: string, index: number): string {
  const start = text.lastIndexOf('\nfunc ', index) + 1
  return start > 0 && index > start ? text.slice(start, text.indexOf('\n', start) + 1) : ''
}

const declaredBy = (pkg: GoPackage | undefined, name: string): FunctionRef[] => {
  const file = pkg?.decls.get(name)
  return file === undefined ? [] : [{ file, fn: name }]
}

/** `orders.Place` */
const namesOfPackages = (code: string, { imported }: Reach): FunctionRef[] =>
  [...code.matchAll(QUALIFIED)].flatMap(([, alias = '', name = '']) => declaredBy(imported.get(alias), name))

function namesWithoutPackage(code: string, reach: Reach, path: string, own: ReadonlySet<string>): FunctionRef[] {
  const partAt = partsOf(code)
  const declaring = (name: string): FunctionRef[] => {
    // Of several files with the name, for different systems, this one is meant.
    if (own.has(name)) return [{ file: path, fn: name }]
    const merged = reach.merged.find(({ decls }) => /^[A-Z]/.test(name) && decls.has(name))
    return declaredBy(merged ?? reach.own, name)
  }
  const found = new Map<string, FunctionRef[]>()
  for (const { 0: name, index } of code.matchAll(WORD)) {
    if (found.has(name)) continue
    const declared = declaring(name)
    if (declared.length === 0) continue
    const part = partAt(index)
    if (!namesField(code, index, name, part) && !part.names().has(name)) found.set(name, declared)
  }
  return [...found.values()].flat()
}

/** `held` has the types of the variables in the code. */
function methodsCalled(
  index: GoIndex,
  code: string,
  reach: Reach,
  file: ReturnType<typeof readFile>,
  held: HeldTypes,
): FunctionRef[] {
  const packageNames = new Set(file.imports.map(({ alias }) => alias))
  const typeFor = (name: string) => typeOf(name, held, file.held)
  const holdsForeign = (name: string) => {
    const type = typeFor(name)
    return reach.foreign.has(type ? (type.pkg ?? '') : name)
  }
  const onObjects = ([, dot, chain = '', receiver = '', name = '']: RegExpExecArray): FunctionRef[] => {
    if (!dot && !chain && (packageNames.has(receiver) || receiver === 'err')) return []
    const type = typeFor(receiver)
    const [first = ''] = chain.split('.')
    // Members of foreign objects are foreign, too: `request.Header.Get()`.
    if (holdsForeign(type ? receiver : first || receiver)) return []
    // A field rarely has the type that contains it: in a method `App.Place`, `app.core.Place()` calls another `Place`.
    const holder = typeFor(first)?.type
    const outer = holder === type?.type ? undefined : holder
    // A foreign object rarely returns one of this repository, unless it is a container.
    const from = type || chain ? undefined : held.results().get(receiver)
    // Other methods of a struct may belong to a foreign type that it embeds.
    const embedsForeign =
      type &&
      !type.pkg &&
      file
        .embedded()
        .get(type.type)
        ?.some((pkg) => reach.foreign.has(pkg))
    const mayBeAnywhere = !embedsForeign && (!from || !holdsForeign(from))
    const methods = methodsMeant(index, reach, { receiver, name, held: type, outer, mayBeAnywhere })
    // `store := db.Orders`
    const field = held.copied().get(receiver) ?? receiver
    return calledLike(field, calledLike(receiver, methods))
      .slice(0, MOST_FOLLOWED)
      .map(({ file, type }) => ({ file, fn: `${type}.${name}` }))
  }
  const onResults = ({ 1: first = '', 2: receiver = '', 3: name = '', index: at }: RegExpExecArray): FunctionRef[] => {
    if (first && holdsForeign(first)) return []
    // In `orders.With(db).Items().Place()`, the first object is unknown.
    const isLongChain = code.endsWith(').', at - receiver.length)
    const methods = methodsMeant(index, reach, { receiver, name, mayBeAnywhere: !isLongChain })
    const [method, ...others] = calledLike(receiver, methods)
    return method && others.length === 0 ? [{ file: method.file, fn: `${method.type}.${name}` }] : []
  }
  // Each call counts once, however often the code repeats it.
  const calls = new Map([...code.matchAll(METHOD_CALL)].map((call) => [call[0], call]))
  return [...[...calls.values()].flatMap(onObjects), ...[...code.matchAll(ON_RESULT)].flatMap(onResults)]
}

// Lines may be very long.
const MOST_CONTEXT = 200

/** Whether a name is that of a field, even if the package has such a type: `Service string`, `{Service: "orders"}`. */
function namesField(code: string, index: number, name: string, { hasKeys }: Part): boolean {
  const end = index + name.length
  if (!/[:,\s]/.test(code[end] ?? '')) return false
  const before = code.slice(Math.max(0, index - MOST_CONTEXT), index)
  const line = before.slice(before.lastIndexOf('\n') + 1)
  if (code[end] === ':') return code[end + 1] !== '=' && FIELD_SET.test(line) && !hasKeys()
  return FIELD_DECLARED.test(line) && FIELD_TYPE.test(code.slice(end, end + MOST_CONTEXT))
}

/** A generated server forwards each request to a hand-written method, through an interface. */
function implementedBy({ methods }: GoIndex, path: string, text: string, name: string): FunctionRef | undefined {
  if (!isWritten(text)) return undefined
  const [only, ...others] = methods.get(name)?.filter(({ file, gone }) => file !== path && !gone) ?? []
  return only && others.length === 0 ? { file: only.file, fn: `${only.type}.${name}` } : undefined
}

/** Returns the methods with a name in the folder of a package. */
function methodsBelow({ methods }: GoIndex, { files }: GoPackage, name: string): FunctionRef[] {
  const [folder = ''] = files.map(folderOf)
  return (methods.get(name) ?? [])
    .filter(({ file, gone }) => !gone && file.startsWith(`${folder}/`))
    .map(({ file, type }) => ({ file, fn: `${type}.${name}` }))
}

function methodOf(pkg: GoPackage | undefined, name: string, method: string): FunctionRef | undefined {
  const found = pkg?.methods.get(method)?.find(({ type, gone }) => !gone && type.toLowerCase() === name.toLowerCase())
  return found && { file: found.file, fn: `${found.type}.${method}` }
}

/** Returns the method that `h.List` means in a function with the parameter `h *orders.Handler`. */
function onParameter(
  index: GoIndex,
  path: string,
  text: string,
  { receiver, name, line }: { receiver: string; name: string; line: number },
): FunctionRef | undefined {
  const header = headerAbove(text, text.split('\n', line).join('\n').length)
  const [, pkg, type = ''] = new RegExp(`[(,]\\s*${receiver}\\s+\\*?(?:(\\w+)\\.)?(\\w+)`).exec(header) ?? []
  const { imported, own } = fileOf(text).reachIn(index)(path)
  return methodOf(pkg ? imported.get(pkg) : own, type, name)
}

export function definitionOf(
  index: GoIndex,
  path: string,
  text: string,
  handler: string,
  line?: number,
): FunctionRef | undefined {
  const parts = handler.split('.').filter(Boolean)
  const name = parts.at(-1)
  if (name === undefined) return undefined
  const receiver = parts.at(-2)
  const { imports, held, reachIn } = fileOf(text)
  if (receiver === undefined) {
    if (functions(text).some((each) => each.name === name)) return { file: path, fn: name }
    return declaredBy(index.pkgs.get(folderOf(path)), name)[0]
  }
  const ofParameter = line && parts.length === 2 ? onParameter(index, path, text, { receiver, name, line }) : undefined
  if (ofParameter) return ofParameter
  if (parts.length === 2 && imports.some(({ alias }) => alias === receiver)) {
    const imported = reachIn(index)(path).imported.get(receiver)
    // In `api api.Server`, the variable hides the package.
    const [method, ...others] = imported?.methods.get(name) ?? []
    const isOnly = method && others.length === 0
    return declaredBy(imported, name)[0] ?? (isOnly ? { file: method.file, fn: `${method.type}.${name}` } : undefined)
  }
  // `orders.Handler.List`, and `handler.List` for a type of the own package
  const home = (): GoPackage | undefined => {
    if (parts.length === 3) return reachIn(index)(path).imported.get(parts[0] ?? '')
    return parts.length === 2 && !typeOf(receiver, held, held) ? index.pkgs.get(folderOf(path)) : undefined
  }
  const ofType = methodOf(home(), receiver, name)
  if (ofType) return ofType
  // `orders.Controller.List`
  const [method] = index.methods.get(name)?.filter(({ type, gone }) => type === receiver && !gone) ?? []
  if (method && /^[A-Z]/.test(receiver)) return { file: method.file, fn: `${receiver}.${name}` }
  // `orders.New(db).List`
  const maker = parts.length > 2 ? reachIn(index)(path).imported.get(parts[0]!) : undefined
  const made = maker ? methodsBelow(index, maker, name) : []
  if (made.length === 1) return made[0]
  const implemented = implementedBy(index, path, text, name)
  if (implemented) return implemented
  const called = callsIn(index, path, text, `${parts.join('.')}()`).find(({ fn }) => fn.endsWith(`.${name}`))
  if (called) return called
  const own = functions(text).find((each) => each.name === name || each.name.endsWith(`.${name}`))
  return own && { file: path, fn: own.name }
}
