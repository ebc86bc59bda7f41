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

/** The entry points of a change, and what was seen on the way to them. */
export interface Entries {
  list: readonly EntryPoint[]
  /** By key, changed or not, the file that answers it. */
  implFiles: ReadonlyMap<string, string>
  /** By the key of an entry point of the change, what its own body calls. */
  calls: ReadonlyMap<string, readonly FunctionRef[]>
  /** Files that declare or handle requests. */
  routeFiles: ReadonlySet<string>
}

/** "Mutation.createOrder" in GraphQL, else "POST /orders/:id". */
export const entryKey = ({ api, root, field }: Pick<EntryDefinition, 'api' | 'root' | 'field'>): string =>
  api === 'graphql' ? `${root}.${field}` : `${root} ${field}`

/** All entry definitions in a text, by line. */
export function entryDefsOf(text: string, path: string): EntryDefinition[] {
  const { id } = languageOf(path)
  const found = new Map<string, EntryDefinition>()
  for (const definition of ENTRIES.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text, path))) {
    const key = `${definition.line} ${entryKey(definition)}`
    if (!found.has(key)) found.set(key, definition)
  }
  return [...found.values()].sort((a, b) => a.line - b.line)
}

/** What the search has found so far. */
interface Found {
  list: Map<string, EntryPoint>
  implFiles: Map<string, string>
  calls: Map<string, () => readonly FunctionRef[]>
  routeFiles: Set<string>
}

/** What the search knows of the change. */
interface Change extends Touched {
  run: Run
  calls: FunctionCalls
  /** Gives a route's whole path. */
  pathOf: RoutePath
  /** Whether the base has an entry point, in the file itself or, by its path, in another one of the change. */
  wasThere(file: string, definition: EntryDefinition): boolean
  /** Whether a file names a changed function; most don't, and need no closer look. */
  namesChanged(path: string): boolean
}

/** Finds the entry points that the change adds or alters; reviewed files that answer one get the layer "entry". */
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

/** A route is known by its path, whichever file declares it; any other entry point by its file and its name. */
const placeOf = (file: string, definition: EntryDefinition): string =>
  `${definition.api === 'http' ? '' : file} ${entryKey(definition)}`

/** Tells whether the changed files declared an entry point at the base. */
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
  // A longer path may be that of an old route, which now lies below a router or has that router's path written out.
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

/** The names by which others use a function: its own, and the types whose values a framework gets by calling it. */
function namesFor({ known }: Run, { file, fn }: FunctionRef): string[] {
  const types = known(file, providedIn).flatMap((each) => (each.fn === fn ? each.type : []))
  return [memberName(fn), ...types]
}

/** Adds the functions that call a changed one of their own file: other files may use only these. */
function withCallers(touched: Touched, { callersOf }: FunctionCalls): Touched {
  const functions = new Map(touched.functions)
  for (const ref of touched.functions.values())
    for (const caller of callersOf(ref)) functions.set(functionKey(caller), caller)
  return { ...touched, functions }
}

const KEEP_LAYER = new Set(['entry', 'ui', 'test', 'schema', 'migration'])

/** The fields of a GraphQL schema that stand on added lines. */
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
  // Some files declare an entry point by their place alone, even when they are gone.
  if (declared.length === 0 || run.known(path, isEmpty)) return
  if (declared.some(({ api }) => api !== 'job')) found.routeFiles.add(path)
  const definitions = wholeDefs(run, path, declared, pathOf)
  const lines = once(() => run.textOf(path).split('\n'))
  const file: DeclaringFile = {
    path,
    // Mostly, all that is found in them was found before.
    get lines() {
      return lines()
    },
    fns: functionsAt(run, path),
    definitions,
  }
  for (const definition of definitions) place(found, change, file, definition)
}

/** What a file declares, its routes with their whole paths. */
function wholeDefs(run: Run, path: string, declared: readonly EntryDefinition[], pathOf: RoutePath): EntryDefinition[] {
  return declared.flatMap((definition) =>
    definition.api === 'http' ? routesOf(run, path, { ...definition, field: pathOf(path, definition) }) : definition,
  )
}

/** A route, or those of the class that answers several below its path. */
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

/** The routes that a class answers, by itself or else because a class of another file does that it extends. */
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
  // A view set on a router also has what it takes from a mixin.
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
  // A schema's field is answered in another file; two routes or procedures of one name each have their own.
  const key = first && api !== 'graphql' && first.file !== path ? `${name} ${path}` : name
  const listed = found.list.get(key)
  const calls = () =>
    run.findings.keep(`calls ${id} ${handler && functionKey(handler)}`, () => {
      if (definition.parts && handler) return callsOfParts(change, handler.file, definition.parts)
      const [own, others] = bodyCalls(file, definition, change.calls.reachAt(path))
      return eachOnce([...own, ...(handler ? [handler, ...change.calls.of(handler)] : []), ...others])
    })
  // A handler that the definition doesn't name is a guess. It doesn't count in a changed file, which has a box of its own.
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

/** What parts of a file call, in it and in others. */
function callsOfParts({ run, calls }: Change, file: string, parts: ViewRoute['parts']): FunctionRef[] {
  const lines = run.textOf(file).split('\n')
  const [fns, reach] = [functionsAt(run, file), calls.reachAt(file)]
  const called = parts.flatMap(([start, end]) => {
    // The methods' own names would look like calls: classes beside this one have methods of the same names.
    const piece = lines
      .slice(start - 1, end - 1)
      .join('\n')
      .replace(DEFINED, '')
    return [...callsIn(reach, piece, end), ...localCalls(fns, piece, reach).map((fn) => ({ file, fn }))]
  })
  return eachOnce(called)
}

/** What the change did to an entry point; undefined when nothing. */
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
  // Of a class, only some parts answer.
  const own = definition.parts ? handler?.file : path
  const near = () => [...calls().filter((ref) => ref.file === own), ...(handler && !definition.parts ? [handler] : [])]
  const called = calls().find(isChanged) ?? change.calls.behind(near(), isChanged)
  return called && `behaviour changed via ${called.fn}()`
}

/** Whether the change did something to the function that answers an entry point, or to what of a class does. */
function isHandlerTouched(
  change: Change,
  { parts, handler: named }: EntryDefinition,
  handler: FunctionRef | undefined,
): boolean {
  if (!handler) return false
  if (parts) return parts.some(([start, end]) => isTouched(change, handler.file, start, end))
  return !!named && handlerTouched(change.run, handler, change)
}
