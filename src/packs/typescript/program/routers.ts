/*
 * Follows the calls that scripts make on routers and turns them into routes and mounts. Method
 * calls enter through `call`, which sends verbs to `#addHandler` and other names to a branch of
 * their own, while functions of libraries that make or fill routers have separate entries. Some
 * calls change what earlier ones did: `#groups` remembers such state for an object, and
 * `#wildcards` the routes that may turn out to be middleware. Calls must therefore arrive in the
 * order in which the code runs. A route is withdrawn by emptying its `methods`, not by deleting
 * it.
 */
import type { Statement } from '../../program/code.ts'
import type { Folders } from '../../program/folders.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import type { Route } from '../../program/route.ts'
import {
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
import { memberName } from '../../shared/member-name.ts'
import { fieldOf } from './decorators.ts'
import { addExported } from './file-routes.ts'
import { answersAll, isNamedRouter, isRequestHandler, isRouter, passesOn, rejectsAll } from './kinds.ts'
import { ROOT, type ScriptModules } from './modules.ts'
import { type Actions, ADONIS, EGG, eggController, FEATHERS, isService, methodNames } from './resources.ts'

/**
 * The captured part leaves out the suffix, so `getAsync` counts as `get`. Short forms like `del`
 * are translated by `methodOf`.
 */
const VERB = /^(get|post|put|patch|delete|del|head|options|opts|all|any)(?:Async)?$/i
/**
 * Tests methods that are given as values or keys, not names of calls. It has `*`, but not the
 * short forms `del` and `opts`.
 */
const METHODS = /^(?:GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|ALL|\*)$/i
const OTHERS =
  /^(?:use|route|register|mount|group|guard|prefix|basePath|namespace|openapi|on|resources?|configure|applyRoutes|setGlobalPrefix|enableVersioning)$/

/**
 * Judges by the name alone. Whether the object is a router is decided in `call`.
 */
export const isRouterMethod = (name: string) => VERB.test(name) || OTHERS.test(name)

/** A router whose later calls depend on earlier ones. */
interface Group {
  /** The group of `app.route('/orders')`, whose methods have no path. */
  isRoute?: true
  /** The latest route of such a group, if it is for all methods. */
  all?: Route
  /** The routes of `router.resource(…)` with the names of their methods. `apiOnly()` removes those for forms. */
  actions?: readonly { name: string; route: Route }[]
  /** Set for `router.on('/about')`, whose next method shows a page. */
  isPage?: true
  /** The path that a group gets later: `router.group(() => …).prefix('/api')` */
  mount?: { path: PathText }
}

/**
 * Limits the list that each new route of a router is compared with. Wildcards beyond it are still
 * added as routes, but can't be withdrawn later.
 */
const MOST_WILDCARDS = 20
/**
 * Files may export either spelling. The lower-case list has `del`, since `delete` is a reserved
 * word and can't name a function declaration.
 */
const OPERATIONS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'get', 'post', 'put', 'patch', 'del']

/** Adds the routes that code declares with the methods of routers. */
export class ScriptRouters {
  readonly #run: Interpreter
  /**
   * A function, so the modules are requested when a folder or a controller is looked up, not in
   * the constructor.
   */
  readonly #modules: () => ScriptModules
  readonly #folders: Folders
  /**
   * Keyed by the object itself, so that chained calls find the state again. Setting an entry
   * replaces the whole group and doesn't merge it with an earlier one.
   */
  readonly #groups = new WeakMap<Thing, Group>()
  /** The routes like `app.put('/api/*', isUser)`, which may be middleware. `above` ends with a slash. */
  readonly #wildcards = new Map<Router, { above: string; route: Route }[]>()

  /** The routers that get the requests of the running handler. */
  #passed: Set<Thing> | undefined

  constructor(run: Interpreter, modules: () => ScriptModules, folders: Folders) {
    this.#run = run
    this.#modules = modules
    this.#folders = folders
  }

  /** Returns the router that a library creates: `new Router({ prefix: '/api' })`. */
  create(name: string, options: Value | undefined): Thing {
    const made = new Thing(memberName(name), new Library(name))
    const router = this.#run.routerOf(made)
    const path = this.#prefixIn(options)
    // With a prefix, later mounts go to `inner`, as `#innerOf` prefers it. Without one, the router
    // has no inner one.
    if (path) router.inner = new Router(router, path, made)
    return made
  }

  /** Returns a router that only contains another one: `mount('/api', orders)`. */
  around(path: Value, value: Value): Thing | undefined {
    // Uses the first path of a list. If there is no path, or the other value isn't an object,
    // nothing is mounted.
    const [at] = this.#pathsIn(path) ?? []
    const inner = this.#run.force(value)
    if (at === undefined || !(inner instanceof Thing)) return undefined
    const made = new Thing()
    made.router = new Router(undefined, '', made)
    this.#mount(made, inner, at)
    return made
  }

  /** Returns the middleware that a library makes of a route: `app.use(route.get('/orders', list))` */
  middleware(name: string, given: readonly Given[], call: Call): Thing | undefined {
    // Takes the verb from the last part of the library's name. A path and at least one more
    // argument are required, and the path must be a known text that starts with a slash.
    const [, method] = VERB.exec(memberName(name)) ?? []
    const path = method && given.length > 1 ? this.#run.force(given[0]!.value) : undefined
    if (!method || typeof path !== 'string' || !path.startsWith('/')) return undefined
    const made = new Thing()
    made.router = new Router(undefined, '', made)
    // A call like this may also send a request.
    made.router.needsMount = true
    this.#run.addRoute(made, [methodOf(method)], path, this.#handlerIn(given), call)
    return made
  }

  /** `Bun.serve({ routes: { '/orders/:id': { GET: show, POST: place }, '/status': new Response('OK') } })` */
  serve(options: Value, call: Call): Thing {
    const run = this.#run
    const server = new Thing('server')
    const found = run.force(options)
    const table = found instanceof Thing ? run.force(found.fields.get('routes') ?? null) : null
    for (const [path, handler] of table instanceof Thing ? table.fields : []) {
      const value = run.force(handler)
      // Keys that are methods give a route each. A function, a response or an object without such
      // keys gives a single route for all methods.
      const methods = value instanceof Thing ? [...value.fields].filter(([name]) => METHODS.test(name)) : []
      // Points to the handler's own code where its origin is known, otherwise to the call of
      // `serve`.
      const { code } = (value instanceof Thing || value instanceof FunctionValue ? value.origin : undefined) ?? call
      for (const [method, each] of methods) run.addRoute(server, [method], path, { value: each, code }, call)
      if (methods.length === 0) run.addRoute(server, ['ALL'], path, { value: handler, code }, call)
    }
    return server
  }

  /** Calls a method; returns undefined if the object isn't a router. */
  call(on: Thing, name: string, given: readonly Given[], call: Call): Value | undefined {
    // `isRouter` has three answers. False ends the call here. If the answer is open, a verb still
    // goes on, because `#addHandler` can judge by the arguments, but other names need an object
    // that is named like a router.
    const isKnown = isRouter(on)
    if (isKnown === false) return undefined
    const [, verb] = VERB.exec(name) ?? []
    if (verb) return this.#addHandler(on, methodOf(verb), given, call)
    if (!isKnown && !isNamedRouter(on)) return undefined
    const [first, second] = given
    const { actions, isPage } = this.#groups.get(on) ?? {}
    // After `router.on('/about')`, the next call that isn't a verb shows the page, whatever its
    // name, so it adds a GET route at the group's own path.
    if (isPage) this.#run.addRoute(on, ['GET'], '', undefined, call)
    if (actions && /^(?:apiOnly|only|except)$/.test(name)) {
      const list = first ? this.#run.force(first.value) : null
      // Without a list, the names are those of the two forms. `only(['index'])` empties the routes
      // whose names aren't listed, and `except(['index'])` those whose names are: the comparison
      // with `name === 'only'` turns the test around.
      const named = new Set(list instanceof List ? list.items : ['create', 'edit'])
      for (const { name: action, route } of actions) if (named.has(action) !== (name === 'only')) route.methods = []
      return on
    }
    // A call without arguments keeps the chain going on a known router.
    if (!first) return isKnown ? on : undefined
    switch (name) {
      case 'use':
      case 'mount':
        return this.#use(on, given, call)
      case 'register': {
        // koa-router: `router.register('/orders', ['get', 'post'], list)`
        const methods = second && given.length > 2 ? this.#methodsIn(second.value) : []
        // With fewer than three arguments, or none that reads as a method in second place, the
        // call registers a plugin.
        if (methods.length === 0) return this.#register(on, first, second, call)
        const handler = this.#handlerIn(given)
        // A handler that rejects all requests adds no route.
        for (const path of rejectsAll(handler.value) ? [] : (this.#pathsIn(first.value) ?? []))
          this.#run.addRoute(on, methods, path, handler, call)
        return on
      }
      case 'group':
      case 'guard':
        return this.#group(on, given, call)
      case 'prefix':
        return this.#prefix(on, this.#run.textOf(first.value))
      case 'basePath':
      case 'namespace':
        return this.#run.group(on, this.#run.textOf(first.value))
      case 'route':
        return this.#route(on, given, call)
      case 'resource':
        return second && this.#addActions(this.#run.group(on, this.#run.textOf(first.value)), ADONIS, second, call)
      case 'resources': {
        // The name of the routes may come before the path, so the last argument that starts with a
        // slash is used: `/orders` in `resources('orders', '/orders', controller.orders)`.
        const path = given.findLast(({ value }) => `${this.#run.force(value)}`.startsWith('/'))
        const controller = given.at(-1)!
        const value = this.#run.force(controller.value)
        // The controller is often known just as a name like `controller.orders`, which is looked
        // up as a file. If none is found, the value itself becomes the handler.
        const name = value instanceof Thing ? value.name : `${value}`
        const found = eggController(this.#run, name, call.file, this.#folders, this.#modules())
        const handler = { ...controller, value: found ?? value }
        return path && this.#addActions(this.#run.group(on, this.#run.textOf(path.value)), EGG, handler, call)
      }
      case 'configure':
        // The function gets the router itself, not a group, so its routes have no further prefix.
        this.#run.invoke(first.value, [{ value: on, code: first.code }], call)
        return on
      // restify-router: `orders.applyRoutes(server, '/orders')`
      case 'applyRoutes': {
        // The roles are reversed here: the argument is the outer router, and the object of the
        // call is mounted on it.
        const server = this.#run.force(first.value)
        if (server instanceof Thing) this.#mount(server, on, (second && this.#run.textOf(second.value)) ?? '')
        return undefined
      }
      case 'openapi':
        this.#addDescribed(on, first.value, call, second)
        return on
      case 'on': {
        // One argument with a leading slash is a page. Otherwise the form is `on('GET', '/orders',
        // list)`; a listener like `on('error', report)` names no method and adds nothing.
        const page = second ? undefined : this.#run.textOf(first.value)
        if (typeof page === 'string' && page.startsWith('/')) {
          const made = this.#run.group(on, page)
          this.#groups.set(made, { isPage: true })
          return made
        }
        const methods = this.#methodsIn(first.value)
        const paths = methods.length > 0 && given.length > 2 ? this.#pathsIn(second!.value) : undefined
        for (const path of paths ?? []) this.#run.addRoute(on, methods, path, given.at(-1), call)
        return on
      }
      default:
        // `orders.routes()`, `app.withTypeProvider()`
        return isKnown ? on : undefined
    }
  }

  #innerOf(on: Thing): Router {
    // Routes and mounts that belong below a prefix must use this router instead of the outer one.
    const router = this.#run.routerOf(on)
    return router.inner ?? router
  }

  /** Puts the routes of a router below a path of another one. */
  #mount(on: Thing, value: Thing, at: PathText): void {
    // `app.use('/files/*', files)`
    const path = typeof at === 'string' ? at.replace(/\/?\*$/, '') : at
    // Mounts the outermost router that `parent` leads to, not the inner group that the value may
    // stand for. Otherwise the paths above that group would be lost.
    let router = this.#run.routerOf(value)
    while (router.parent) router = router.parent
    const outer = this.#innerOf(on)
    this.#removeMiddleware(outer, path)
    outer.mount(router, path)
  }

  /** Removes routes that must pass requests on, because the same router handles paths below theirs further down. */
  #removeMiddleware(on: Router, path: PathText, method = 'ALL'): void {
    // Brings both sides into the form `/api/`, so that `/api` can't match `/apiary`. `/orders`
    // becomes `//orders/`, then `/orders/`; an empty path becomes `/`. Of a path with unknown
    // parts, the first part is compared.
    const start = typeof path === 'string' ? path : `${path.parts[0]}`
    const whole = `/${start}/`.replace(/^\/\//, '/')
    for (const { above, route } of this.#wildcards.get(on) ?? [])
      if (whole.startsWith(above) && route.methods.every((each) => each === 'ALL' || each === method))
        route.methods = []
  }

  /** Returns the paths that an argument contains; undefined for a handler. */
  #pathsIn(value: Value): PathText[] | undefined {
    // A list counts as paths only if it isn't empty and each of its items is a path. `[isUser,
    // list]` therefore stays a list of handlers.
    const found = this.#run.force(value)
    if (isText(found)) return [found]
    if (found instanceof List) {
      const paths = found.items.map((item) => this.#pathsIn(item))
      return paths.length > 0 && paths.every((path) => path !== undefined) ? paths.flat() : undefined
    }
    if (!(found instanceof Thing)) return undefined
    if (found.type instanceof Library && found.type.name === 'RegExp')
      return [pathOfPattern(found.fields.get('source'))]
    // An object about which nothing is known may be a path that couldn't be read, so it becomes a
    // text with one unknown part. Anything with a router, a type, fields or a maker is a handler
    // or options instead.
    const isObject = found.router || found.type || found.fields.size > 0 || found.origin?.code.is === 'record'
    return isObject || found.madeBy ? undefined : [new Text([found])]
  }

  #methodsIn(value: Value): string[] {
    const found = this.#run.force(value)
    // Drops what isn't a method and unifies the spelling: `['get', 'post', 'x']` gives GET and
    // POST. Callers take an empty result as a sign of another form of the call.
    return itemsIn(found).flatMap((each) => {
      const text = this.#run.textOf(each)
      return typeof text === 'string' && METHODS.test(text) ? methodOf(text) : []
    })
  }

  #prefixIn(value: Value | undefined): PathText | undefined {
    const options = value === undefined ? undefined : this.#run.force(value)
    if (!(options instanceof Thing)) return undefined
    const { fields } = options
    // The first name present wins. The recursion into `routes` ends at the first object that has
    // neither a prefix nor `routes`.
    const path = fields.get('prefix') ?? fields.get('basePath') ?? fields.get('base')
    // hapi: `{ routes: { prefix: '/api' } }`
    return path === undefined ? this.#prefixIn(fields.get('routes')) : this.#run.textOf(path)
  }

  /** `get('/orders', isUser, list)`, `get('name', '/orders', list)`, `route('/orders').get(list)` */
  #addHandler(on: Thing, method: string, given: readonly Given[], call: Call): Value | undefined {
    const run = this.#run
    const [first, second] = given
    if (!first) return undefined
    // The methods of such a group take no path, so the first argument is already a handler and the
    // route's own path is empty.
    const group = this.#groups.get(on)
    if (group?.isRoute) {
      // `app.route('/orders').get(list).all((req, res) => res.sendStatus(405))`
      if (method === 'ALL' && rejectsAll(run.force(first.value))) return on
      // `app.route('/orders').all(isUser).get(list)` is a single route.
      if (group.all) group.all.methods = []
      // In `.all(isUser).get(list).post(add)`, the call of `get` withdraws the route of `all` and
      // then forgets it. An `all` that follows other methods stays until another method comes
      // after it.
      const route = run.addRoute(on, [method], '', this.#handlerIn(given), call)
      if (method === 'ALL') group.all = route
      else delete group.all
      return on
    }
    // With one argument this is no route: `app.get('env')` in Express reads a setting.
    if (!second) return undefined
    // `router.get('order', '/orders/:id', show)`
    const named = given.length > 2 ? run.force(second.value) : undefined
    // The first argument is a name if it has no leading slash but the second one has. Two texts
    // with slashes are thus not mistaken for a name and a path.
    const isNamed = typeof named === 'string' && named.startsWith('/') && !`${run.force(first.value)}`.startsWith('/')
    // restify: `server.get({ name: 'list', path: '/orders' }, list)`
    const description = run.force(first.value)
    const described = description instanceof Thing && !description.router ? description.fields.get('path') : undefined
    const paths = isNamed ? [named] : this.#pathsIn(described ?? first.value)
    const handlers = given.slice(isNamed ? 2 : 1)
    // Undefined tells the caller that this wasn't a route, for example when a client sends data
    // with `post`.
    if (!paths || !this.#mayHandle(on, handlers, call)) return undefined
    const handler = this.#handlerIn(handlers)
    // A handler that is evaluated later isn't evaluated just for its route. For ALL it must be,
    // since what it does decides whether it is middleware.
    const isUnread = handler.value instanceof Thing && handler.value.later && method !== 'ALL'
    const value = isUnread ? null : run.force(handler.value)
    // A router that handles a path like this gets requests with the whole path: `app.all('/orders*', orders)`.
    if (value instanceof Thing && value.router && value !== on) {
      this.#mount(on, value, '')
      for (const path of paths) run.addRoute(on, [method], path, handler, call, value.router)
    } else if (method !== 'ALL' || !(passesOn(value) || rejectsAll(value)))
      for (const path of paths) this.#addRoute(on, method, path, handler, call)
    return on
  }

  #addRoute(on: Thing, method: string, path: PathText, handler: Given, call: Call): void {
    const router = this.#innerOf(on)
    this.#removeMiddleware(router, path, method)
    const route = this.#run.addRoute(on, [method], path, handler, call)
    // `get('/*', showPage)` is often a real route for all other paths.
    const mayPassOn = method === 'ALL' || (method !== 'GET' && !answersAll(handler.value))
    const [, above] = (mayPassOn && typeof path === 'string' && /^\/?(.*?)\/?\*$/.exec(path)) || []
    const wildcards = this.#wildcards.get(router) ?? []
    if (above !== undefined && wildcards.length < MOST_WILDCARDS)
      this.#wildcards.set(router, [...wildcards, { above: above && `/${above}/`, route }])
  }

  /** Whether arguments handle requests. Clients of other servers have the same methods, but get data. */
  #mayHandle(on: Thing, given: readonly Given[], { code }: Call): boolean {
    // If neither the object nor its name shows a router, at least one argument must clearly be a
    // request handler.
    const isKnown = !!isRouter(on)
    const isAwaited = code.is === 'call' && !!code.isAwaited
    if (!isKnown && !isNamedRouter(on) && !given.some(({ value }) => isRequestHandler(this.#run.force(value))))
      return false
    // For a known router any argument will do. For others, a call that is awaited speaks for a
    // client, so unread values and empty objects no longer count as handlers.
    return given.some(({ value }) => {
      if (isKnown || (value instanceof Thing && value.later && !isAwaited)) return true
      const found = this.#run.force(value)
      // `router.get('/orders', 'OrdersController.list')`
      if (typeof found === 'string') return /^[\w/]+[.@]\w+$/.test(found)
      // `await server.post('/orders', order)`
      if (found instanceof Thing) return found.fields.has('handler') || (found.fields.size === 0 && !isAwaited)
      return found instanceof FunctionValue || found instanceof Library || found instanceof List
    })
  }

  /** Returns the argument that handles requests: options may follow it, and middleware precedes it. */
  #handlerIn(given: readonly Given[]): Given {
    // An object with fields is taken for options like `{ schema }`, unless it is a router, was
    // made by a call, is evaluated later or has a `handler`.
    const isOptions = (value: Value) =>
      value instanceof Thing &&
      !value.later &&
      !value.router &&
      !value.madeBy &&
      value.fields.size > 0 &&
      !value.fields.has('handler')
    // If all arguments look like options, the last one is used. The list must not be empty.
    return given.findLast(({ value }) => !isOptions(value)) ?? given.at(-1)!
  }

  /** `{ method: 'GET', path: '/orders', handler: list }` */
  #addDescribed(on: Thing, value: Value, call: Call, handler?: Given): void {
    const found = this.#run.force(value)
    if (found instanceof List) for (const item of found.items) this.#addDescribed(on, item, call)
    if (!(found instanceof Thing)) return
    const { fields, origin } = found
    // `url` stands in for a missing `path`. An object without either is ignored.
    const paths = this.#pathsIn(fields.get('path') ?? fields.get('url') ?? null)
    const method = fields.get('method') ?? fields.get('verb')
    // A missing method means ALL, but a method that can't be read adds no route.
    const methods = method === undefined ? ['ALL'] : this.#methodsIn(method)
    if (!paths || methods.length === 0) return
    // A handler given next to the description comes first, then its field `handler`, and last the
    // description itself.
    const given = handler ?? { value: fields.get('handler') ?? found, code: origin?.code ?? call.code }
    for (const path of paths) this.#run.addRoute(on, methods, path, given, call)
  }

  /** `app.route('/orders')`, `app.route('/orders', orders)`, `app.route({ method: 'GET', url: '/orders', handler: list })` */
  #route(on: Thing, given: readonly Given[], call: Call): Value {
    const [first, second] = given
    // `router.route('GET', '/orders', list)`
    const methods = given.length > 2 ? this.#methodsIn(first!.value) : []
    if (methods.length > 0) {
      for (const path of this.#pathsIn(second!.value) ?? [])
        this.#run.addRoute(on, methods, path, this.#handlerIn(given), call)
      return on
    }
    const paths = this.#pathsIn(first!.value)
    if (!paths) this.#addDescribed(on, this.#listIn(first!.value), call)
    // A path with further arguments works like `use`. A path alone starts a group whose methods
    // follow in the chain.
    if (!paths || given.length > 1) return paths ? this.#use(on, given, call) : on
    const made = this.#run.group(on, paths[0])
    this.#groups.set(made, { isRoute: true })
    return made
  }

  /** Returns the list that an unknown function gets: `server.route(withoutDrafts(routes))` */
  #listIn(value: Value): Value {
    const found = this.#run.force(value)
    // If the value came from a call and isn't a record, the first list among the arguments of that
    // call is used. Without one, the value stays as it is.
    const given = found instanceof Thing && !found.isRecord ? (found.madeBy?.given ?? []) : []
    return given.map((each) => this.#run.force(each.value)).find((each) => each instanceof List) ?? found
  }

  /** Adds the routes of the methods that an object has. */
  #addActions(on: Thing, all: Actions, { value, code }: Given, call: Call): Thing {
    const names = methodNames(value)
    const actions = all.flatMap(([name, action]) => {
      // Skips an action only if the object's methods are known and lack it. If a library may add
      // some, or no method was found, the action is kept and leads to the object itself.
      if (names?.size && !names.has(name)) return []
      // `GET :id` gives the method GET and the path `:id`; `GET` alone gives an empty path.
      const [method = '', path = ''] = action.split(' ')
      const handler = names?.has(name) ? this.#run.member(value, name) : value
      return { name, route: this.#run.addRoute(on, [method], path, { value: handler, code }, call) }
    })
    // Lets a following `only`, `except` or `apiOnly` find these routes by name.
    this.#groups.set(on, { actions })
    return on
  }

  /** `app.use('/orders', isUser, orders)`, `app.use(['/api', '/v1'], orders)`, `app.use(orders)` */
  #use(on: Thing, given: readonly Given[], call: Call): Thing {
    // A single argument is not tested for a path. With several, the first may also be middleware,
    // and then the values are used without a path.
    const paths = given.length > 1 ? this.#pathsIn(given[0]!.value) : undefined
    const values = paths ? given.slice(1) : given
    // Must come before the loop, which would look for a router in the service and miss its
    // methods.
    if (paths && this.#useService(on, paths, values, call)) return on
    for (const path of paths ?? [''])
      for (const each of values) {
        // Request handlers before the last value are middleware and are skipped, while routers,
        // lists and plugins count at any position. Only the last value may answer by itself, and
        // only at a path.
        const isLast = each === values.at(-1)
        if (isLast || !isRequestHandler(this.#run.force(each.value)))
          this.#useOne(on, path, each, call, !!paths && isLast)
      }
    return on
  }

  /** `app.use('orders', new OrderService(), { methods: ['find', 'get'] })` */
  #useService(on: Thing, paths: readonly PathText[], [service, options]: readonly Given[], call: Call): boolean {
    const run = this.#run
    const value = service ? run.force(service.value) : null
    // Routers are excluded first, because they also have methods like `get` and `patch`.
    if (!service || !(value instanceof Thing) || isRouter(value) || !isService(value)) return false
    const described = options && run.force(options.value)
    const methods = described instanceof Thing ? run.force(described.fields.get('methods') ?? null) : null
    // The option `methods` narrows the table before `#addActions` compares it with the methods the
    // object has.
    const actions = methods instanceof List ? FEATHERS.filter(([name]) => methods.items.includes(name)) : FEATHERS
    for (const path of paths) this.#addActions(run.group(on, path), actions, { ...service, value }, call)
    return true
  }

  /** Adds the routes of a router, a plugin or a handler. `mayAnswer` is set for a handler with a path of its own. */
  #useOne(on: Thing, path: PathText, given: Given, call: Call, mayAnswer: boolean): void {
    const run = this.#run
    const value = run.force(given.value)
    // Unwraps a list, a module or an object one step at a time and keeps the path, so a router in
    // a default export is mounted like one given directly.
    const useInstead = (other: Value | undefined) =>
      other === undefined ? undefined : this.#useOne(on, path, { ...given, value: other }, call, mayAnswer)
    if (value instanceof List) for (const item of value.items) useInstead(item)
    else if (value instanceof ModuleValue) useInstead(value.member('default'))
    else if (value instanceof Thing) {
      const { fields, givenTo } = value
      if (value.router || isRouter(value)) {
        this.#mount(on, value, path)
        run.extendLimit(call)
      } else if (givenTo) run.incomplete.add(givenTo)
      else useInstead(fields.get('router') ?? fields.get('default'))
    } else if (value instanceof FunctionValue) {
      // Comes first, because a handler that passes its request to routers must mount them rather
      // than count as an answer.
      if (this.#mountPassed(on, path, value)) return
      // A function that doesn't handle requests is a plugin. It runs with a group at the path as
      // its first argument, so the routes it adds lie below that path.
      if (!isRequestHandler(value)) run.invoke(value, [{ value: run.group(on, path), code: given.code }, given], call)
      else if (mayAnswer && !(typeof path === 'string' && /^\/?$|\*$/.test(path)))
        this.#addAnswer(on, path, value, given, call)
    }
  }

  /** `app.use('/health', (req, res) => …)`, `app.use('/orders', only('GET', (req, res) => …))` */
  #addAnswer(on: Thing, path: PathText, handler: FunctionValue, given: Given, call: Call): void {
    // For `only('GET', show)`, the arguments of the wrapping call reveal both the method and the
    // inner handler. Without a method among them, the route is for ALL.
    const made = (given.value instanceof Thing ? given.value.madeBy : undefined) ?? handler.madeBy
    const wrapped = made?.given.map(({ value }) => this.#run.force(value)) ?? []
    const [method = 'ALL'] = wrapped.flatMap((value) => (typeof value === 'string' ? this.#methodsIn(value) : []))
    if ([handler, ...wrapped].some(answersAll) && !rejectsAll(handler))
      this.#run.addRoute(on, [method], path, given, call)
  }

  /** Mounts the routers to which a handler passes its requests; returns false if there are none. */
  #mountPassed(on: Thing, path: PathText, handler: FunctionValue): boolean {
    const [request] = handler.code.parameters
    // A cheap look at the code decides whether the handler is run at all. The request must be a
    // plain parameter, since its name is searched in the body.
    if (request?.to.is !== 'name' || !passesRequest(handler.code.body(), request.to.name)) return false
    // Handlers may be run while another one is running. Saving the outer set and restoring it
    // keeps the routers of the inner handler out of it.
    const outer = this.#passed
    const found = new Set<Thing>()
    this.#passed = found
    this.#run.limited(() => this.#run.apply(handler, [], undefined))
    this.#passed = outer
    for (const each of found) this.#mount(on, each, path)
    return found.size > 0
  }

  /** Called when code calls a router like a function: `orders(req, res, next)` */
  pass(router: Thing): void {
    // Has no effect unless `#mountPassed` is running a handler at that moment.
    this.#passed?.add(router)
  }

  /** `app.group('/v1', (api) => …)`, `app.guard({ beforeHandle: isUser }, (api) => …)`, `router.group(() => …)` */
  #group(on: Thing, given: readonly Given[], call: Call): Thing {
    const run = this.#run
    const last = given.at(-1)!
    const fn = run.force(last.value)
    if (!(fn instanceof FunctionValue)) return on
    // Options such as those of `guard` aren't a path, so the group then gets an empty one.
    const [path = ''] = (given.length > 1 && this.#pathsIn(given[0]!.value)) || []
    const made = new Thing(on.name, on.type)
    const router = new Router(undefined, '', made)
    made.router = router
    const outer = this.#innerOf(on)
    outer.mount(router, path)
    // A callback without parameters calls the outer router by its own name. It therefore runs in
    // `within`, which is told the new router.
    if (fn.code.parameters.length > 0) run.invoke(fn, [{ value: made, code: last.code }], call)
    else run.routerOf(on).within(router, () => run.apply(fn, [], call))
    const [mount] = router.mounts
    // Returns the group instead of the router if there was just the callback, so that
    // `.prefix('/api')` can still set the path of the mount.
    if (given.length > 1 || !mount) return on
    this.#groups.set(made, { mount })
    return made
  }

  #prefix(on: Thing, path: PathText | undefined): Thing {
    const mount = this.#groups.get(on)?.mount
    const router = this.#run.routerOf(on)
    // For a group, the path of its existing mount changes, which also covers routes added in the
    // callback. Other routers get an inner router for what is added afterwards. An unread path
    // changes nothing.
    if (path !== undefined && mount) mount.path = path
    else if (path !== undefined) router.inner = new Router(router, path, on)
    return on
  }

  /** `register(orders, { prefix: '/orders' })`; in hapi, the plugin may be in an object with the prefix. */
  #register(on: Thing, given: Given, options: Given | undefined, call: Call): Thing {
    const run = this.#run
    const value = run.force(given.value)
    const others = options && run.force(options.value)
    if (value instanceof List)
      for (const item of value.items) this.#register(on, { ...given, value: item }, options, call)
    else if (value instanceof Library && /autoload/i.test(value.name)) this.#registerFolder(on, others, call)
    else {
      // The prefix in the options wins over the plugin's own.
      const path = this.#prefixIn(others) ?? this.#prefixIn(value) ?? ''
      const found = this.#pluginIn(value)
      const code = given.code
      // A plugin that is a function runs with a group at the prefix and gets an empty object if
      // there are no options. A router is mounted there, and other values are ignored.
      for (const plugin of found instanceof List ? found.items.map((each) => this.#pluginIn(each)) : [found])
        if (plugin instanceof FunctionValue)
          run.apply(plugin, [{ value: run.group(on, path), code }, options ?? { value: new Thing(), code }], call)
        else if (plugin instanceof Thing && plugin.router) this.#mount(on, plugin, path)
    }
    return on
  }

  /** Returns the function in `{ plugin: { name: 'orders', register(server) { … } } }`. */
  #pluginIn(value: Value, levels = 3): Value {
    // Three steps suffice for a module whose default export is `{ plugin: { register } }`. The
    // limit also ends objects that contain themselves. Routers aren't unwrapped, as they are
    // mounted whole.
    const found = this.#run.force(value)
    const inner =
      found instanceof ModuleValue
        ? (found.member('default') ?? found.member('plugin') ?? found.member('register'))
        : found instanceof Thing && !found.router
          ? (found.fields.get('plugin') ?? found.fields.get('register') ?? found.fields.get('default'))
          : undefined
    return inner === undefined || levels === 0 ? found : this.#pluginIn(inner, levels - 1)
  }

  /** express-openapi: `initialize({ app, apiDoc, paths: './paths' })` adds the functions that files export. */
  addOperations(options: Value): void {
    const run = this.#run
    const app = run.force(fieldOf(run, options, 'app') ?? null)
    const folder = run.textOf(fieldOf(run, options, 'paths'))
    // The folder must be a known text below `ROOT`, because its files are listed by their path
    // relative to it.
    if (!(app instanceof Thing) || typeof folder !== 'string' || !folder.startsWith(`${ROOT}/`)) return
    const document = fieldOf(run, options, 'apiDoc')
    const [server = null] = itemsIn(run.force(fieldOf(run, document, 'servers') ?? null))
    const base = run.textOf(fieldOf(run, server, 'url') ?? fieldOf(run, document, 'basePath') ?? '')
    // Removes the scheme and the host from the address of the first server, so that its path is
    // left.
    const on = run.group(app, typeof base === 'string' ? base.replace(/^\w+:\/\/[^/]*/, '') : base)
    const root = folder.slice(ROOT.length + 1)
    for (const file of this.#folders.below(root)) {
      // `orders/index.ts` and `orders.ts` both give `orders`, and `index.ts` gives an empty path.
      // Tests and declarations still end in `.test`, `.spec` or `.d` here, and the next line skips
      // them.
      const [, path] = /^(.*?)(?:(?:^|\/)index)?\.[jt]s$/.exec(file.slice(root.length + 1)) ?? []
      if (path === undefined || /\.(?:test|spec|d)$/.test(path)) continue
      const module = this.#modules().at(file)
      for (const name of OPERATIONS) run.limited(() => addExported(run, module, name, on, methodOf(name), path))
    }
  }

  /** Registers all files of a folder. Their folders are prefixes. */
  #registerFolder(on: Thing, options: Value | undefined, call: Call): void {
    const run = this.#run
    const { code } = call
    const fields = options instanceof Thing ? options.fields : undefined
    const folder = run.textOf(fields?.get('dir'))
    if (typeof folder !== 'string' || !folder.startsWith(`${ROOT}/`)) return
    const root = folder.slice(ROOT.length + 1)
    const prefix = this.#prefixIn(fields?.get('options')) ?? ''
    for (const file of this.#folders.below(root)) {
      if (!/\.[cm]?[jt]s$/.test(file)) continue
      const module = run.force(this.#modules().at(file))
      const own = module instanceof ModuleValue ? module.member('autoPrefix') : undefined
      // An exported `autoPrefix` replaces the folders. Otherwise `admin/orders.ts` gives the part
      // `admin`: the name of the file itself adds nothing.
      const parts =
        own === undefined || own === null
          ? file
              .slice(root.length + 1)
              .split('/')
              .slice(0, -1)
          : [own]
      // Wraps the joined prefix in an options object, because `#register` reads it from there.
      // With `/api` and the folder `admin`, it is `/api/admin`.
      const at = new Thing()
      at.fields.set('prefix', run.join([prefix, ...parts.flatMap((part) => ['/', part])]))
      this.#register(on, { value: module, code }, { value: at, code }, call)
    }
  }
}

/** Whether code calls a function with the request: `return orders(req, res, next)` */
const passesRequest = (statements: readonly Statement[], request: string): boolean =>
  statements.some((statement) => {
    if (statement.is === 'block') return passesRequest(statement.body, request)
    if (statement.is === 'branches') return statement.blocks.some((block) => passesRequest(block, request))
    // Other kinds of statements, such as assignments, don't count as passing the request on.
    const value = statement.is === 'run' || statement.is === 'return' ? statement.value : undefined
    return (value?.is === 'choice' ? value.options : [value]).some((each) => {
      // Requires a plain name as the callee and at least two arguments. `log(req)` is therefore
      // not taken for a call of a router.
      const first = each?.is === 'call' && each.callee.is === 'name' && each.given[1] && each.given[0]?.value
      return !!first && first.is === 'name' && first.name === request
    })
  })

/**
 * The keys are in upper case, because `methodOf` looks them up after converting the name: `del`
 * becomes `DEL`, then `DELETE`.
 */
const SHORT: Readonly<Record<string, string>> = { '*': 'ALL', ANY: 'ALL', DEL: 'DELETE', OPTS: 'OPTIONS' }

function methodOf(name: string): string {
  const method = name.toUpperCase()
  return SHORT[method] ?? method
}

// Text, a group, or characters of any kind; each may be repeated.
const PIECE =
  /\$$|(?:((?:[\w-]|\\[/.-])+?(?=$|[^?*+]))|(\\\/\?)|\((?:\?<(\w+)>|\?:)?((?:[^()\\]|\\.)*)\)|(?:\[(?:[^\]\\]|\\.)+\]|\\[dws]|\.|[\w-]|\\[/.-]))[?*+]*/y

/** Returns the path that a regular expression matches: `/files/*` for `^\/files\/(.*)$`. */
function pathOfPattern(source: Value | undefined): string {
  const pattern = typeof source === 'string' ? source.replace(/^\^/, '') : ''
  let path = ''
  // The sticky pattern keeps its position between calls, and a return at `$` leaves it in the
  // middle. Without this reset, the next source would be read from there.
  PIECE.lastIndex = 0
  for (let at = 0; at < pattern.length; at = PIECE.lastIndex) {
    const [piece, text, slash, name, group = ''] = PIECE.exec(pattern) ?? []
    // Syntax that no piece covers ends the reading. The path so far then gets a `*` for the rest.
    if (piece === undefined) break
    if (piece === '$') return path
    // `(\/api)?`
    const fixed = text ?? (/^(?:[\w-]|\\[/.-])+$/.test(group) ? group : undefined)
    // For `^\/users\/(\d+)$`, the fixed pieces give `/users/` and the group adds `*`; a group
    // named `id` would add `:id`. An optional group with fixed text counts as present, and an
    // optional slash adds nothing.
    if (fixed !== undefined) path += fixed.replaceAll('\\', '')
    else if (!slash) path += name ? `:${name}` : '*'
  }
  // Without `$` at the end, the expression also matches longer paths. An existing `*` isn't
  // doubled, and an unknown source gives `*` alone.
  return path.endsWith('*') ? path : `${path}*`
}
