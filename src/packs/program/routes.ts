import { attempt } from '../../../common/attempt.ts'
import { groupBy } from '../../../common/group-by.ts'
import { oncePer } from '../../../common/once.ts'
import type { FileList, Part } from '../contract.ts'
import { joinPath } from '../shared/http.ts'
import { memberName } from '../shared/member-name.ts'
import { allowedMethods } from './allowed-methods.ts'
import type { FunctionCode, ModuleCode } from './code.ts'
import type { RunningProgram } from './interpreter.ts'
import { contains } from './origins.ts'
import type { Outline } from './outline.ts'
import { type Route, routerPlaces } from './route.ts'
import { ClassValue, type FunctionValue, type PathText, type Router, Thing, type Value } from './values.ts'

/** The files of a program. */
export interface Sources {
  /** The files whose functions may add routes. */
  files: readonly string[]
  textOf(file: string): string
  /** Cached, because a file may be needed repeatedly. */
  codeOf(file: string): ModuleCode
  /** Returns the files that may contain one of these names. */
  filesWith(names: readonly string[]): readonly string[]
  /** Returns the modules that a file names. Unlike with its text, other edits don't matter. */
  modulesIn?(file: string): NamedModules
  /** Returns the answer of the reader's `lookUp`, and keeps track of the questions. */
  lookUp?(question: string): string | undefined
}

/** The names of modules, as a file writes them. */
export interface NamedModules {
  imported: readonly string[]
  /** The file also exports their exports. */
  passedOn: readonly string[]
  inComments: readonly string[]
}

/** The modules of a program, as its language loads them. */
export interface Modules {
  /** Loads a file, and returns all functions and methods that it declares. Methods have an `owner`, but no `self`. */
  functionsIn(file: string): readonly FunctionValue[]
  /** Adds the routes that depend on the results of all functions, such as those in tables. Called repeatedly. */
  complete?(): void
  /** Whether the program runs this function before it starts. */
  isSetup?(fn: FunctionValue): boolean
  /** Whether the program starts with this function. */
  isMain?(fn: FunctionValue): boolean
  /** Returns the names by which other files use a function, if that isn't only its own. */
  namesOf?(fn: FunctionValue): readonly string[]
  /** Whether code in a file can use the function. */
  canUse?(file: string, fn: FunctionValue): boolean
  /** Whether a function handles requests, and so never adds routes. */
  isHandler?(fn: FunctionValue): boolean
  /** Called with the result of a function that ran without a caller. */
  returned?(fn: FunctionValue, result: Value): void
  /** Converts the parameters in a path to `:id`. */
  withParameters(path: string): string
}

export interface FoundRoute extends Route {
  /** "GET", "ALL", … */
  root: string
  /** The path. */
  field: string
  /** Set if a class handles it. `parts` are the lines that affect the route. */
  ofClass?: { type: ClassValue; parts: readonly Part[] }
}

type Declared = Pick<FunctionValue, 'code' | 'scope'>

/** Cached, because most files are the same in the next analysis. */
const matches = oncePer((signs: RegExp) => {
  const known = new WeakMap<FunctionCode, boolean>()
  return (code: FunctionCode, text: string): boolean => {
    const found = known.get(code) ?? signs.test(text)
    known.set(code, found)
    return found
  }
})

/** Decides which functions run even if nothing needs their results. */
export class RouteFunctions {
  readonly #sources: Sources
  readonly #files: ReadonlySet<string>
  readonly #test: (fn: Declared, text: string) => boolean
  readonly #known = new Map<FunctionCode, boolean>()

  /** `test` returns whether the code of a function adds routes, or gets a router. */
  constructor(sources: Sources, test: RegExp | ((fn: Declared, text: string) => boolean)) {
    this.#sources = sources
    this.#files = new Set(sources.files)
    this.#test = test instanceof RegExp ? (fn, text) => matches(test)(fn.code, text) : test
  }

  has(fn: Declared): boolean {
    const { code, scope } = fn
    const known = this.#known.get(code)
    if (known !== undefined) return known
    const textOf = () => this.#sources.textOf(scope.file).slice(code.from, code.to)
    const found = this.#files.has(scope.file) && !!attempt(() => this.#test(fn, textOf()))
    this.#known.set(code, found)
    return found
  }

  add({ code }: FunctionValue): void {
    this.#known.set(code, true)
  }
}

/** The callers of callers are needed, too. */
const MOST_ROUNDS = 5

/**
 * Finds the routes of a program. First, all functions that may add routes run without a caller, unless another one calls
 * them. If a route then depends on an argument, the functions run that may call them.
 */
export function findRoutes(
  run: RunningProgram,
  sources: Sources,
  modules: Modules,
  routeFunctions: RouteFunctions,
): FoundRoute[] {
  const starts = new Starts(run, modules, routeFunctions)
  const functionsIn = (file: string) => run.limited(() => modules.functionsIn(file)) ?? []
  starts.runAll(sources.files.flatMap(functionsIn).filter((fn) => routeFunctions.has(fn)))
  const sought = new Set<FunctionCode>()
  for (let round = 1; ; round++) {
    const { routes, givenTo } = withPaths(run, starts, modules)
    const needed = [...givenTo].filter((fn) => !sought.has(fn.code) && namesOf([fn], modules).length > 0)
    if (needed.length === 0 || round === MOST_ROUNDS)
      return atDeclarations(
        routes.map((route) => withAllowedMethods(run, route, sources)),
        sources,
      )
    for (const { code } of needed) sought.add(code)
    const callers = callersOf(needed, sources, modules, functionsIn)
    for (const fn of callers) routeFunctions.add(fn)
    starts.runAll(callers)
  }
}

/** A loop creates a closure for each item. */
const MOST_CLOSURES = 10

/** Runs functions without a caller. */
class Starts {
  readonly #run: RunningProgram
  readonly #modules: Modules
  readonly #routeFunctions: RouteFunctions
  readonly #functions = new Map<Route, FunctionValue>()
  readonly #returned = new Map<Router, FunctionValue>()
  readonly #handlers: FunctionValue[] = []
  /** The number of closures with the same code. */
  readonly #started = new Map<FunctionCode, number>()
  #closures = 0

  constructor(run: RunningProgram, modules: Modules, routeFunctions: RouteFunctions) {
    this.#run = run
    this.#modules = modules
    this.#routeFunctions = routeFunctions
  }

  /** Runs functions, and then the closures in them that nothing has called. */
  runAll(functions: readonly FunctionValue[]): void {
    const modules = this.#modules
    const handlers = new Set(functions.filter((fn) => modules.isHandler?.(fn)))
    const others = functions.filter((fn) => !handlers.has(fn))
    // A method needs the instance that a function creates.
    const rank = (fn: FunctionValue) => {
      if (modules.isSetup?.(fn)) return 0
      if (modules.isMain?.(fn)) return 1
      return fn.owner ? 3 : 2
    }
    for (const fn of others.toSorted((a, b) => rank(a) - rank(b))) this.#start(fn)
    this.#run.callGuesses()
    // Handlers may forward requests to any router that exists by now.
    this.#handlers.push(...handlers)
    for (const fn of this.#handlers) this.#run.start(fn)
    const { closures } = this.#run
    for (; this.#closures < closures.length; this.#closures++) {
      const fn = closures[this.#closures]!
      const count = this.#started.get(fn.code) ?? 0
      if (count === MOST_CLOSURES || !this.#routeFunctions.has(fn)) continue
      this.#started.set(fn.code, count + 1)
      this.#start(fn)
    }
  }

  #start(fn: FunctionValue): void {
    const run = this.#run
    if (run.called.has(fn.code)) return
    const before = run.routes.length
    const result = run.start(fn)
    for (const route of run.routes.slice(before)) this.#functions.set(route, fn)
    if (result instanceof Thing && result.router) this.#returned.set(result.router, fn)
    if (result !== undefined) this.#modules.returned?.(fn, result)
  }

  /** Whether a function added the route without a caller, although it has one. */
  isObsolete(route: Route): boolean {
    const fn = this.#functions.get(route)
    return !!fn && this.#run.called.has(fn.code)
  }

  /** Whether a function in the same file added the route, and nothing calls it. Generated code has several such functions. */
  isUnused(route: Route): boolean {
    const fn = this.#functions.get(route)
    return !!fn && fn.scope.file === route.file && !this.#modules.isMain?.(fn)
  }

  /** Returns the function whose callers may mount a router, if they aren't known. */
  functionWith(router: Router): FunctionValue | undefined {
    return router.thing?.givenTo ?? this.#returned.get(router)
  }
}

/** Returns the routes with their paths, and the functions whose arguments or callers these depend on. */
function withPaths(run: RunningProgram, starts: Starts, modules: Modules) {
  modules.complete?.()
  const givenTo = new Set(run.incomplete)
  // A call may not have run as far, because nothing needed its result.
  const current = run.routes.filter((route) => !starts.isObsolete(route))
  const replaced = new Set(current.flatMap((route) => [siteOf(route), route.addedBy]))
  const isReplaced = (route: Route) => replaced.has(siteOf(route)) || replaced.has(route.addedBy)
  const added = run.routes.filter((route) => !starts.isObsolete(route) || !isReplaced(route))
  const filled = routersWithRoutes(added)
  const certain = groupBy(
    added.filter(({ isAssumed }) => !isAssumed),
    ({ file }) => file,
  )
  const isKnown = ({ file, code }: Route) =>
    certain
      .get(file)
      ?.some((other) => contains(other.code, code) || contains(code, other.code) || other.code.to === code.to)
  const used = new Set(added.filter((route) => !starts.isUnused(route) && !route.isAssumed).map(siteOf))
  const placesOf = routerPlaces()
  const isPlaced = (route: Route) => placesOf(route.router).some(({ top }) => !top.isPart)
  const placed = new Set(added.filter(isPlaced).map(siteOf))
  const routes = added.flatMap((route): FoundRoute[] => {
    if ((route.below && filled.has(route.below)) || (route.isAssumed && isKnown(route))) return []
    if (starts.isUnused(route) && used.has(siteOf(route))) return []
    return placesOf(route.router).flatMap(({ top, parts }) => {
      if (top.needsMount || (top.isPart && placed.has(siteOf(route)))) return []
      const fn = starts.functionWith(top)
      if (fn) givenTo.add(fn)
      for (const part of [...parts, route.path])
        for (const piece of typeof part === 'string' ? [] : part.parts)
          if (typeof piece !== 'string' && piece.givenTo) givenTo.add(piece.givenTo)
      const path = pathOf(run, [...parts, route.path])
      if (path === undefined) return []
      const field = modules.withParameters(joinPath(path))
      return route.methods.map((root) => ({ ...route, root, field }))
    })
  })
  // Generated code has several functions for the same routes, and uses one of them.
  const nameOf = ({ root, field, file }: FoundRoute) => `${root} ${field} ${file}`
  const usedNames = new Set(routes.filter((route) => used.has(siteOf(route))).map(nameOf))
  const needed = routes.filter((route) => used.has(siteOf(route)) || !usedNames.has(nameOf(route)))
  // A function may have been called several times.
  const different = new Map(needed.map((route) => [`${route.root} ${route.field} ${siteOf(route)}`, route]))
  return { routes: [...different.values()], givenTo }
}

/** Returns a route for all methods with those that its handler accepts. */
function withAllowedMethods(run: RunningProgram, route: FoundRoute, { textOf }: Sources): FoundRoute {
  const { root, answeredBy, ofClass } = route
  const allowed = root === 'ALL' && answeredBy !== undefined && !ofClass && allowedMethods(run, answeredBy, textOf)
  return allowed ? { ...route, root: allowed.join('/') } : route
}

/**
 * A program may collect routes first, and add them in a loop: `web.Add("GET", "/orders", list)`. Returns such routes at
 * the code that has their path, instead of in the loop.
 */
function atDeclarations(routes: readonly FoundRoute[], { textOf }: Sources): FoundRoute[] {
  const nameOf = ({ root, field }: FoundRoute) => `${root} ${field.slice(field.lastIndexOf('/'))}`
  const assumed = groupBy(
    routes.filter(({ isAssumed }) => isAssumed),
    nameOf,
  )
  if (assumed.size === 0) return [...routes]
  const placed = new Set<FoundRoute>()
  const found = routes.map((route) => {
    const written = route.isAssumed
      ? undefined
      : assumed.get(nameOf(route))?.find(({ field }) => route.field.endsWith(field))
    if (!written || textOf(route.file).slice(route.code.from, route.code.to).includes(written.field)) return route
    placed.add(written)
    const { file, code, handler, handledBy } = written
    return { ...route, file, code, ...(handler && { handler }), ...(handledBy && { handledBy }) }
  })
  return found.filter((route) => !placed.has(route))
}

// The row of a table may start with a key, which other code doesn't count as part of it.
const siteOf = ({ file, code }: Route) => `${file}:${code.to}`

/** Returns the routers that have routes, or contain others that do. */
function routersWithRoutes(routes: readonly Route[]): ReadonlySet<Router> {
  const found = new Set<Router>()
  const next = routes.flatMap(({ router, below }) => (below ? [] : [router]))
  for (let router = next.pop(); router; router = next.pop()) {
    if (found.has(router)) continue
    found.add(router)
    if (router.parent) next.push(router.parent)
    next.push(...router.mounts.map(({ on }) => on))
  }
  return found
}

/** Matches the names of values that are never empty. */
const IDENTIFIES = /(?:slug|name)$/i

/** Matches the names of environment variables, which often only add a prefix if they are set. */
const ENVIRONMENT = /(?:^|\.)env(?:iron)?\./

/** Matches a path that only consists of settings. */
const ONLY_SETTINGS = /^(?:\/|\|[^|]*\|)*$/

/** Returns the path of a route; undefined if it is an argument that isn't known. */
function pathOf(run: RunningProgram, parts: readonly PathText[]): string | undefined {
  let path = ''
  for (const part of parts) {
    path += '/'
    const pieces = typeof part === 'string' ? [part] : part.parts
    for (const [index, piece] of pieces.entries()) {
      const isFirst = /^\/*$/.test(path)
      // Part of a pattern: `:name(${names})`
      if (typeof piece !== 'string' && path.endsWith('(')) continue
      const known = typeof piece === 'string' ? piece : pathGivenTo(run, piece)
      if (known !== undefined || typeof piece === 'string') path += known
      else if (part === parts.at(-1) && (piece.givenTo || isOfItem(piece)) && isOnly(piece, part)) return undefined
      else if (piece.givenTo) {
        if (!isFirst) path += `:${lastName(piece)}`
      } else if (path.endsWith(':')) path += lastName(piece)
      else {
        // `"/" + shop.slug` always adds a part, but `"/" + config.start` may not.
        const isPart = (pieces[index - 1] === '/' && IDENTIFIES.test(piece.name)) || isOfClass(piece)
        // Several settings may start the path.
        const isStart = isFirst || (ENVIRONMENT.test(piece.name) && ONLY_SETTINGS.test(path))
        if (isStart && !isPart) path += piece.name && `|${piece.name}|`
        else if (piece.name || !ONLY_SETTINGS.test(path)) path += nameInPath(piece)
      }
    }
  }
  return path.replace(/\/(?:\.?\/)+/g, '/')
}

/** Returns the only path that a call got: `withBase("/orders")` adds to it. */
function pathGivenTo(run: RunningProgram, { madeBy }: Thing): string | undefined {
  const values = madeBy?.given.map(({ value }) => run.limited(() => run.force(value)))
  const paths = values?.filter((value) => typeof value === 'string' && value.startsWith('/'))
  return paths?.length === 1 ? `${paths[0]}` : undefined
}

const nameInPath = (piece: Thing) => (piece.name ? `:${lastName(piece)}` : '*')

/** Whether a value is a member of an item in an unknown list: `for (const { path } of routes)`. */
const isOfItem = ({ memberOf }: Thing) => memberOf?.value instanceof Thing && !memberOf.value.name

/** Whether a class inherits a value from a library: `f'{Order.handle.tag}/open'`. Unlike a setting, it is never empty. */
function isOfClass({ memberOf }: Thing): boolean {
  let value = memberOf?.value
  while (value instanceof Thing && value.memberOf) ({ value } = value.memberOf)
  return value instanceof ClassValue
}

/** Whether a path contains nothing but an unknown value. */
const isOnly = (value: Thing, path: PathText) =>
  typeof path !== 'string' && path.parts.every((piece) => piece === value || piece === '/' || piece === '')

const lastName = ({ name }: Thing) => memberName(name)

/** Returns the functions that use others. */
function callersOf(
  functions: readonly FunctionValue[],
  sources: Sources,
  modules: Modules,
  functionsIn: Modules['functionsIn'],
): FunctionValue[] {
  return sources.filesWith(namesOf(functions, modules)).flatMap((file) => {
    const names = namesOf(
      functions.filter((fn) => modules.canUse?.(file, fn) ?? true),
      modules,
    )
    const text = sources.textOf(file)
    const uses = new RegExp(`(?<![\\w$])(?:${names.join('|').replaceAll('$', '\\$')})(?![\\w$])`)
    if (names.length === 0 || !uses.test(text)) return []
    return functionsIn(file).filter((fn) => {
      const { name, from, to } = fn.code
      const declaration = names.includes(name) ? text.indexOf(name, from) + name.length : from
      return uses.test(text.slice(declaration, to)) && !modules.isHandler?.(fn)
    })
  })
}

const namesOf = (functions: readonly FunctionValue[], modules: Modules) =>
  [...new Set(functions.flatMap((fn) => modules.namesOf?.(fn) ?? fn.code.name))].filter(Boolean)

/** Finds the routes of programs in one language. */
export interface ProgramReader {
  /** An extended regular expression that finds the files whose functions may add routes. */
  ere: string
  translate(text: string, path: string): ModuleCode
  /** Leaves out code that doesn't matter, so that edits there don't, either. Returns undefined if the whole text matters. */
  outlineOf?(text: string): Outline | undefined
  /** Returns the modules that a text names, as JSON. */
  modulesIn?(text: string): string
  /** Answers a question of `routesOf` about all files. The answer only changes with the reader's `index`. */
  lookUp?(question: string, files: FileList): string | undefined
  routesOf(sources: Sources, files: FileList): FoundRoute[]
}
