/*
 * Answers the interpreter when code uses a global name, calls a library or calls a method on a
 * library's object. A library call passes an ordered chain of steps, from loading modules through
 * static paths, runtime functions and settings to servers and routers, and undefined means that a
 * step has no answer. At the end, a router, function or object among the arguments can stand for
 * the result, so that routes survive wrappers. The calls share one set of routers, one settings
 * reader and one shared router, which live as long as the returned object.
 */
import { posix } from 'node:path'
import type { Folders } from '../../program/folders.ts'
import type { Given, Interpreter, Language } from '../../program/language.ts'
import { ClassValue, FunctionValue, Library, List, Router, Thing, type Value } from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import type { ClassPrograms } from './class-programs.ts'
import { isRouteDecorator } from './decorators.ts'
import { createsRouter, isClient, isFramework, isRequestHandler, isSharedRouter } from './kinds.ts'
import { ROOT, type ScriptModules } from './modules.ts'
import { isRouterMethod, ScriptRouters } from './routers.ts'
import { callMethod, callRuntime, inRepository, isFile } from './runtime.ts'
import { Settings } from './settings.ts'
import { belowStaticPath, staticPath } from './static-paths.ts'

const BUILT_IN = new Set(
  'require import process console Object Array String Number Boolean RegExp Map Set Promise JSON Math Date URL Bun Deno Reflect Symbol Error Buffer'.split(
    ' ',
  ),
)
/**
 * Matches "GET /orders" in either case, but not "get orders", because the path needs its slash.
 */
const ROW = /^(get|post|put|patch|delete) (\/\S*)$/i
const SETTING = /^(?:process|import\.meta)\.env\./

/** Describes the functions of Node.js and of libraries. `modules` is first called when code runs. */
export function scriptLibraries(
  decisions: Pick<Language, 'mayAddRoutes' | 'mayConstruct'>,
  modules: () => ScriptModules,
  programs: () => ClassPrograms,
  folders: Folders,
): Language {
  // Created at the first use, because it needs the interpreter, and then kept, so that later calls
  // see the same routers.
  let routers: ScriptRouters | undefined
  // One object stands for each name that `isSharedRouter` accepts, so routes that several files
  // add to it end up in the same router.
  const shared = new Thing('router')
  shared.router = new Router(undefined, '', shared)
  const settings = new Settings(modules, folders, () => programs().listed())
  const routersOf = (run: Interpreter) => {
    routers ??= new ScriptRouters(run, modules, folders)
    return routers
  }
  return {
    ...decisions,
    // `{ 'get /orders': { authenticated: true, controller: list } }`
    assumeRoute(run, [key, row, ...others], call) {
      // The key 'get /orders' gives the method "get" and the path "/orders". A call with more than
      // two arguments isn't taken for a row.
      const [, method, path] = (typeof key?.value === 'string' && others.length === 0 && ROW.exec(key.value)) || []
      const value = method && row && handlerIn(row.value)
      if (value) run.assumeRoute([method.toUpperCase()], path!, { ...row, value }, call)
    },
    constructorName: 'constructor',
    selfName: 'this',
    isRouterMethod,
    builtIn(name) {
      // Here null is the value of `undefined`, whereas a result of undefined says that the name
      // isn't built in.
      if (name === 'undefined') return null
      return BUILT_IN.has(name) || isFramework(name) ? new Library(name) : undefined
    },
    constant(name) {
      if (isSharedRouter(name)) return shared
      // `process.env.PORT` becomes an object that carries only its name, since its value isn't
      // known here. `process.env` alone doesn't match.
      return SETTING.test(name) ? new Thing(name) : undefined
    },
    callLibrary(run, { name }, given, call) {
      const [first, second] = given
      if (name === 'require' || name === 'import') {
        const path = first && run.textOf(first.value)
        if (typeof path === 'string') return modules().required(call.file, path)
        // If only part of the path is known, its first part must be text: `'./plugins/' + name`
        // starts with "./plugins/".
        const [start] = path?.parts ?? []
        return typeof start === 'string' ? loadable(start, call.file, folders, modules()) : undefined
      }
      // Parsing a JSON file that was just read gives the same value as loading that file as a
      // module.
      const file = name === 'JSON.parse' && first ? fileReadBy(run, first.value, folders, call.file) : undefined
      if (file !== undefined) return modules().at(file)
      // The `??` also passes over null, so only a null from the last of the three is returned as a
      // result.
      const result =
        staticPath(run, name, given) ??
        callRuntime(run, name, given, call, folders) ??
        settings.call(run, name, given, call)
      if (result !== undefined) return result
      if (first && (name === 'Bun.serve' || name === 'Deno.serve')) return routersOf(run).serve(first.value, call)
      // Must come before the steps below, where `wrapped` could return an argument of the client
      // as its result.
      if (isClient(name)) return undefined
      // Doesn't return, so the call still goes through the remaining steps.
      if (first && name === 'express-openapi.initialize') routersOf(run).addOperations(first.value)
      if (name === 'koa-mount' && first && second) return routersOf(run).around(first.value, second.value)
      const own = memberName(name)
      if (isRouteDecorator(own)) return undefined
      if (own === 'applyDecorators') return new List(given.map(({ value }) => value))
      const server = programs().start(name, given, call) ?? routersOf(run).middleware(name, given, call)
      if (server) return server
      const around = wrapped(run, given)
      const inner = around instanceof Thing ? around.router : undefined
      // If an argument has a router, the new object gets that same router and not a copy. After
      // `http.createServer(app)`, routes added to `app` later also belong to the server.
      if (inner || createsRouter(name)) {
        const made = inner ? new Thing('', new Library(name)) : routersOf(run).create(name, first?.value)
        if (inner) made.router = inner
        // `NestFactory.create(AppModule, new ExpressAdapter(server))`
        if (first && name.endsWith('.NestFactory.create'))
          programs().add({ on: made, file: call.file, module: first.value })
        return made
      }
      // `asyncHandler(show)` counts as `show` itself, but an object made with `new` isn't its
      // argument, so nothing is known about it.
      return call.code.is === 'call' && call.code.isNew ? undefined : around
    },
    callMember(run, on, name, given, call) {
      const result = belowStaticPath(run, on, name, given) ?? callMethod(run, on, name, given, call)
      if (result !== undefined || !(on instanceof Thing)) return result
      if (name === '') {
        if (on.router) routersOf(run).pass(on)
        return undefined
      }
      const [first, second] = given
      // Calls the callback at once with the object itself, as if the promise had already resolved
      // to it.
      if (name === 'then' && first) return run.invoke(first.value, [{ value: on, code: first.code }], call)
      const added = programs().set(on, name, given, call) ?? routersOf(run).call(on, name, given, call)
      if (added !== undefined || !first) return added
      if (name === 'has' || (name === 'set' && second)) {
        const key = run.textOf(first.value)
        if (typeof key === 'string' && second) on.fields.set(key, second.value)
        // Answers true for a known key, but never false: a missing field only means that no code
        // seen so far has set it.
        return name === 'has' && typeof key === 'string' && on.fields.has(key) ? true : undefined
      }
      return /^(?:get|getOrThrow|resolve)$/.test(name)
        ? settings.valueIn(run, on, first.value, second?.value)
        : undefined
    },
  }
}

/** Returns the handler in the row of a table. The tables of fake servers contain data. */
function handlerIn(row: Value): Value | undefined {
  // A row with neither field is data, so it gives undefined and `assumeRoute` adds no route.
  if (row instanceof Thing) return row.fields.get('controller') ?? row.fields.get('handler')
  return isRequestHandler(row) ? row : undefined
}

/** Returns the file with a text: `fs.readFileSync('routes.json', 'utf8')` */
function fileReadBy(run: Interpreter, value: Value, folders: Folders, from: string): string | undefined {
  // The value must be computed first, because `madeBy` tells which library call it came from.
  const text = run.force(value)
  const { callee, given = [] } = (text instanceof Thing && text.madeBy) || {}
  const isRead = callee instanceof Library && /\breadFile(?:Sync)?$/.test(callee.name)
  const path = isRead ? inRepository(run.textOf(given[0]?.value) as Value, folders, from) : undefined
  return path?.endsWith('.json') && isFile(folders, path) ? path : undefined
}

const MOST_LOADED = 100

/** Returns all modules of a folder, if a setting decides which of them code loads: `require('./plugins/' + name)`. */
function loadable(start: string, from: string, folders: Folders, modules: ScriptModules): List | undefined {
  const path = start.startsWith('.') ? posix.join(ROOT, posix.dirname(from), start) : start
  // Rejects packages, paths that lead out of the repository, and a start such as './plugins/p-',
  // which ends within a file name.
  if (!path.startsWith(`${ROOT}/`) || !path.endsWith('/')) return undefined
  const folder = path.slice(ROOT.length + 1, -1)
  // Keeps names without a dot, which may be folders, and scripts such as "a.ts" or "b.mjs".
  const names = folders.names(folder).filter((name) => /^[^.]+$|\.[cm]?[jt]s$/.test(name))
  return new List(names.slice(0, MOST_LOADED).map((name) => modules.required(from, `${path}${name}`)))
}

/**
 * Returns the router, function or object that a library gets: `http.createServer(app)`, `asyncHandler(show)`,
 * `defineConfig({ prefix: '/api' })`.
 */
function wrapped(run: Interpreter, given: readonly Given[]): Value | undefined {
  // A value that is still to be computed stays as it is, since computing it could run a whole
  // module that nothing needs yet.
  const values = given.map(({ value }) => (value instanceof Thing && value.later ? value : run.force(value)))
  const [only] = values
  // `compose([orders.routes(), shops.routes()])`
  if (values.length === 1 && only instanceof List) return combined(run, only.items)
  // An object only counts if it is the sole argument and has fields, is still to be computed, or
  // is an instance of a class. An empty `{}` gives undefined.
  const isObject = only instanceof Thing && (only.fields.size > 0 || only.later || only.type instanceof ClassValue)
  return (
    values.find((value) => value instanceof Thing && value.router) ??
    values.find((value) => value instanceof FunctionValue) ??
    (values.length === 1 && isObject ? only : undefined)
  )
}

/** Returns a router with the routes of several others. */
function combined(run: Interpreter, items: readonly Value[]): Thing | undefined {
  // Items without a router are dropped. If none is left, the result is undefined and not an empty
  // router.
  const inner = items.map((item) => run.force(item)).filter((item) => item instanceof Thing && item.router)
  if (inner.length === 0) return undefined
  const made = new Thing()
  for (const each of inner) run.routerOf(made).mount(run.routerOf(each), '')
  return made
}
