import { firstFound } from '../../../../common/first-found.ts'
import { groupBy } from '../../../../common/group-by.ts'
import type { Expression, FunctionCode } from '../../program/code.ts'
import { handlingFunction } from '../../program/handler.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { originOf } from '../../program/origins.ts'
import {
  ClassValue,
  FunctionValue,
  isText,
  itemsIn,
  Library,
  List,
  ModuleValue,
  type PathText,
  Router,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { AdminSite } from './admin-site.ts'
import { argumentOf, madeBy, nameOf, textFrom, textsIn } from './arguments.ts'
import type { ClassRouters } from './class-routers.ts'
import type { Handlers } from './handlers.ts'
import type { PythonModules } from './modules.ts'
import { handlerWith } from './named-methods.ts'
import { patternPath, withGroupNames } from './paths.ts'
import { type DefaultPaths, routerThing } from './routers.ts'
import { usualMethods } from './usual-methods.ts'
import { familyOf } from './views.ts'

/** The functions for Django's tables. */
export const TABLES = /^(?:(?:django\.(?:conf\.)?urls|tornado)\.(?:\w+\.)*)?(?:path|re_path|url|URLSpec|include)$/

/** An entry of a table, which is added to the router that gets the table. */
interface Row {
  add(router: Router): void
  /** The call that creates the entry. It may run repeatedly. */
  code?: Expression | undefined
}

/** The tables of routes in lists, such as Django's `urlpatterns`. */
export class Tables {
  readonly adminSite = new AdminSite()
  readonly #handlers: Handlers
  readonly #modules: PythonModules
  readonly #defaults: DefaultPaths
  readonly #classRouters: ClassRouters
  readonly #rows = new Map<Thing, Row>()
  readonly #tables = new Map<ModuleValue, Router>()
  readonly #lists = new WeakMap<List, Router>()
  readonly #usedLists = new WeakSet<List>()
  /** The results of functions without a known caller, by their code. */
  readonly #returned = new Map<FunctionCode, List>()
  /** The tables of routers whose own classes add entries. */
  readonly #ownTables = new WeakMap<Thing, Router>()
  /** The routers to which each row belongs. */
  readonly #owners = new Map<Thing, Set<Router>>()
  /** The tables that contain all entries of their module. */
  readonly #completed = new Set<Router>()
  /** The routers for entries that no table contains. */
  readonly #alone = new Map<Thing, Router>()

  constructor(handlers: Handlers, modules: PythonModules, defaults: DefaultPaths, classRouters: ClassRouters) {
    this.#handlers = handlers
    this.#modules = modules
    this.#defaults = defaults
    this.#classRouters = classRouters
  }

  /** Returns an entry that adds its routes to the router of its table. */
  row(add: Row['add'], name: string, code?: Expression): Thing {
    const made = madeBy(name)
    this.#rows.set(made, { add, code })
    return made
  }

  /** Adds the entries of a table to a router. */
  add(run: Interpreter, router: Router, value: Value, levels = 6): void {
    const found = run.force(value)
    if (found instanceof Text) {
      for (const part of found.parts) if (typeof part !== 'string') this.add(run, router, part, levels)
      return
    }
    if (found instanceof Thing) {
      const row = this.#rows.get(found)
      if (row) {
        const owners = this.#owners.get(found) ?? new Set()
        this.#owners.set(found, owners.add(router))
        row.add(router)
        return
      }
      const inner = this.#routerOf(run, found)
      if (inner && inner !== router) router.mount(inner, this.#defaults.of(inner))
      return
    }
    if (found instanceof FunctionValue || found instanceof ClassValue) {
      const own = this.#classRouters.get(found)
      if (own) router.mount(own, '')
      return
    }
    if (!(found instanceof List) || levels === 0) return
    this.#usedLists.add(found)
    const [path, handler] = found.items
    const text = path === undefined || isText(run.force(path)) ? textFrom(run, path) : undefined
    if (text !== undefined && handler !== undefined && found.items.length < 6) this.#addTuple(run, router, text, found)
    else for (const item of found.items) this.add(run, router, item, levels - 1)
  }

  /** Tornado: `(r'/orders/(\d+)', OrderHandler)` */
  #addTuple(run: Interpreter, router: Router, path: PathText, { items }: List): void {
    const handler = run.force(items[1]!)
    const start = typeof path === 'string' ? path : path.parts[0]
    const isPath = typeof start !== 'string' || /^\^?\//.test(start) || start === ''
    if (!isPath || !(handler instanceof ClassValue || handler instanceof Library)) return
    const origin = originOf(items[1]!) ?? originOf(handler)
    if (!origin) return
    const code = origin.row ?? origin.code
    this.#handlers.addRoute(
      run,
      router,
      undefined,
      this.#handlers.path(path, origin, handlerPath),
      { value: handler, code },
      { file: origin.file, code },
    )
  }

  /** Adds the routes of all controllers that no other router gets. */
  discoverInto(router: Router): void {
    this.#classRouters.discoverInto(router)
  }

  /** web.py: `('/orders/(\\d+)', 'shop.orders.Order', '/users', users.app)` */
  addPairs(run: Interpreter, router: Router, { items }: List, call: Call): void {
    for (let at = 0; at + 1 < items.length; at += 2) {
      const route = textFrom(run, items[at])
      const given = run.force(items[at + 1]!)
      const [, module, name = ''] = (typeof given === 'string' && /^(?:([\w.]+)\.)?(\w+)$/.exec(given)) || []
      const home = module ? this.#modules.named(call.file, module) : this.#modules.moduleAt(call.file)
      const handler = run.force((name && home?.member(name)) || given)
      if (route === undefined) continue
      const path = this.#handlers.path(route, call, patternPath)
      if (handler instanceof Thing && handler.router) router.mount(handler.router, path)
      if (!(handler instanceof ClassValue)) continue
      const value = handlerWith(this.#handlers, handler, /^([A-Z]+)$/)
      this.#handlers.addRoute(run, router, undefined, path, { value, code: call.code }, call)
    }
  }

  /** Returns the router with the table of a Django module. */
  #tableOf(module: ModuleValue): Router {
    const known = this.#tables.get(module)
    if (known) return known
    const router = new Router()
    this.#tables.set(module, router)
    return router
  }

  /** Returns the router with the routes of a module, a list or a router. */
  include(run: Interpreter, value: Value, file: string): Router | undefined {
    let found = run.force(value)
    if (found instanceof List && found.items.length > 0 && found.items.length < 4) {
      const first = run.force(found.items[0]!)
      // `include((order_urls, 'orders'))`
      if (isText(first) || first instanceof List || first instanceof ModuleValue) found = first
    }
    if (typeof found === 'string') {
      const module = this.#modules.named(file, found)
      return module && this.#tableOf(module)
    }
    if (found instanceof ModuleValue) return this.#tableOf(found)
    if (found instanceof List) {
      const known = this.#lists.get(found)
      if (known) return known
      const router = new Router()
      this.#lists.set(found, router)
      this.add(run, router, found)
      return router
    }
    return found instanceof Thing ? this.#routerOf(run, found) : undefined
  }

  /** `path('orders/', views.list)`, `re_path(r'^orders/', include('shop.orders.urls'))` */
  path(run: Interpreter, name: string, given: readonly Given[], call: Call): Thing {
    const route = textFrom(run, argumentOf(given, 'route regex', 0)?.value) ?? ''
    run.extendLimit(call)
    // `^login$|^sign-in$`
    const routes = typeof route === 'string' ? route.split(/(?<=\$)\||\|(?=\^)/) : [route]
    const handler = argumentOf(given, 'view', 1) ?? { value: null, code: call.code }
    const value = run.force(handler.value)
    const named = this.#handlers.namedIn(run, handler.value)
    // Django passes groups without names after the request.
    const [, ...parameters] = named instanceof FunctionValue ? named.code.parameters : []
    const names = parameters.map(({ to, isRest }) => (to.is === 'name' && !isRest ? to.name : ''))
    const convert = (path: string) => patternPath(withGroupNames(path, names))
    const paths = routes.map((each) => this.#handlers.path(each, call, convert))
    const site = run.siteOf(originOf(named ?? value), call)
    const add = (router: Router) => {
      const inner = this.#includedIn(run, handler.value, call.file)
      if (inner || value instanceof List) {
        const included = inner ?? this.include(run, value, call.file)
        if (included) for (const path of paths) router.mount(included, path)
        return
      }
      if (value instanceof ModuleValue || (value instanceof Library && value.name.endsWith('include'))) return
      for (const path of paths) this.adminSite.mount(router, value, path)
      const methods =
        value instanceof Thing && value.name.endsWith('.as_asgi')
          ? ['WS']
          : this.#djangoMethods(run, value, handler.value)
      for (const path of paths) this.#handlers.addRoute(run, router, methods, path, handler, site)
    }
    return this.row(add, name, call.code)
  }

  #isRow(run: Interpreter, value: Value): boolean {
    const found = run.force(value)
    return found instanceof Thing && this.#rows.has(found)
  }

  /** Returns the table that a value is, also if a function changes it: `decorator_include(login_required, 'orders.urls')` */
  #includedIn(run: Interpreter, value: Value, file: string, levels = 4): Router | undefined {
    const found = run.force(value)
    // `router.get_api_root_view()`
    const isView = found instanceof Thing && (this.#handlers.isView(found) || /_view$/.test(calleeOf(found)))
    if (isView) return undefined
    const own = found instanceof Thing ? this.#routerOf(run, found) : undefined
    if (own) return own
    for (const made of [value, found]) {
      const given: readonly Pick<Given, 'name' | 'value'>[] =
        (made instanceof Thing && levels > 0 && made.madeBy?.given) || []
      for (const { name, value: each } of given) {
        if (name !== undefined) continue
        const inner = each instanceof Thing ? this.#includedIn(run, each, file, levels - 1) : undefined
        const isTable =
          (each instanceof List && each.items.some((item) => this.#isRow(run, item))) ||
          (typeof each === 'string' && /^\w+(?:\.\w+)*\.urls$/.test(each))
        const router = inner ?? (isTable ? this.include(run, each, file) : undefined)
        if (router) return router
      }
    }
    return undefined
  }

  /** Returns the router that an object is, or the table of one whose class adds entries: `router.urls` */
  #routerOf(run: Interpreter, value: Thing): Router | undefined {
    const { memberOf } = value
    const on = memberOf?.name === 'urls' ? run.force(memberOf.value) : undefined
    const isOwn = on instanceof Thing && on.router && on.type instanceof ClassValue
    const create = isOwn ? run.member(on, 'get_urls') : undefined
    if (!isOwn || !(create instanceof FunctionValue)) return routerThing(run, value)?.router
    const known = this.#ownTables.get(on)
    if (known) return known
    const table = new Router()
    this.#ownTables.set(on, table)
    const entries = run.apply(create, [], undefined)
    // Other classes make all entries themselves, like those of the library.
    const isAdded = itemsIn(run.force(entries)).includes(on)
    if (isAdded) this.add(run, table, entries)
    else this.#ownTables.set(on, on.router!)
    return isAdded ? table : on.router
  }

  #djangoMethods(run: Interpreter, value: Value, named: Value): string[] | undefined {
    // Objects get the requests with all methods: `path('feed/', OrderFeed())`
    if (value instanceof Thing && value.type instanceof ClassValue) return ['ALL']
    if (this.#handlers.viewOf(run, value) ?? this.#handlers.viewOf(run, named)) return undefined
    const { code, scope } = handlingFunction(value) ?? {}
    for (const decorator of code?.decorators ?? []) {
      const name = nameOf(decorator)
      if (/^require_(?:GET|safe|POST)$/.test(name)) return [name.endsWith('POST') ? 'POST' : 'GET']
      if (!/^(?:api_view|require_http_methods)$/.test(name)) continue
      const [given] = decorator.is === 'call' ? decorator.given : []
      const methods = given ? textsIn(run, run.evaluate(given.value, scope!)) : []
      return [methods.map((each) => each.toUpperCase()).join('/') || 'GET']
    }
    return [methodsOfLibrary(run, value)?.join('/') ?? 'ALL']
  }

  /** Remembers a table for a loader that may call the function by its name. */
  returned({ code }: FunctionValue, result: Value): void {
    if (result instanceof List) this.#returned.set(code, result)
  }

  /** Adds the tables of Django modules, and those entries that no other table contains. */
  complete(run: Interpreter, files: readonly string[]): void {
    for (const file of files)
      if (this.#modules.load(file).names.has('urlpatterns')) this.#tableOf(this.#modules.moduleAt(file))
    // The package may register the classes in its modules.
    for (const file of files) if (/\/admin\/\w+\.py$/.test(file)) this.#modules.loadPackage(file)
    this.adminSite.complete(run, (router, table) => this.add(run, router, table))
    // Tables may include further ones.
    for (const [module, router] of this.#tables) {
      const patterns = this.#completed.has(router) ? undefined : module.member('urlpatterns')
      this.#completed.add(router)
      if (patterns !== undefined) run.limited(() => this.add(run, router, patterns))
    }
    for (const file of files)
      for (const value of [...this.#modules.load(file).names.values()])
        if (value instanceof List && !this.#usedLists.has(value) && value.items.some((item) => isHandlerRow(run, item)))
          this.add(run, new Router(), value)
    for (const [code, list] of this.#returned)
      if (!run.called.has(code) && !this.#usedLists.has(list) && list.items.some((item) => isHandlerRow(run, item)))
        this.add(run, new Router(), list)
    // Tables contain the entries before them.
    for (const [thing, row] of [...this.#rows].toReversed())
      if (!this.#owners.has(thing)) {
        const router = new Router()
        this.#alone.set(thing, router)
        this.#owners.set(thing, new Set([router]))
        run.limited(() => row.add(router))
      }
    const isPlaced = ([thing]: [Thing, Row]) =>
      [...(this.#owners.get(thing) ?? [])].some((owner) => owner !== this.#alone.get(thing))
    const placed = new Set([...this.#rows].filter(isPlaced).flatMap(([, { code }]) => code ?? []))
    for (const [thing, router] of this.#alone) {
      const { code } = this.#rows.get(thing)!
      router.needsMount = this.#owners.get(thing)!.size > 1 || (!!code && placed.has(code))
    }
    this.#findRepeated()
  }

  /** Finds the tables of modules whose entries all belong to others, too: `urlpatterns += order_urls`. */
  #findRepeated(): void {
    const rows = groupBy(
      [...this.#owners.values()].flatMap((owners) => Array.from(owners, (owner) => ({ owner, owners }))),
      ({ owner }) => owner,
    )
    for (const router of this.#tables.values()) {
      const own = router.mounts.length > 0 ? [] : (rows.get(router) ?? [])
      const isElsewhere = ({ owners }: { owners: ReadonlySet<Router> }) =>
        [...owners].some((each) => each !== router && !each.needsMount)
      router.needsMount = own.length > 0 && own.every(isElsewhere)
    }
  }
}

/** Returns the HTTP methods of a library's view, also if a function is around it: `cached(TemplateView.as_view())`. */
function methodsOfLibrary(run: Interpreter, value: Value, levels = 5): string[] | undefined {
  const library = value instanceof Thing ? (value.type ?? value) : value
  const name = library instanceof Library || library instanceof Thing ? library.name : ''
  // `schema_view.with_ui('swagger')`, `get_schema_view(title='Shop')`
  if (value instanceof Thing && /\.with(?:out)?_ui$|get_(?:schema|swagger)_view$/.test(calleeOf(value) || name))
    return ['GET']
  const [, type] = /(\w+(?=\.as_view$)|\w+_token$)/.exec(name) ?? []
  const usual = type ? usualMethods(type, name) : []
  if (usual.length > 0) return usual
  const given = value instanceof Thing && levels > 0 ? value.madeBy?.given : undefined
  return firstFound(given ?? [], (each) => methodsOfLibrary(run, run.force(each.value), levels - 1))
}

const calleeOf = ({ madeBy }: Thing): string => (madeBy?.callee instanceof Thing ? madeBy.callee.name : '')

/** Whether a value is an entry of a table for Tornado: `(r'/orders', OrderHandler)` */
function isHandlerRow(run: Interpreter, row: Value): boolean {
  const handler =
    row instanceof List && row.items.length < 5 && row.items[1] !== undefined ? run.force(row.items[1]) : null
  return handler instanceof ClassValue && /Handler/.test(familyOf(handler).bases)
}

// The parameter may contain its slash: `/files(?P<path>(?:/[^/]+)+)`
const handlerPath = (path: string): string => patternPath(path.replace(/(?<=\w)(?=\((?:\?P<\w+>)?(?:\(|\?:)*\/)/g, '/'))
