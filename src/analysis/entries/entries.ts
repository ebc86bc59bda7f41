import { firstFound } from '../../../common/first-found.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import type { FunctionRef } from '../../../common/records/map.ts'
import { once } from '../../base/once.ts'
import { textsAt } from '../../git/files/texts-at.ts'
import type { EntryDefinition, ViewRoute } from '../../packs/contract.ts'
import { sdlFields } from '../../packs/graphql.ts'
import { appliesTo, ENTRIES, languageOf, VIEW_ROUTES } from '../../packs/registry.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { isTouched, type Touched, touchedBy } from '../calls/changed-functions.ts'
import { callsIn, eachOnce, functionKey, localCalls } from '../calls/links.ts'
import { namesIn, namesOf, providedIn } from '../calls/names.ts'
import type { ServiceRegistry } from '../effects/services.ts'
import { type ChangedFile, functionsAt, isEmpty, type Run } from '../reading/run.ts'
import { wordsAmong } from '../reading/words.ts'
import { bodyCalls, bodyEnd, type DeclaringFile } from './entry-body.ts'
import { entryFiles } from './entry-files.ts'
import { fixedParts } from './entry-uses.ts'
import { type FunctionCalls, functionCalls } from './function-calls.ts'
import { definitionIn, handlerMethods, handlerOf, handlerTouched } from './handlers.ts'
import { mountingFiles, type RoutePath, routePaths } from './mounts.ts'
import { handlerArgument, madeOf } from './registration.ts'

/** The entry points of a change, with related files and calls. */
export interface Entries {
  list: readonly EntryPoint[]
  /** By key, including unchanged entry points: the file that handles it. */
  implFiles: ReadonlyMap<string, string>
  /** By key: the functions that the entry point's own code calls. */
  calls: ReadonlyMap<string, readonly FunctionRef[]>
  /** Files that declare or handle requests. */
  routeFiles: ReadonlySet<string>
}

/** "Mutation.createOrder" for GraphQL, and "POST /orders/:id" for all others. */
export const entryKey = ({ api, root, field }: Pick<EntryDefinition, 'api' | 'root' | 'field'>): string =>
  api === 'graphql' ? `${root}.${field}` : `${root} ${field}`

/** Returns the entry points that a text defines, sorted by line. */
export function entryDefsOf(text: string, path: string): EntryDefinition[] {
  const { id } = languageOf(path)
  const found = new Map<string, EntryDefinition>()
  for (const definition of ENTRIES.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text, path))) {
    const key = `${definition.line} ${entryKey(definition)}`
    if (!found.has(key)) found.set(key, definition)
  }
  return [...found.values()].sort((a, b) => a.line - b.line)
}

interface Found {
  list: Map<string, EntryPoint>
  implFiles: Map<string, string>
  calls: Map<string, () => readonly FunctionRef[]>
  routeFiles: Set<string>
}

interface Change extends Touched {
  run: Run
  calls: FunctionCalls
  pathOf: RoutePath
  /** Whether an entry point existed at the base: in this file or, if it is a route, in any changed file. */
  wasThere(file: string, definition: EntryDefinition): boolean
  /** Whether a file contains the name of a changed function. Most don't, and can be skipped. */
  namesChanged(path: string): boolean
}

/** Finds the entry points that the change adds or affects. Reviewed files that handle one get the layer "entry". */
export function findEntries(run: Run, registry: ServiceRegistry | null): Entries {
  const calls = functionCalls(run, registry)
  const touched = withCallers(touchedBy(run), calls)
  const names = new Set(Array.from(touched.functions.values(), (ref) => namesFor(run, ref)).flat())
  const namesIn = wordsAmong(run, 'changed functions', names)
  const mounting = once(() => mountingFiles(run))
  const paths = once(() => routePaths(run, mounting(), (path) => run.known(path, entryDefsOf)))
  const before = once(() => declaredBefore(run, (file, route) => paths()(file, route)))
  const change: Change = {
    ...touched,
    run,
    calls,
    pathOf: (file, route) => paths()(file, route),
    wasThere: (file, definition) => before()(file, definition),
    namesChanged: (path) => namesIn(path).length > 0,
  }
  const found: Found = { list: new Map(), implFiles: new Map(), calls: new Map(), routeFiles: new Set() }
  for (const file of run.reviewed) if (file.layer === 'schema') readSchema(found, file)
  for (const path of entryFiles(run, { functions: touched.functions.values(), names: [...names], mounting }))
    readFile(found, change, path)
  for (const path of found.implFiles.values()) {
    const file = run.reviewedAt.get(path)
    if (file && !KEEP_LAYER.has(file.layer)) file.layer = 'entry'
  }
  return {
    ...found,
    list: [...found.list.values()],
    calls: new Map(Array.from(found.list.keys(), (key) => [key, found.calls.get(key)?.() ?? []])),
  }
}

/** Identifies a route by its path, and any other entry point by its file and name. */
const placeOf = (file: string, definition: EntryDefinition): string =>
  `${definition.api === 'http' ? '' : file} ${entryKey(definition)}`

/** Returns a function that checks whether the changed files declared an entry point at the base. */
function declaredBefore(run: Run, pathOf: RoutePath): Change['wasThere'] {
  const { repo, commit, findings, seeChange } = run
  const files = run.reviewed.filter(({ status }) => status !== 'added')
  const pathBefore = ({ path, oldPath }: ChangedFile) => oldPath ?? path
  const texts = once(() => textsAt(repo, commit, files.map(pathBefore)))
  const declared = new Map(
    files.map((file) => [
      file.path,
      findings.keep(`declared before ${file.path}`, () => {
        seeChange(file.path)
        return entryDefsOf(texts().get(pathBefore(file)) ?? '', file.path)
      }),
    ]),
  )
  const places = new Set(
    [...declared].flatMap(([path, definitions]) =>
      wholeDefs(run, path, definitions, pathOf).map((definition) => placeOf(path, definition)),
    ),
  )
  // An old route may have a longer path now: it was moved below a router, or the router's prefix was written out.
  const isMoved = (path: string, { api, root, field }: EntryDefinition) =>
    (declared.get(path) ?? []).some(
      (was) =>
        api === 'http' &&
        was.root === root &&
        fixedParts(was.field).length > 0 &&
        field.endsWith(was.field) &&
        !run.known(path, entryDefsOf).some((is) => is.root === root && is.field === was.field),
    )
  return (file, definition) => places.has(placeOf(file, definition)) || isMoved(file, definition)
}

/** Returns the names by which other code uses a function: its own, and the types for which a framework calls it. */
function namesFor({ known }: Run, { file, fn }: FunctionRef): string[] {
  const types = known(file, providedIn).flatMap((each) => (each.fn === fn ? each.type : []))
  return [memberName(fn), ...types]
}

/** Adds the functions that call a changed one in their own file, because other files may use only these. */
function withCallers(touched: Touched, { callersOf }: FunctionCalls): Touched {
  const functions = new Map(touched.functions)
  for (const ref of touched.functions.values())
    for (const caller of callersOf(ref)) functions.set(functionKey(caller), caller)
  return { ...touched, functions }
}

const KEEP_LAYER = new Set(['entry', 'ui', 'test', 'schema', 'migration'])

/** Adds the GraphQL fields that are declared on added lines. */
function readSchema({ list }: Found, { path, content, hunks }: ChangedFile): void {
  const fields = sdlFields(content)
  for (const { t, text, newNo } of hunks.flatMap((hunk) => hunk.lines)) {
    const field = t === '+' && newNo ? fields.get(newNo) : undefined
    if (!field || !newNo) continue
    const key = entryKey({ api: 'graphql', ...field })
    list.set(key, { key, ...field, file: path, line: newNo, change: 'added', code: text.trim() })
  }
}

function readFile(found: Found, change: Change, path: string): void {
  const { run, pathOf } = change
  const declared = run.known(path, entryDefsOf)
  // Some files declare an entry point by their path alone, even if they have been deleted.
  if (declared.length === 0 || run.known(path, isEmpty)) return
  if (declared.some(({ api }) => api !== 'job')) found.routeFiles.add(path)
  const definitions = wholeDefs(run, path, declared, pathOf)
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

/** Returns the definitions of a file, with the full paths of its routes. */
function wholeDefs(run: Run, path: string, declared: readonly EntryDefinition[], pathOf: RoutePath): EntryDefinition[] {
  return declared.flatMap((definition) =>
    definition.api === 'http' ? routesOf(run, path, { ...definition, field: pathOf(path, definition) }) : definition,
  )
}

/** Returns the route itself, or all routes below its path if a class handles several. */
function routesOf(run: Run, path: string, definition: EntryDefinition): EntryDefinition[] {
  const { view, handler = '', field } = definition
  if (!view) return [definition]
  const routes = run.findings.keep(`routes ${path} ${JSON.stringify([view, handler])}`, () => {
    namesOf(run).see(path)
    const found = handlerOf(run, path, handler)
    return found ? viewRoutesOf(run, found, view) : []
  })
  if (routes.length === 0) return [definition]
  return routes.map(({ root, path: below, parts }) => ({ ...definition, root, field: joinPath(field, below), parts }))
}

/** Returns the routes that a class handles, either itself or through a base class in another file. */
function viewRoutesOf(
  run: Run,
  { file, fn }: FunctionRef,
  view: NonNullable<EntryDefinition['view']>,
  levels = 3,
): ViewRoute[] {
  const own = VIEW_ROUTES.flatMap((read) => read(run.textOf(file), fn, view))
  if (levels === 0 || (own.length > 0 && view !== 'on router')) return own
  const bases = run
    .known(file, namesIn)
    .types.flatMap(([name, type]) => (name === fn ? (handlerOf(run, file, type) ?? []) : []))
  const inherited = firstFound(bases, (base) => {
    const routes = base.file === file ? [] : viewRoutesOf(run, base, view, levels - 1)
    return routes.length > 0 ? routes : undefined
  })
  // A view set on a router also inherits routes from mixins.
  const added = (inherited ?? []).filter(
    (each) => !own.some(({ root, path }) => root === each.root && path === each.path),
  )
  if (added.length === 0) return own
  const definition = definitionIn(run, { file, fn })
  return [
    ...own,
    ...added.map((route) => ({ ...route, parts: definition ? [[definition.line, definition.end] as const] : [] })),
  ]
}

function handlerOfEntry(
  run: Run,
  { path, lines }: DeclaringFile,
  definition: EntryDefinition,
): FunctionRef | undefined {
  const isFunction = ({ file, fn }: FunctionRef) => functionsAt(run, file).some(({ name }) => name === fn)
  for (const name of madeOf(lines, definition)) {
    const found = handlerOf(run, path, name)
    if (found && isFunction(found)) return found
  }
  const named = definition.handler ?? handlerArgument(lines, definition)
  return named ? handlerOf(run, path, named) : undefined
}

function place(found: Found, change: Change, file: DeclaringFile, definition: EntryDefinition): void {
  const { run } = change
  const { path } = file
  const id = `${path} ${JSON.stringify(definition)}`
  const handler = run.findings.keep(`handler ${id}`, () => {
    namesOf(run).see(path)
    return handlerOfEntry(run, file, definition)
  })
  const methods = handler && definition.root === 'ALL' ? handlerMethods(run, handler) : []
  const root = methods.join('/') || definition.root
  const { api, field, line, defLine = line } = definition
  const name = entryKey({ api, root, field })
  const first = found.list.get(name)
  // GraphQL fields are defined twice: in the schema and by a resolver. Other entry points with equal names differ.
  const key = first && api !== 'graphql' && first.file !== path ? `${name} ${path}` : name
  const listed = found.list.get(key)
  const calls = () =>
    run.findings.keep(`calls ${id} ${handler && functionKey(handler)}`, () => {
      if (definition.parts && handler) return callsOfParts(change, handler.file, definition.parts)
      const [own, others] = bodyCalls(file, definition, change.calls.reachAt(path))
      return eachOnce([...own, ...(handler ? [handler, ...change.calls.of(handler)] : []), ...others])
    })
  // A handler that the definition doesn't name is a guess. Ignore it in a changed file, which is on the map anyway.
  const answers = handler && (definition.handler || !run.reviewedAt.has(handler.file)) ? handler.file : path
  found.implFiles.set(key, answers)
  found.calls.set(key, calls)
  if (handler && answers === handler.file) found.routeFiles.add(answers)
  if (listed) {
    listed.implFile = path
    return
  }
  const how = changeOf(change, file, definition, handler, calls)
  if (how)
    found.list.set(key, { key, ...(api !== 'graphql' && { api }), root, field, file: path, line: defLine, change: how })
}

const DEFINED = /^\s*(?:async\s+)?def\s+\w+/gm

function callsOfParts({ run, calls }: Change, file: string, parts: ViewRoute['parts']): FunctionRef[] {
  const lines = run.textOf(file).split('\n')
  const [fns, reach] = [functionsAt(run, file), calls.reachAt(file)]
  const called = parts.flatMap(([start, end]) => {
    // Remove the names of methods: they would look like calls of the same methods in other classes.
    const piece = lines
      .slice(start - 1, end - 1)
      .join('\n')
      .replace(DEFINED, '')
    return [...callsIn(reach, piece, end), ...localCalls(fns, piece, reach).map((fn) => ({ file, fn }))]
  })
  return eachOnce(called)
}

/** Returns how the change affects an entry point; undefined if it doesn't. */
function changeOf(
  change: Change,
  file: DeclaringFile,
  definition: EntryDefinition,
  handler: FunctionRef | undefined,
  calls: () => readonly FunctionRef[],
): EntryPoint['change'] | undefined {
  const { run, lines, functions, namesChanged } = change
  const { path } = file
  const { line, wholeFile, api } = definition
  const isDeclared = run.reviewedAt.get(path)?.status === 'added' || (!wholeFile && lines.get(path)?.has(line))
  if (isDeclared && !change.wasThere(path, definition)) return 'added'
  const isBodyTouched = isDeclared || (lines.has(path) && isTouched(change, path, line, bodyEnd(file, definition)))
  if (isBodyTouched || isHandlerTouched(change, definition, handler))
    return api === 'graphql' ? 'resolver changed' : 'handler changed'
  if (!namesChanged(path) && !(handler && namesChanged(handler.file))) return undefined
  const isChanged = (ref: FunctionRef) => functions.has(functionKey(ref))
  // Only some parts of a class handle this entry point.
  const own = definition.parts ? handler?.file : path
  const near = () => [...calls().filter((ref) => ref.file === own), ...(handler && !definition.parts ? [handler] : [])]
  const called = calls().find(isChanged) ?? change.calls.behind(near(), isChanged)
  return called && `behaviour changed via ${called.fn}()`
}

/** Whether the change touches the handler of an entry point. If that is a class, only the relevant parts count. */
function isHandlerTouched(
  change: Change,
  { parts, handler: named }: EntryDefinition,
  handler: FunctionRef | undefined,
): boolean {
  if (!handler) return false
  if (parts) return parts.some(([start, end]) => isTouched(change, handler.file, start, end))
  return !!named && handlerTouched(change.run, handler, change)
}
