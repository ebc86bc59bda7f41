import { groupBy } from '../../../common/group-by.ts'
import { keeping, once, oncePer } from '../../../common/once.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import type { FunctionRef } from '../../../common/records/map.ts'
import { type Declared, type Part, quoted } from '../../packs/contract.ts'
import { sdlFields } from '../../packs/graphql.ts'
import { languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { answeredMethods } from '../../packs/typescript/api/answered-methods.ts'
import { codeWithoutText } from '../calls/called-names.ts'
import { changedOwners, isTouched, type Touched, touchedBy, wasMoved } from '../calls/changed-functions.ts'
import { classesIn, methodsIn } from '../calls/classes.ts'
import { withLiterals } from '../calls/constants.ts'
import { callsIn, eachOnce, functionKey, isForFramework, localCalls } from '../calls/links.ts'
import { type MethodRef, namesOf } from '../calls/names.ts'
import { providedIn } from '../calls/names-in-file.ts'
import { areRefactored, declaresRenamed, renamedBy } from '../calls/refactored.ts'
import type { ServiceRegistry } from '../effects/services.ts'
import { type ChangedFile, functionsAt, isEmpty, type Run } from '../reading/run.ts'
import { wordsAmong } from '../reading/words.ts'
import { startWithDecorators } from '../text/bodies.ts'
import { textBefore } from '../text/docstrings.ts'
import { reimportedNames } from '../text/imported-names.ts'
import { takenFrom } from './bundles.ts'
import { entryDefsOf, entryKey, type WholeDefinition, wholeDefinitions } from './definitions.ts'
import { earlierEntries, type WasThere } from './earlier-entries.ts'
import { bodyCalls, bodyEnd, type DeclaringFile, decoratorsAbove } from './entry-body.ts'
import { entryFiles } from './entry-files.ts'
import { type FunctionCalls, functionCalls } from './function-calls.ts'
import { definitionIn, handlerOf, handlerTouched } from './handlers.ts'
import { linesForOthers, linesOfFileForOthers } from './method-branches.ts'
import { mountingFiles, type RoutePaths, readMounts } from './mounts.ts'
import { passesOption } from './passed-options.ts'
import { codeNow, type ProgramRoutes, programRoutes } from './programs.ts'
import { handlerArgument, madeOf } from './registration.ts'

/** The entry points of a change, with related files and calls. */
export interface Entries {
  list: readonly EntryPoint[]
  /** By key, including unchanged entry points: the file that handles it. */
  implFiles: ReadonlyMap<string, string>
  /** By key: the functions that the entry point's own code calls. */
  calls: ReadonlyMap<string, readonly FunctionRef[]>
  /** Returns the lines on which a file declares entry points. */
  declaredIn(path: string): number[]
  /** Whether a file has the handler of a route. */
  handlesRoute(path: string): boolean
}

interface Found {
  list: Map<string, EntryPoint>
  implFiles: Map<string, string>
  /** All files that handle an entry point. Several may have the same key. */
  handling: Set<string>
  calls: Map<string, () => readonly FunctionRef[]>
}

interface Change extends Touched {
  run: Run
  calls: FunctionCalls
  pathsOf: RoutePaths
  programs: ProgramRoutes
  wasThere: WasThere
  /** Whether the change edits code on which the paths of routes depend, such as the prefix of a router. */
  mayMove(): boolean
  linesAt(path: string): readonly string[]
  /** Whether the change edits a function itself, and not only others that it calls. */
  isEdited(ref: FunctionRef): boolean
  /** Returns the classes of a changed method; empty for other functions. */
  ownersOf(ref: FunctionRef): readonly string[]
  /** Whether a file contains the name of a class. */
  namesClass(path: string, name: string): boolean
  /** Whether a file contains the name of a changed function. Most don't, and can be skipped. */
  namesChanged(path: string): boolean
}

/** Finds the entry points that the change adds or affects. Reviewed files that handle one get the layer "entry". */
export function findEntries(run: Run, registry: ServiceRegistry | null): Entries {
  const calls = functionCalls(run, registry)
  const edited = touchedBy(run)
  const { touched, ownersOf } = withCallers(run, edited, calls)
  const names = new Set(Array.from(touched.functions.values(), (ref) => namesFor(run, ref)).flat())
  const namesIn = wordsAmong(run, 'changed functions', names)
  const mounting = once(() => mountingFiles(run))
  const mounts = once(() => readMounts(run, mounting(), (path) => run.known(path, entryDefsOf)))
  const pathsOf: RoutePaths = (file, route) => mounts().pathsOf(file, route)
  const programs = programRoutes(run, codeNow(run))
  const before = once(() => earlierEntries(run, pathsOf, programs))
  const lines = keeping((path) => run.findings.once(() => run.textOf(path).split('\n')))
  const classes = keeping((path) =>
    run.findings.once(() => {
      const text = run.textOf(path)
      return keeping((name) => new RegExp(`\\b${name}\\b`).test(text))
    }),
  )
  const change: Change = {
    ...touched,
    run,
    isEdited: (ref) => edited.functions.has(functionKey(ref)),
    ownersOf,
    calls,
    pathsOf,
    linesAt: (path) => lines(path)(),
    programs,
    wasThere: (file, definition) => before()(file, definition),
    mayMove: once(() => run.files.some(({ path }) => programs.reads(path))),
    namesClass: (path, name) => classes(path)()(name),
    namesChanged: (path) => namesIn(path).length > 0,
  }
  const found: Found = { list: new Map(), implFiles: new Map(), handling: new Set(), calls: new Map() }
  for (const file of run.reviewed) if (file.layer === 'schema') readSchema(found, file)
  const leads = { functions: touched.functions.values(), names: [...names], mounting }
  for (const path of entryFiles(run, { ...leads, mounted: () => mounts().mounted, adding: programs.files }))
    readFile(found, change, path)
  for (const path of found.handling) {
    const file = run.reviewedAt.get(path)
    if (file?.layer === 'other') file.layer = 'entry'
  }
  const withHandlers = once(() => new Set(programs.all().flatMap(({ answers }) => answers?.file ?? [])))
  return {
    ...found,
    handlesRoute: (path) => withHandlers().has(path),
    declaredIn: (path) => [...run.known(path, entryDefsOf), ...programs.at(path)].map(({ line }) => line),
    list: [...found.list.values()],
    calls: new Map(Array.from(found.list.keys(), (key) => [key, found.calls.get(key)?.() ?? []])),
  }
}

/** Returns the names by which other code uses a function: its own, and the types and classes for which a framework calls it. */
function namesFor({ known }: Run, { file, fn }: FunctionRef): string[] {
  const types = known(file, providedIn).flatMap((each) => (each.fn === fn ? each.type : []))
  const classes = isForFramework(fn)
    ? known(file, methodsIn).flatMap(([name, owner]) => (name === fn ? owner : []))
    : []
  return [memberName(fn), ...types, ...classes]
}

/** Adds the functions that call a changed one in their own file, because other files may use only these. */
function withCallers(
  run: Run,
  touched: Touched,
  { callersOf }: FunctionCalls,
): Pick<Change, 'ownersOf'> & { touched: Touched } {
  const functions = new Map(touched.functions)
  const options = new Map(touched.options)
  const changedOwnersOf = changedOwners(touched, run)
  const owners = new Map(Array.from(functions, ([key, ref]) => [key, changedOwnersOf(ref)]))
  for (const [key, ref] of touched.functions) {
    for (const { owner, ...caller } of callersOf(ref, owners.get(key)!, touched.options.get(key))) {
      const known = owners.get(functionKey(caller))
      functions.set(functionKey(caller), caller)
      options.delete(functionKey(caller))
      // Without a class, any function with this name may be affected.
      owners.set(functionKey(caller), owner && known?.length !== 0 ? [...(known ?? []), owner] : [])
    }
  }
  return { touched: { ...touched, functions, options }, ownersOf: (ref) => owners.get(functionKey(ref)) ?? [] }
}

/** Adds the GraphQL fields that are declared on added lines, unless these were only reformatted. */
function readSchema({ list }: Found, { path, content, hunks }: ChangedFile): void {
  const fields = sdlFields(content)
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const removed = lines.flatMap(({ t, text }) => (t === '-' ? text : []))
  const all = once(() => content.split('\n'))
  for (const { t, text, newNo } of lines) {
    const field = t === '+' && newNo ? fields.get(newNo) : undefined
    if (!field || !newNo) continue
    const declares = new RegExp(`^\\s*${field.field}\\s*[(:]`)
    const earlier = removed.findIndex((line) => declares.test(line))
    if (earlier !== -1 && declarationAt(removed, earlier) === declarationAt(all(), newNo - 1)) continue
    const key = entryKey({ api: 'graphql', ...field })
    const change = earlier === -1 ? 'added' : 'resolver changed'
    list.set(key, { key, ...field, file: path, line: newNo, change, code: text.trim() })
  }
}

const MOST_ARGUMENT_LINES = 50

/** Returns the declaration of a GraphQL field without its formatting. Its arguments may have lines of their own. */
function declarationAt(lines: readonly string[], start: number): string {
  let declaration = ''
  for (const line of lines.slice(start, start + MOST_ARGUMENT_LINES)) {
    declaration += line.replace(/#.*|[\s,]+/g, '')
    if (declaration.split('(').length <= declaration.split(')').length) break
  }
  return declaration
}

function readFile(found: Found, change: Change, path: string): void {
  const { run, pathsOf, programs } = change
  const declared = run.known(path, entryDefsOf)
  const added = programs.at(path)
  // Some files declare an entry point by their path alone, even if they have been deleted.
  if (declared.length + added.length === 0 || run.known(path, isEmpty)) return
  const own = wholeDefinitions(path, declared, pathsOf).flatMap((definition) => withMethods(run, path, definition))
  const definitions = [...own, ...added]
  const lines = once(() => run.textOf(path).split('\n'))
  const file: DeclaringFile = {
    path,
    // Lazy, because the text is rarely needed if the findings are cached.
    get lines() {
      return lines()
    },
    fns: functionsAt(run, path),
    definitions,
  }
  for (const definition of definitions) place(found, change, file, definition)
}

/** Returns a route for each method that its handler in another file accepts: `export { default } from './orders'` */
function withMethods(run: Run, path: string, definition: WholeDefinition): WholeDefinition[] {
  const { root, handler, line, wholeFile } = definition
  const found = wholeFile && root === 'ALL' && handler ? handlerOf(run, path, handler, line) : undefined
  if (!found || found.file === path) return [definition]
  return run.known(found.file, answeredMethods).map((method) => ({ ...definition, root: method }))
}

function handlerOfEntry(
  run: Run,
  file: DeclaringFile,
  definition: WholeDefinition,
  id: string,
): FunctionRef | undefined {
  const { handler = '', module, answers } = definition
  if (answers !== undefined) return answers ?? undefined
  if (!module)
    return run.findings.keep(`handler ${id}`, () => {
      namesOf(run).see(file.path)
      return handlerNamed(run, file, definition)
    })
  // The file doesn't import the module, so a finding wouldn't notice that it is created.
  const found = languageOf(file.path).resolve(file.path, module, run.workingFiles)
  return found ? { file: found, fn: handler } : undefined
}

function handlerNamed(run: Run, { path, lines }: DeclaringFile, definition: WholeDefinition): FunctionRef | undefined {
  const isFunction = ({ file, fn }: FunctionRef) => functionsAt(run, file).some(({ name }) => name === fn)
  for (const name of madeOf(lines, definition)) {
    const found = handlerOf(run, path, name, definition.line)
    if (found && isFunction(found)) return found
  }
  const named = definition.handler || handlerArgument(lines, definition)
  return named ? handlerOf(run, path, named, definition.line) : undefined
}

function place(found: Found, change: Change, file: DeclaringFile, definition: WholeDefinition): void {
  const { run } = change
  const { path } = file
  const id = `${path} ${JSON.stringify(definition)}`
  const handler = handlerOfEntry(run, file, definition, id)
  const { api, root, field, line, defLine = line } = definition
  const name = entryKey({ api, root, field })
  const first = found.list.get(name)
  // GraphQL fields are defined twice: in the schema and by a resolver. Other entry points with equal names differ.
  const key = first && api !== 'graphql' && first.file !== path ? `${name} ${path}` : name
  const listed = found.list.get(key)
  const calls = once(() =>
    run.findings.keep(`calls ${id} ${handler && functionKey(handler)}`, () => {
      if (definition.parts) return callsOfParts(change, definition.parts)
      const [own, others] = bodyCalls(file, definition, change.calls.reachAt(path))
      return eachOnce([...own, ...(handler ? [handler, ...change.calls.of(handler)] : []), ...others])
    }),
  )
  // A handler that the definition doesn't name is a guess. Ignore it in a changed file, which is on the map anyway.
  const answers = handler && (definition.handler || !run.reviewedAt.has(handler.file)) ? handler.file : path
  found.implFiles.set(key, answers)
  found.handling.add(answers)
  found.calls.set(key, calls)
  if (listed) {
    listed.implFile = path
    return
  }
  const how = changeOf(change, file, definition, handler, calls)
  if (how)
    found.list.set(key, { key, ...(api !== 'graphql' && { api }), root, field, file: path, line: defLine, change: how })
}

// The classes that a class extends have parts of their own.
const DEFINED = /^\s*(?:async\s+)?def\s+\w+|^class\s+\w+\s*(?:\([^()]*\))?/gm

/** Leaves out methods that several classes of a file have. The parts of a route already contain the right one. */
const distinctNames = oncePer((fns: readonly Declared[]) => {
  const byName = groupBy(fns, ({ name }) => name)
  return fns.filter(({ name }) => byName.get(name)!.length === 1)
})

const OWN_CALL = /\b(?:self|super\(\))\.(\w+)\(/g
const ownerByMethod = oncePer((methods: readonly [method: string, owner: string][]) => new Map(methods))

/** Returns the classes around some parts, and those that they extend. */
function classesBehind({ run }: Change, parts: readonly Part[]): ReadonlySet<string> {
  const bases = new Map<string, readonly string[]>()
  const names = new Set<string>()
  for (const [file, own] of groupBy(parts, ({ file }) => file))
    for (const { name, line, end, extended } of run.known(file, classesIn)) {
      bases.set(name, extended)
      if (own.some((part) => part.start < end && part.end > line)) names.add(name)
    }
  for (const name of names) for (const base of bases.get(name) ?? []) names.add(base)
  return names
}

function callsOfParts(change: Change, parts: readonly Part[]): FunctionRef[] {
  const { run, calls, linesAt } = change
  const files = [...new Set(parts.map(({ file }) => file))]
  const family = once(() => classesBehind(change, parts))
  const functionsIn = keeping((file) =>
    distinctNames(functionsAt(run, file)).filter(({ name }) => {
      const owner = ownerByMethod(run.known(file, methodsIn)).get(name)
      return owner === undefined || family().has(owner)
    }),
  )
  const called = parts.flatMap(({ file, start, end }) => {
    // Remove the names of methods and classes: they would look like calls of the same methods in other classes.
    const piece = linesAt(file)
      .slice(start - 1, end - 1)
      .join('\n')
      .replace(DEFINED, '')
    const reach = calls.reachAt(file)
    const own = localCalls(functionsIn(file), piece, reach).map((fn) => ({ file, fn }))
    const inherited = new Set(Array.from(piece.matchAll(OWN_CALL), ([, name = '']) => name))
    const others = files.flatMap((other) =>
      (other === file ? [] : functionsIn(other)).flatMap(({ name }) =>
        inherited.has(name) ? { file: other, fn: name } : [],
      ),
    )
    return [...callsIn(reach, piece, end), ...own, ...others]
  })
  return eachOnce(called)
}

/** Returns the lines of a definition that only matter for other HTTP methods. */
const otherLines = (file: DeclaringFile, definition: WholeDefinition, method: string): ReadonlySet<number> =>
  definition.wholeFile
    ? linesOfFileForOthers(file.lines, file.fns, method)
    : linesForOthers(file.lines, definition.line, bodyEnd(file, definition), method)

/** Returns how the change affects an entry point; undefined if it doesn't. */
function changeOf(
  change: Change,
  file: DeclaringFile,
  definition: WholeDefinition,
  handler: FunctionRef | undefined,
  calls: () => readonly FunctionRef[],
): EntryPoint['change'] | undefined {
  const { run, lines } = change
  const { path } = file
  const { root, line, wholeFile, api, parts } = definition
  const changed = run.reviewedAt.get(path)
  const status = changed?.status
  const isDeclared = status === 'added' || (!wholeFile && !!lines.get(path)?.has(line))
  const isClassTouched = !!parts?.some(({ file, start, end }) => {
    const isRenamed = lines.has(file) && declaresRenamed(change.linesAt(file)[start - 1] ?? '', renamedBy(run)())
    return isTouched(change, file, isRenamed ? start + 1 : start, end)
  })
  const isDecorated =
    lines.has(path) && decoratorsAbove(file, definition).some(([start, end]) => isTouched(change, path, start, end))
  const isBodyTouched = isDecorated || (lines.has(path) && isTouched(change, path, line, bodyEnd(file, definition)))
  // The address may be on a later line, a class may have a new method, and the path of a renamed file may be the address.
  const mayBeNew =
    isDeclared || isBodyTouched || status === 'renamed' || (!!parts && !!handler && lines.has(handler.file))
  if ((mayBeNew || (definition.isRun && change.mayMove())) && !change.wasThere(path, definition)) return 'added'
  // Browsers send such a request before others. Its answer rarely depends on the function.
  if (root === 'OPTIONS' && file.definitions.some((other) => other.line === line && other.root !== root))
    return undefined
  const isMoved = () =>
    isDeclared && wasMoved(change, file.lines.slice(wholeFile ? 0 : line - 1, bodyEnd(file, definition) - 1))
  const isRefactored = () => {
    if (wholeFile || isDecorated || !changed) return false
    const end = bodyEnd(file, definition)
    return run.findings.keep(`refactored ${path} ${line} ${end}`, () => {
      run.seeChange(path)
      return areRefactored(withLiterals(run, changed), renamedBy(run)(), line, end)
    })
  }
  const isBodyEdited = () => {
    const end = bodyEnd(file, definition)
    const others = otherLines(file, definition, root)
    if (isTouched(change, path, line, end, others)) return true
    if (!wholeFile || others.size === 0 || !changed) return false
    // The other lines contain the imports.
    const reimported = reimportedNames(textBefore(changed.content, changed.hunks), changed.content)
    const words = new Set(file.lines.flatMap((text, at) => (others.has(at + 1) ? [] : (text.match(/[\w$]+/g) ?? []))))
    return reimported.some((name) => words.has(name))
  }
  const isOwnTouched = (isDeclared || isDecorated || (isBodyTouched && isBodyEdited())) && !isMoved() && !isRefactored()
  // Other classes of the file may have methods with the same name.
  const isInFile = () => handler?.file === path && file.fns.filter(({ name }) => name === handler.fn).length === 1
  const isHandlerTouched = () =>
    !!handler && !parts && (!!definition.handler || isInFile()) && handlerTouched(run, handler, change, root)
  if (isOwnTouched || isClassTouched || isHandlerTouched())
    return api === 'graphql' ? 'resolver changed' : 'handler changed'
  const called = changedCall(change, file, definition, handler, calls)
  return called && `behaviour changed via ${called.fn}()`
}

/** Returns the first changed function that an entry point calls, directly or through functions of its own files. */
function changedCall(
  change: Change,
  declaring: DeclaringFile,
  definition: WholeDefinition,
  handler: FunctionRef | undefined,
  calls: () => readonly FunctionRef[],
): FunctionRef | undefined {
  const { run, functions, options, isEdited, namesChanged, namesClass, ownersOf, calls: functionCalls } = change
  const { path } = declaring
  const { parts } = definition
  const own = new Set(parts ? parts.map(({ file }) => file) : [path])
  if (![...own, ...(handler ? [handler.file] : [])].some(namesChanged)) return undefined
  // A class that is never named here hardly has the method that is called.
  const isNamed = (owner: string) =>
    [...own, ...(handler ? [handler.file] : [])].some((file) => namesClass(file, owner))
  /** The class that handles the requests, and those that it extends. */
  const family = once(() => {
    const { line, end, lines = [] } = (handler && !parts && definitionIn(run, handler)) || {}
    return handler && line && end && /^class\b/.test(lines[line - 1]!)
      ? classesBehind(change, [{ file: handler.file, start: line, end }])
      : undefined
  })
  const isChanged = (ref: MethodRef) => {
    if (!functions.has(functionKey(ref))) return false
    const owners = ownersOf(ref)
    if (ref.owner && owners.length > 0) return owners.includes(ref.owner)
    const others = run.known(ref.file, methodsIn).filter(([name, owner]) => name === ref.fn && !owners.includes(owner))
    if (owners.length === 0 || others.length === 0) return true
    if (ref.file === handler?.file && family()) return owners.some((owner) => family()!.has(owner))
    return own.has(ref.file) || owners.some(isNamed)
  }
  const codeFor = (method: string) => {
    const linesOf = (
      lines: readonly string[],
      start: number,
      end: number,
      others = linesForOthers(lines, start, end, method),
    ) => lines.slice(start - 1, end - 1).filter((_, at) => !others.has(start + at))
    const answering = handler && !parts ? definitionIn(run, handler) : undefined
    const ofHandler = answering ? linesOf(answering.lines, answering.line, answering.end).slice(1) : []
    const end = bodyEnd(declaring, definition)
    const others = otherLines(declaring, definition, method)
    return [...linesOf(declaring.lines, definition.line, end, others), ...ofHandler].join('\n')
  }
  const code = once(() => codeFor('ALL'))
  const ownCode = once(() => codeFor(definition.root))
  /** Whether the entry point doesn't only call a function for other HTTP methods. */
  const isReached = ({ fn }: MethodRef) => {
    if (code() === ownCode()) return true
    const names = new RegExp(`(?<![\\w$])${quoted(memberName(fn))}(?![\\w$])`)
    return !names.test(codeWithoutText(code())) || names.test(codeWithoutText(ownCode()))
  }
  /** Whether the changed functions behind a factory are ones that the entry point doesn't take from it. */
  const takesOthers = (ref: FunctionRef) => {
    if (isEdited(ref)) return false
    const factory = definitionIn(run, ref)
    const body = factory?.lines.slice(factory.line - 1, factory.end - 1).join('\n') ?? ''
    const taken = takenFrom({ name: ref.fn, body }, code())
    return !!taken && !taken.some((fn) => functions.has(functionKey({ file: ref.file, fn })))
  }
  const near = () => [
    ...calls().filter((ref) => own.has(ref.file) && isReached(ref)),
    ...(handler && !parts ? [handler] : []),
  ]
  /** Whether the entry point isn't a caller that leaves out the options to which a change is limited. */
  const isAffected = ({ file, fn }: MethodRef) => {
    const added = options.get(functionKey({ file, fn }))
    const passes = (path: string, text: string) => added && passesOption(path, text, fn, added)
    const inFiles = () => {
      const found = [...own, ...(handler ? [handler.file] : [])].map((file) => passes(file, run.textOf(file)))
      // It may be imported under another name.
      return found.includes(true) || !found.includes(false)
    }
    return !added || (passes(path, code()) ?? inFiles())
  }
  const isMeant = (ref: MethodRef) => isChanged(ref) && !takesOthers(ref) && isAffected(ref) && isReached(ref)
  // An unchanged handler only calls the changed function, which says more.
  const isHandler = (ref: FunctionRef) => !!handler && functionKey(ref) === functionKey(handler)
  const isCalled = (ref: MethodRef) => !isHandler(ref) && isMeant(ref)
  /** Whether the change to the handler concerns the method of this entry point. */
  const isHandlerMeant = (ref: FunctionRef) => {
    const found = code() === ownCode() ? undefined : definitionIn(run, ref)
    if (!found) return true
    if (!isEdited(ref)) return !calls().some((other) => !isHandler(other) && isChanged(other) && !isReached(other))
    const { lines, line, end } = found
    const others = linesForOthers(lines, line, end, definition.root)
    return isTouched(change, ref.file, startWithDecorators(lines, line), end, others)
  }
  return (
    calls().find(isCalled) ??
    functionCalls.behind(near(), isCalled, isReached) ??
    calls().find((ref) => isMeant(ref) && (!isHandler(ref) || isHandlerMeant(ref)))
  )
}
