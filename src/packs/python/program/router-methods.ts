/*
 * Turns calls of router methods in an interpreted Python program into routes and mounts. `create`
 * gives an object its router and its own prefix, and `call` sorts a method by its name: decorators
 * first, then fixed names, then patterns of names. Paths run through the shared handlers before a
 * route is added, and `mount` resolves texts, modules, lists and classes to a router before it
 * connects two of them. Prefixes that a router gives itself wait in the default paths until a
 * mount has none of its own. Specifications and directives are kept in maps, so they must be added
 * before the calls that look them up.
 */
import { quoted } from '../../contract.ts'
import { isMethod } from '../../program/added-routes.ts'
import type { Expression } from '../../program/code.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import {
  ClassValue,
  FunctionValue,
  isText,
  Library,
  List,
  ModuleValue,
  type PathText,
  Router,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { argumentOf, textFrom, textsIn, valueGiven } from './arguments.ts'
import { addTo, type Handlers, handlesRequests, methodsIn, VERB } from './handlers.ts'
import { addJsonResource } from './json-resources.ts'
import type { PythonModules } from './modules.ts'
import { handlerWith } from './named-methods.ts'
import type { NamedViews } from './named-views.ts'
import type { ReturnedFunctions } from './returned-functions.ts'
import { type DefaultPaths, isRouterClass, routerThing } from './routers.ts'
import type { Tables } from './tables.ts'
import { ViewSetRouters } from './view-set-routers.ts'
import { typeOf } from './views.ts'

/**
 * The pattern covers the whole name, so `get` matches but `get_orders` doesn't. `call` tests it
 * before its switch, so a name that is added here no longer reaches a case there.
 */
const DECORATES =
  /^(?:get|post|put|patch|delete|head|options|trace|route|api_route|websocket|websocket_route|ws|all|any|view|http_\w+|api_operation|resource|page|api)$/
/**
 * Every name with a case in the switch of `call` also matches here, some through a wide part:
 * `register_functions` through `register\w*`, and `add_api_route` through `add_\w*route`. A new
 * case needs a match here, too, or `isRouterMethod` returns false for it.
 */
const MOUNTS =
  /^(?:include_router|register_blueprint|blueprint|mount|add_router|add_subapp|add_api|add_namespace|add_routes|add_url_rule|add_\w*route|add_\w*resource|add_(?:get|post|put|patch|delete|head|options|view|static)|add_handlers?|register\w*|auto_discover_controllers|add_\w+_(?:endpoint|handler)|namespace|init_app|host|include)$/
// The others need an object that may be a router.
const CERTAIN =
  /^(?:get|post|put|patch|delete|head|route|api_route|websocket|include_router|register_blueprint|add_url_rule|add_api_route|add_resource|add_namespace)$/

/** Whether methods with this name add routes or return routers. */
export const isRouterMethod = (name: string): boolean => DECORATES.test(name) || MOUNTS.test(name)

/** Whether only routers have methods with this name. */
export const belongsToRouter = (name: string): boolean => CERTAIN.test(name)

/** Says what the methods of routers do. */
export class RouterMethods {
  /**
   * Translates the texts of paths and adds routes for handlers. The routers of view sets get the
   * same object.
   */
  readonly #handlers: Handlers
  /**
   * Finds the module for a dotted name as seen from a file, for `mount` and `include`, which
   * accept texts.
   */
  readonly #modules: PythonModules
  /**
   * Holds prefixes that give way to the path of a mount, such as the `url_prefix` of a blueprint
   * or the base of a specification.
   */
  readonly #defaults: DefaultPaths
  /**
   * Reads lists of routes, whether a constructor, a mount or a method gets them.
   */
  readonly #tables: Tables
  /**
   * Gets the views of Pyramid, which name a route instead of a path.
   */
  readonly #namedViews: NamedViews
  /**
   * Makes the objects that `#routeDecorator` returns, because the handler only arrives when the
   * program calls them.
   */
  readonly #functions: ReturnedFunctions
  /**
   * Does the work of `register`, and finds the path of a nested router from its parent.
   */
  readonly #viewSets: ViewSetRouters
  /** By file. */
  readonly #specifications = new Map<string, Router>()
  /** By name. */
  readonly #directives = new Map<string, FunctionValue>()
  /** The call of a directive that runs. Its routes belong to it. */
  #directiveCall: Call | undefined

  constructor(
    handlers: Handlers,
    modules: PythonModules,
    defaults: DefaultPaths,
    tables: Tables,
    namedViews: NamedViews,
    functions: ReturnedFunctions,
  ) {
    this.#handlers = handlers
    this.#modules = modules
    this.#defaults = defaults
    this.#tables = tables
    this.#namedViews = namedViews
    this.#functions = functions
    this.#viewSets = new ViewSetRouters(handlers)
  }

  /** Adds a router with the routes of an OpenAPI specification, for libraries that get its name. */
  addSpecification(router: Router, base: string, file: string): void {
    // A second specification for the same file replaces the first one. `add_api` compares the ends
    // of these keys with the text that it gets.
    this.#specifications.set(file, router)
    // The base is only a default, so `base_path='/v2'` in `add_api` replaces a base of `/v1`
    // instead of being added to it.
    this.#defaults.set(router, base)
  }

  /** Makes an object the router that a class of a library creates. */
  create(run: Interpreter, thing: Thing, kind: string, given: readonly Given[], call: Call): void {
    // Only these classes take `path` as their prefix. For another class, an argument with this
    // name is ignored.
    const names = /(?:Namespace|^Router|Litestar|Starlite|Controller)$/.test(kind)
      ? 'path prefix url_prefix'
      : 'prefix url_prefix'
    // An `Api` may get a `url_prefix` for something else, so only `prefix` counts: `Api(app,
    // url_prefix=':8000', prefix='/v1')` has the prefix `/v1`. A `Namespace` may also have its
    // path as the third argument, at position 2.
    let prefix =
      kind === 'Api'
        ? argumentOf(given, 'prefix')?.value
        : argumentOf(given, names, kind === 'Namespace' ? 2 : -1)?.value
    // Starts without a path. The path is known further below, where it either becomes a default or
    // leads to a second router that replaces this one.
    const router = new Router(undefined, '', thing)
    router.isPart = /Router$|Blueprint$/.test(kind)
    thing.router = router
    // A namespace without a path is at its name: `Namespace('stock')` is at `/stock`. An empty
    // path counts as none, so `Namespace('orders', path='')` is at `/orders`.
    if (kind === 'Namespace' && !prefix) {
      const name = valueGiven(run, given, 'name', 0)
      // A name with spaces or capital letters is more likely a title than a path, so it gives no
      // prefix.
      if (typeof name === 'string' && /^[a-z\d_/<>:|.-]*$/.test(name)) prefix = `/${name}`
    }
    // Azure Functions
    if (kind === 'FunctionApp') prefix = '/api'
    // A nested router has no prefix of its own but lies below a row of its parent. For other
    // routers, a prefix that can't be read counts as empty, so their routes are still found.
    const own = /^Nested\w*Router$/.test(kind)
      ? this.#viewSets.nestedPath(run, given, call)
      : this.#handlers.path(textFrom(run, prefix ?? null) ?? '', call)
    // The version comes before the prefix: `version=2` and `url_prefix='/tags'` give `/v2/tags`.
    const path = run.join([versionIn(run, thing, given), own])
    if (path !== '') {
      // The prefix of a blueprint or namespace is replaced when the mount has one:
      // `url_prefix='/orders'` registered at `/v1` gives `/v1`. The prefix of other routers is
      // part of each of their routes, so `APIRouter(prefix='/orders')` included at `/v1` gives
      // `/v1/orders`.
      if (/Blueprint$|Namespace$/.test(kind)) this.#defaults.set(router, path)
      else thing.router = new Router(undefined, path, thing)
    }
    // The last suitable argument wins, because each one replaces the one before: `Api(app, v1)`
    // belongs to the blueprint `v1`, not to the application.
    let outer: Thing | undefined
    for (const { name, value } of given) {
      const found = run.force(value)
      // A list counts if it has no name or one that stands for routes. Lists such as
      // `tags=['Orders']` must not be read as tables.
      if (found instanceof List && (name === undefined || /^(?:routes|route_handlers|handlers|urls)$/.test(name)))
        this.#tables.add(run, thing.router, found)
      else if (found instanceof Thing && /^(?:app|blueprint)$/.test(name ?? 'app') && /^Api$|^\w*URLRouter$/.test(kind))
        outer = routerThing(run, found) ?? outer
    }
    // `Api(app, orders)` only adds its routes to the blueprint.
    if (outer) run.routerOf(outer).mount(thing.router, '')
  }

  /** Mounts a router, or another value that contains routes. */
  mount(run: Interpreter, on: Thing, value: Value, path: PathText | undefined, file: string): void {
    // The value may be a variable or the result of a call, so it is resolved before its kind is
    // checked. The steps below then narrow it down from text to module to class to object.
    let found = run.force(value)
    // Django Ninja: `api.add_router('/orders', 'shop.orders.api.router')`
    if (typeof found === 'string') {
      // The last dot separates the module from the name: `shop.orders.api.router` gives
      // `shop.orders.api` and `router`. A text without a dot leaves both empty, and then nothing
      // is mounted.
      const [, module = '', name = ''] = /^([\w.]+)\.(\w+)$/.exec(found) ?? []
      const imported = module && this.#modules.named(file, module)
      if (!imported) return
      found = run.force(run.member(imported, name))
    }
    // A program may pass the module instead of the router in it, so its member `router` is taken.
    // This also applies to a module that the text above named.
    if (found instanceof ModuleValue) found = run.force(run.member(found, 'router'))
    // A list has no router and so no default path. Its rows go into a group at the given path, or
    // directly at the path of `on` if there is none.
    if (found instanceof List) {
      this.#tables.add(run, run.routerOf(run.group(on, path ?? '')), found)
      return
    }
    // A class instead of an object is created without arguments, so that its constructor can add
    // its routes. The code of its first base stands for the call, or `NOWHERE` if it has no base.
    if (found instanceof ClassValue)
      found = run.construct(found, [], { file: found.scope.file, code: found.code.bases[0] ?? NOWHERE })
    // This may be another object than the given one: for `app.router`, it is `app` if that has a
    // router.
    const thing = routerThing(run, found)
    // Objects of library classes that aren't known as routers are skipped, even if they got a
    // router in some other way. Objects of the program's own classes are accepted.
    if (!thing || (thing.type instanceof Library && !isRouterClass(thing.type.name))) return
    // An object that a function got, and that has no router yet, says too little about its routes.
    // The function is noted as incomplete.
    if (thing.givenTo && !thing.router) run.incomplete.add(thing.givenTo)
    const inner = run.routerOf(thing)
    const to = run.routerOf(on)
    // The operator is `??` because an empty path is a decision of the program: `/people` replaces
    // a default of `/users`, and an empty path replaces it, too. Only a missing path leads to the
    // default, which is read now, so it must be set before the mount.
    to.mount(inner, path ?? this.#defaults.of(inner))
  }

  /**
   * Declares or calls a method that the program adds to Pyramid's configuration; returns false for others:
   * `config.add_directive('add_page', add_page)`, and then `config.add_page('/orders')`.
   */
  callDirective(run: Interpreter, on: Thing, name: string, given: readonly Given[], call: Call): boolean {
    // Returns true even if the name or the function can't be read, since the call is still a
    // declaration and no other method should handle it.
    if (name === 'add_directive') {
      const [key, fn] = given.map(({ value }) => run.force(value))
      if (typeof key === 'string' && fn instanceof FunctionValue) this.#directives.set(key, fn)
      return true
    }
    // Names of directives are the program's own and may be ordinary words, so they only count on
    // objects that have a router. Without one, the caller goes on with the usual methods.
    const fn = on.router && this.#directives.get(name)
    if (!fn) return false
    const outer = this.#directiveCall
    // If a directive calls another one, the outermost call stays, so that routes belong to the
    // place where the program uses the directive and not to a line inside it.
    this.#directiveCall ??= call
    try {
      // The function gets the configuration as its first argument, before those of the call:
      // `config.add_page('help', '/help/')` runs `add_page(config, 'help', '/help/')`.
      run.apply(fn, [{ value: on, code: call.code }, ...given], call)
    } finally {
      // Restores the value also when the function throws. Otherwise, later routes would belong to
      // a directive that has ended.
      this.#directiveCall = outer
    }
    return true
  }

  /** Calls a method of a router. */
  call(run: Interpreter, on: Thing, name: string, given: readonly Given[], call: Call): Value | undefined {
    // Reads a path by its position or by one of the names that libraries use for it. The result is
    // undefined both for a missing argument and for one that isn't a text, so callers that must
    // tell them apart use `prefixAt`.
    const pathAt = (position: number, names = 'path rule uri url prefix url_prefix uri_template route pattern') => {
      const found = argumentOf(given, names, position)
      const text = found && textFrom(run, found.value)
      return text === undefined ? undefined : this.#handlers.path(text, call)
    }
    // Separates a prefix that is missing or `None` from one that can't be read. The first gives
    // undefined, and `mount` uses the default. The second gives a text with an unknown part, so
    // that the default of the router doesn't wrongly take its place.
    const prefixAt = (position: number, names: string) => {
      const found = argumentOf(given, names, position)
      const isGiven = found !== undefined && run.force(found.value) !== null
      return pathAt(position, names) ?? (isGiven ? new Text([new Thing()]) : undefined)
    }
    // Must come before the test for decorators, which also accepts `route`. Here, the class comes
    // first: `api.route(OrderList, 'order_list', '/orders')`.
    if (name === 'route' && addJsonResource(run, this.#handlers, on, given, call)) return undefined
    if (DECORATES.test(name)) return this.#routeDecorator(run, on, name, given, call)
    switch (name) {
      case 'include_router':
      case 'register_blueprint':
      case 'blueprint':
      case 'add_namespace':
      case 'add_routes':
      case 'register_functions':
      case 'register_api':
      case 'register_api_view': {
        // The router is the first argument, or has one of these names.
        const value = argumentOf(given, 'router blueprint ns function_container api api_view', 0)?.value
        // Only `add_namespace` has the path as its second argument: `api.add_namespace(users,
        // '/people')`. The other methods must name it, so a second argument without a name isn't
        // taken for a prefix.
        if (value !== undefined)
          this.mount(run, on, value, prefixAt(name === 'add_namespace' ? 1 : -1, 'prefix url_prefix path'), call.file)
        return undefined
      }
      case 'mount':
      case 'add_router':
      case 'add_subapp': {
        // The order is the reverse of `include_router`: the path comes first, as in
        // `app.add_subapp('/api', api)`.
        const value = argumentOf(given, 'app router', 1)?.value
        if (value !== undefined) this.mount(run, on, value, prefixAt(0, 'path prefix'), call.file)
        return undefined
      }
      // Connexion: `app.add_api('openapi.yaml', base_path='/v1')`
      case 'add_api': {
        // This `name` is the file of the specification and hides the name of the method in this
        // case.
        const name = textFrom(run, argumentOf(given, 'specification', 0)?.value)
        // The slashes on both sides make whole names match: `shop.yaml` finds
        // `shop/openapi/shop.yaml` but not `shop/workshop.yaml`. If several files fit, the one
        // that was added first is taken.
        const [, router] = [...this.#specifications].find(([file]) => `/${file}`.endsWith(`/${name}`)) ?? []
        if (router) run.routerOf(on).mount(router, pathAt(-1, 'base_path') ?? this.#defaults.of(router))
        return undefined
      }
      case 'namespace': {
        // The type must be a library class that `isRouterClass` accepts, or `mount` would skip the
        // object.
        const made = new Thing(name, new Library('Namespace'))
        this.create(run, made, 'Namespace', given, call)
        // No path is given, so the default that `create` has just set applies:
        // `api.namespace('stock')` is mounted at `/stock`. The object is returned because the
        // program then uses it for decorators.
        this.mount(run, on, made, undefined, call.file)
        return made
      }
      case 'include': {
        const included = given[0] && run.force(given[0].value)
        // A text names a module as seen from the file of the call, so `.pages` in `shop/main.py`
        // can be found. Other values are used as they are.
        const module = typeof included === 'string' ? this.#modules.named(call.file, included) : included
        // A module is included through its function `includeme`. A function can also be passed
        // directly.
        const fn = module instanceof ModuleValue ? run.member(module, 'includeme') : module
        // The function gets a group below `route_prefix` instead of the object itself, so all
        // routes that it adds through this argument lie below the prefix.
        if (fn instanceof FunctionValue)
          run.invoke(fn, [{ value: run.group(on, pathAt(-1, 'route_prefix') ?? ''), code: call.code }], call)
        return undefined
      }
      // Wagtail's API has the same routes for all endpoints.
      case 'register_endpoint': {
        // For another object, the name is the program's own, so this only leaves the switch. The
        // pattern for names such as `register_endpoint` further below then handles it.
        if (!(on.type instanceof Library && on.type.name.endsWith('WagtailAPIRouter'))) break
        const path = pathAt(0)
        const handler = given[1]
        // An endpoint at `/pages` gets `/pages`, `/pages/:pk` and `/pages/find`. Without a path or
        // a handler, the list is empty and nothing is added.
        for (const below of path === undefined || !handler ? [] : ['', '/:pk', '/find'])
          run.addRoute(on, ['GET'], run.join([path!, below]), handler, call)
        return undefined
      }
      // Django Ninja Extra
      case 'register_controllers':
        for (const { value } of given) this.#tables.add(run, run.routerOf(on), value)
        return undefined
      case 'auto_discover_controllers':
        this.#tables.discoverInto(run.routerOf(on))
        return undefined
      case 'init_app': {
        const app = given[0] && run.force(given[0].value)
        // The API of a blueprint stays there: `api = Api(orders)`
        if (on.router?.mounts.length === 0 && app instanceof Thing && app.router) app.router.mount(on.router, '')
        return undefined
      }
      case 'add_url_rule': {
        // The second argument is the name of the endpoint, so the function is at position 2:
        // `app.add_url_rule('/orders', 'orders', show)`.
        const handler = argumentOf(given, 'view_func', 2)
        const path = pathAt(0)
        if (handler && path !== undefined)
          this.#handlers.addRoute(run, run.routerOf(on), methodsIn(run, given), path, handler, call)
        return undefined
      }
      case 'add_api_route':
      case 'add_websocket_route':
      case 'add_api_websocket_route': {
        const handler = argumentOf(given, 'endpoint route', 1)
        const path = pathAt(0)
        // A WebSocket route has no HTTP methods to read from the arguments.
        const methods = name === 'add_api_route' ? methodsIn(run, given) : ['WS']
        if (handler && path !== undefined) this.#handlers.addRoute(run, run.routerOf(on), methods, path, handler, call)
        return undefined
      }
      case 'register':
        // The result is passed on because programs call `register` on it again, for view sets
        // below another one.
        return this.#viewSets.register(run, on, given, call)
      case 'add_handlers':
        // The first argument is the pattern for the host, and the table of routes is the second.
        this.#tables.add(run, run.routerOf(on), given[1]?.value ?? null)
        return undefined
      default:
    }
    // These are names that a program may invent, such as `register_order_endpoint`. Names such as
    // `add_route` or `add_user_route` are left out, since `#added` reads them further below.
    if (/^(?:register|add)_(?:\w+_)?(?:endpoint|route|handler)$/.test(name) && !/^add_(?:\w*_)?route$/.test(name)) {
      const path = pathAt(0)
      // Only a function counts here, because with an invented name, other objects among the
      // arguments may be anything.
      const handler = given.slice(1).find(({ value }) => run.force(value) instanceof FunctionValue)
      // Looks at the code of the arguments instead of their values, because `Method.GET |
      // Method.POST` names the methods even if the library behind it isn't known. The first
      // argument that names a method decides.
      const methods = given
        .slice(1)
        .map(({ code }) => methodsNamed(code))
        .find((found) => found.length > 0)
      // The name alone proves little, so a plain path with a slash, a function and a method must
      // all be there.
      if (typeof path === 'string' && path.startsWith('/') && handler && methods)
        this.#handlers.addRoute(run, run.routerOf(on), methods, path, handler, call)
      return undefined
    }
    if (/^add_\w*resource$/.test(name)) {
      // The handler comes first, and all further arguments without a name are paths:
      // `api.add_resource(Items, '/items', '/items/<int:id>')` adds two routes.
      const [handler, ...paths] = given.filter((each) => each.name === undefined)
      // aiohttp: `app.router.add_resource('/orders').add_route('GET', list)`
      const only = handler && paths.length === 0 ? run.force(handler.value) : undefined
      // With a text alone, the result is a group at this path, so the next call in the chain adds
      // its handler there.
      if (isText(only) && mayBePath(on, only)) return run.group(on, this.#handlers.path(only, call))
      for (const { value } of paths) {
        const path = textFrom(run, value)
        // Other objects have resources, too: `permissions.add_resource(order.id, 'order')`
        if (handler && path !== undefined && mayBePath(on, path))
          this.#handlers.addRoute(run, run.routerOf(on), undefined, this.#handlers.path(path, call), handler, call)
      }
      return undefined
    }
    if (/^add_(?:get|post|put|patch|delete|head|options|view|\w*route)$/.test(name))
      this.#added(run, on, name, given, call)
    return undefined
  }

  /** Path and handler come in either order, and aiohttp's method before them. */
  #added(run: Interpreter, on: Thing, name: string, given: readonly Given[], call: Call): void {
    // Other named arguments are left out here, or an object in `suffix` or `methods` could be
    // taken for the handler.
    const all = given.filter(
      (each) => each.name === undefined || /^(?:handler|path|uri|resource|endpoint)$/.test(each.name),
    )
    const values = all.map(({ value }) => run.force(value))
    // aiohttp: `app.router.add_route('GET', path, list)`
    const hasMethod = isMethod(values[0] ?? null) && values.length > 2
    // Normally only real texts can be paths. After a method, the second argument must be the path,
    // so `textFrom` may also read it from another kind of value.
    const texts = values.map((value, index) =>
      isText(value) ? value : hasMethod && index === 1 ? textFrom(run, value) : undefined,
    )
    // A plain text needs the start of a path or must be empty, which tells `/orders` from a method
    // or a name. A text with unknown parts is accepted.
    const isPath = (text: PathText | undefined) =>
      text !== undefined && (typeof text !== 'string' || /^[/{<]|^$/.test(text))
    const at = texts.findIndex(isPath)
    // The first value that could answer requests. Texts, `None`, flags and the path itself can't.
    const handler = all.find((_, index) => {
      const value = values[index]!
      return index !== at && !isText(value) && value !== null && typeof value !== 'boolean'
    })
    const view = argumentOf(given, 'view', 0)
    // The caller knows whether this is Pyramid, whose views need no path.
    if (name === 'add_view' && view && !on.type && on.givenTo) run.incomplete.add(on.givenTo)
    // The full name of the class is checked, because other libraries have a method `add_view` with
    // a different meaning.
    const isPyramid = on.type instanceof Library && /^pyramid\..*Configurator$/.test(on.type.name)
    // The route is known by its name or not at all, so no path is read here. The named views
    // connect the view with its route.
    if (name === 'add_view' && ((view && isPyramid) || argumentOf(given, 'route_name'))) {
      // A view may only have a template.
      this.#namedViews.add(run, given, view ?? { value: null, code: call.code }, call, this.#directiveCall)
      return
    }
    const pattern = argumentOf(given, 'pattern', 1)
    // Two texts and no handler mean Pyramid's `config.add_route('order', '/orders/{id}')`. The
    // route is added for all methods and without a handler but keeps its name, by which views
    // refer to it.
    if (name === 'add_route' && !handler && pattern) {
      const route = textFrom(run, argumentOf(given, 'name', 0)?.value)
      const path = textFrom(run, pattern.value)
      if (route !== undefined && path !== undefined)
        addTo(run.addRoute(on, ['ALL'], this.#handlers.path(path, call), undefined, this.#directiveCall ?? call), {
          name: route,
        })
      return
    }
    const [first] = texts
    // After `add_resource('/files/{name}')`, the call `add_route('DELETE', remove)` has no path.
    // The empty path then means that of the group.
    const path = at === -1 && first !== undefined && isMethod(first) ? '' : texts[at]
    // `super().add_view(request, form_url)` in Django's admin pages
    const isOwn = on.type instanceof ClassValue && !on.router
    // An own class without a router may have such a method for another purpose, so an empty path
    // isn't enough there.
    if (path === undefined || !handler || (isOwn && !path)) return
    const [, verb = ''] = /^add_(\w+)$/.exec(name) ?? []
    // The text directly before the path may be the method. If the path is missing, the first text
    // is the method.
    const before = at > 0 ? texts[at - 1] : path === '' && at === -1 ? first : undefined
    // The name of the method decides first: `add_get` gives `GET`. Then comes a text before the
    // path, where `*` means all methods: `add_route('*', '/orders', list)` gives `ALL`. Otherwise,
    // the named arguments are read, as for `methods=['POST']`.
    const methods = VERB.test(verb)
      ? [verb.toUpperCase()]
      : typeof before === 'string'
        ? [before === '*' ? 'ALL' : before.toUpperCase()]
        : methodsIn(run, given)
    // Falcon: `app.add_route('/orders/{id}', orders, suffix='one')` for `on_get_one`
    const suffix = valueGiven(run, given, 'suffix')
    const named = run.force(handler.value)
    // Falcon also calls the functions of a module.
    if (named instanceof ModuleValue) {
      // Each function becomes a route of its own: a module with `on_get` and `on_delete` at
      // `/shops` gives `GET /shops` and `DELETE /shops`. With the suffix `one`, only names such as
      // `on_get_one` count.
      for (const verb of ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']) {
        const fn = named.member(typeof suffix === 'string' ? `on_${verb}_${suffix}` : `on_${verb}`)
        const value = fn === undefined ? fn : run.force(fn)
        // The function replaces the module as the value, while the rest of the argument stays the
        // same.
        const own = value instanceof FunctionValue ? { ...handler, value } : undefined
        if (own)
          this.#handlers.addRoute(
            run,
            run.routerOf(on),
            [verb.toUpperCase()],
            this.#handlers.path(path, call),
            own,
            call,
          )
      }
      return
    }
    const type = typeof suffix === 'string' ? typeOf(named) : undefined
    // With a suffix, only the matching methods of the class answer: for `one`, the pattern finds
    // `get` in `on_get_one` and skips `on_post`. The suffix is quoted because it becomes part of a
    // regular expression.
    const value = type
      ? handlerWith(this.#handlers, type, new RegExp(`^on_(\\w+)_${quoted(`${suffix}`)}$`))
      : handler.value
    const answers = { ...handler, value }
    this.#handlers.addRoute(run, run.routerOf(on), methods, this.#handlers.path(path, call), answers, call)
  }

  /**
   * Adds the route at once if the call contains the function, and else returns a decorator that
   * waits for it. The result is undefined when the call doesn't look like a route, so
   * `session.get(...)` on an unknown object only counts if its path has the right start and a
   * handler follows.
   */
  #routeDecorator(run: Interpreter, on: Thing, name: string, given: readonly Given[], call: Call): Value | undefined {
    // Collects the texts that may be paths, in their order. Named arguments only count if their
    // name stands for a path, so a text in `description` isn't one. Values that aren't texts are
    // left out, so positions here differ from those in `given`.
    const texts = given.flatMap((each, at) => {
      // Flask calls the name of a route "endpoint", too: `@app.route('/orders', endpoint='list')`
      const isNamed =
        each.name !== undefined &&
        !(at === 0 ? /^(?:path|rule|uri|url|route|endpoint)$/ : /^(?:path|rule|uri|url|route)$/).test(each.name)
      const text = isNamed ? undefined : textFrom(run, each.value)
      return text === undefined ? [] : [text]
    })
    // Bottle takes the function in the same call: `app.route('/bottles/<id:int>', 'PUT', save)`.
    const functions = given.filter((each) => each.name === undefined && each.value instanceof FunctionValue)
    // `@orders.get()` in Cornice
    if (texts.length === 0 && ofLibrary(on, 'cornice')) texts.push('')
    const [first] = texts
    // Slack apps have an `options` method, too, but it gets an id.
    if (first === undefined || (name === 'options' && typeof first === 'string' && !first.includes('/')))
      return undefined
    // An unknown object may be a dictionary of functions.
    if (!mayBePath(on, first)) return undefined
    const [, second] = texts
    // Django Ninja's `api_operation` has the list of methods as its first argument and the path
    // after it.
    const listed = name === 'api_operation' ? textsIn(run, given[0]?.value) : []
    // The first source that fits wins: the name for WebSockets, then a method as the second text,
    // the list of `api_operation`, a name such as `post`, and at last the argument `methods`. If
    // nothing names a method, undefined leaves the choice to the handlers, except where the name
    // or Azure Functions mean all methods.
    const methods = /^(?:websocket|ws)/.test(name)
      ? ['WS']
      : second !== undefined && isMethod(second)
        ? [`${second}`]
        : listed.length > 0
          ? listed
          : VERB.test(name)
            ? [name.toUpperCase()]
            : (methodsIn(run, given) ??
              (name === 'all' || name === 'any' || ofLibrary(on, 'azure') ? ['ALL'] : undefined))
    // A route of Sanic can have a version of its own, which is put before its path. The version of
    // its blueprint is already in the prefix from `create`.
    const pathOf = (text: PathText) => run.join([versionIn(run, on, given), this.#handlers.path(text, call)])
    const add = (handler: Given, at: Call) => {
      const { value } = handler
      // A decorator of the same name may stand on a class that answers no requests. Such a class
      // gets no route.
      if (value instanceof ClassValue && !handlesRequests(value)) return
      // A class gets a route for each text. A function only gets the first one, since a later text
      // may be its method or a name.
      const paths = value instanceof ClassValue ? texts : [first]
      for (const path of paths) this.#handlers.addRoute(run, run.routerOf(on), methods, pathOf(path), handler, at)
    }
    // The last function is the handler. It must come with another argument, because a function
    // alone is what a decorator gets.
    if (functions.length > 0 && given.length > 1) {
      add(functions.at(-1)!, call)
      return undefined
    }
    // The route belongs to this call, which has the path, and not to the later call that hands
    // over the handler.
    return this.#functions.decorator((handler) => add(handler, call), name)
  }
}

/**
 * The dot ends the name of the package, so `sanic.Blueprint` belongs to `sanic`, but a class of
 * `sanic_ext` doesn't.
 */
const ofLibrary = ({ type }: Thing, name: string): boolean =>
  type instanceof Library && type.name.startsWith(`${name}.`)

/** Returns the start of the paths in a version of Sanic's routes: `Blueprint('orders', version=1)`. */
function versionIn(run: Interpreter, on: Thing, given: readonly Given[]): PathText {
  // Only Sanic puts the version into paths. Elsewhere, `version` may just describe an API, and
  // reading it would add a wrong prefix.
  const version = ofLibrary(on, 'sanic') ? textFrom(run, argumentOf(given, 'version')?.value) : undefined
  return version === undefined ? '' : run.join(['/v', version])
}

/** Whether a text that an object gets may be the path of a route. Only routers accept paths without a slash. */
function mayBePath(on: Thing, text: PathText): boolean {
  // If the text starts with an unknown part, that part isn't a string and the text is accepted,
  // because its start may well be a slash.
  const start = typeof text === 'string' ? text : text.parts[0]
  const isRouter = !!on.router || (on.type instanceof Library && isRouterClass(on.type.name))
  return isRouter || typeof start !== 'string' || /^[/<{]|^$/.test(start)
}

/** Returns the HTTP methods in `Method.GET | Method.POST`. */
function methodsNamed(code: Expression): string[] {
  // The operator `|` is a call of a function with this name, so both sides are read in turn:
  // `Method.GET | Method.POST` gives `GET` and `POST`, also for longer chains.
  if (code.is === 'call' && code.callee.is === 'name' && code.callee.name === '|')
    return code.given.flatMap(({ value }) => methodsNamed(value))
  if (code.is === 'list') return code.items.flatMap(methodsNamed)
  // `Method.all()`
  if (code.is === 'call' && code.callee.is === 'member' && code.callee.name === 'all') return ['ALL']
  // Only the last part of `Method.GET` counts, so the name of the enumeration doesn't matter. A
  // constant such as `'POST'` works as well, and anything that isn't a method gives an empty list.
  const name = code.is === 'constant' ? code.value : code.is === 'member' ? code.name : undefined
  return name !== undefined && isMethod(name) ? [`${name}`] : []
}

/**
 * Stands for the code of a call that `mount` makes up for a class without bases, where the program
 * has no place to point to.
 */
const NOWHERE = { is: 'other', parts: [], from: 0, to: 0 } as const
