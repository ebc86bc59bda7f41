/*
 * Holds a table of name patterns with functions that act out calls of library functions and
 * classes, and returns one function that picks the entry for a call by the callee's full name.
 * Some entries change the shared routers, tables or modules at once. Others return a row, whose
 * callback adds routes when a router is supplied, or a decorator, which adds them when it gets its
 * handler. Names without an entry either create a router, if they look like a router class, or
 * pass on a router among their arguments.
 */
import { keeping } from '../../../../common/once.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { originOf } from '../../program/origins.ts'
import {
  ClassValue,
  FunctionValue,
  itemsIn,
  type Library,
  List,
  type PathText,
  Router,
  Thing,
  type Value,
} from '../../program/values.ts'
import { ADMIN_CLASS, type AdminPages } from './admin-pages.ts'
import { REGISTERS_MODEL } from './admin-site.ts'
import { argumentOf, textFrom, valueGiven } from './arguments.ts'
import type { ClassRouters } from './class-routers.ts'
import { type Handlers, methodsIn } from './handlers.ts'
import type { PythonModules } from './modules.ts'
import { handlerWith } from './named-methods.ts'
import type { NamedViews } from './named-views.ts'
import { patternPath } from './paths.ts'
import type { ReturnedFunctions } from './returned-functions.ts'
import type { RouterMethods } from './router-methods.ts'
import { isRouterClass } from './routers.ts'
import { TABLES, type Tables } from './tables.ts'
import { versionedPath } from './versions.ts'
import { familyOf, typeOf } from './views.ts'

/** A call of a function or a class. */
interface LibraryCall {
  run: Interpreter
  callee: Library
  /** The last part of its name. */
  kind: string
  given: readonly Given[]
  call: Call
}

type LibraryFunction = (call: LibraryCall) => Value | undefined

/** The parts of a program that libraries change. */
interface Parts {
  adminPages: AdminPages
  classRouters: ClassRouters
  functions: ReturnedFunctions
  handlers: Handlers
  modules: PythonModules
  namedViews: NamedViews
  routers: RouterMethods
  tables: Tables
}

/**
 * Keeps the positional arguments in their order and drops named ones, which are options and not
 * entries: `i18n_patterns(a, b, prefix_default_language=False)` gives `[a, b]`.
 */
const entriesIn = (given: readonly Given[]) =>
  new List(given.flatMap(({ name, value }) => (name === undefined ? [value] : [])))

/** Returns the path with which Django selects a language. Its default may need none. */
const languageIn = (run: Interpreter, given: readonly Given[]) =>
  valueGiven(run, given, 'prefix_default_language') === false ? '' : '/:lang'

/** Matches the decorators that add the routes of functions to an application without naming it. */
const APPLICATION = /^(?:bottle|blacksheep|nicegui)/

/** Returns a function that calls the functions and classes of libraries. */
export function libraryFunctions(parts: Parts): LibraryFunction {
  const { adminPages, classRouters, functions, handlers, modules, namedViews, routers, tables } = parts
  // A path that is missing or can't be read becomes an empty one, so callers needn't handle
  // undefined.
  const pathIn = ({ run, given, call }: LibraryCall, names: string, position?: number) =>
    handlers.path(textFrom(run, argumentOf(given, names, position)?.value) ?? '', call)
  const siteOf = ({ run, call }: LibraryCall, { value }: Given) => run.siteOf(originOf(run.force(value)), call)
  // `as` makes the router behave like another class, while the thing keeps the name and type of
  // the one that was called: `VersionedFastAPI` is created as `FastAPI`.
  const createRouter = ({ run, callee, kind, given, call }: LibraryCall, as = kind) => {
    const made = new Thing(kind, callee)
    routers.create(run, made, as, given, call)
    return made
  }

  // The entries are only resolved when the row gets its router. The file of the call is kept for
  // that moment, because names of modules are looked up from there. Entries that can't be resolved
  // mount nothing.
  const includedRow = (run: Interpreter, path: PathText, entries: Value, kind: string, { file }: Call) =>
    tables.row((router) => {
      const inner = tables.include(run, entries, file)
      if (inner) router.mount(inner, path)
    }, kind)

  /** The first entry whose pattern matches the name counts. */
  const all: readonly (readonly [names: RegExp, LibraryFunction])[] = [
    // `include('shop.orders.urls')`
    [
      /(?:^|\.)include$/,
      ({ run, callee, given: [first], call }) => {
        // Without a router for these URLs, the result is the library function itself, a value that
        // has no router.
        const router = first && tables.include(run, first.value, call.file)
        if (!router) return callee
        const made = new Thing('include')
        made.router = router
        return made
      },
    ],
    // `path('orders/', views.list)`
    [TABLES, ({ run, callee, given, call }) => tables.path(run, callee.name, given, call)],
    [/^django\.(?:\w+\.)*static$/, () => new List([])],
    // Before Django 1.10: `patterns('shop.views', url(r'^orders/$', orders))`
    [/(?:^|\.)patterns$/, ({ given }) => new List(given.slice(1).map(({ value }) => value))],
    [/(?:^|\.)format_suffix_patterns$/, ({ given }) => entriesIn(given)],
    [
      /(?:^|\.)i18n_patterns$/,
      ({ run, kind, given, call }) => {
        // If the default language needs no prefix, the entries are returned as they are and keep
        // their plain paths. Otherwise a single row holds them all under `/:lang`.
        const entries = entriesIn(given)
        const path = languageIn(run, given)
        return path ? new List([includedRow(run, path, entries, kind, call)]) : entries
      },
    ],
    // `URLResolver(LocalePrefixPattern(), [path('orders/', list)])`
    [
      /^django\.urls\.(?:\w+\.)*URLResolver$/,
      ({ run, kind, given, call }) => {
        // The pattern is an object that was made earlier, so its own arguments are read from the
        // call that made it. In `URLResolver(LocalePrefixPattern(prefix_default_language=False),
        // …)` the option is found there.
        const pattern = valueGiven(run, given, 'pattern', 0)
        const { type = undefined, madeBy = undefined } = pattern instanceof Thing ? pattern : {}
        const made = (madeBy?.given ?? []) as readonly Given[]
        // The class of the pattern may come from the library, where its name is tested, or from
        // the program, where its bases are.
        const isLanguage = /LocalePrefixPattern/.test(
          type instanceof ClassValue ? familyOf(type).bases : (type?.name ?? ''),
        )
        // For other patterns, the first argument is the path. It is converted by `patternPath` in
        // place of the usual `templatePath`.
        const path = isLanguage
          ? languageIn(run, made)
          : handlers.path(textFrom(run, made[0]?.value) ?? '', call, patternPath)
        return includedRow(run, path, argumentOf(given, 'urlconf_name', 1)?.value ?? null, kind, call)
      },
    ],
    // `path(_('orders/'), list)`, `path(pgettext_lazy('address', 'orders/'), list)`
    [/(?:^|\.)(?:u?gettext(?:_lazy)?|lazy_gettext)$/, ({ given }) => given[0]?.value],
    [/(?:^|\.)pgettext(?:_lazy)?$/, ({ given }) => given[1]?.value],
    // The table of a router's class in Django REST framework
    [/^rest_framework\.routers\.\w*Route$/, () => undefined],
    // `Route('/orders', list)`
    [
      /(?:^|\.)(?:API|WebSocket)?Route$/,
      (call) => {
        const { run, kind, given } = call
        const path = pathIn(call, 'path', 0)
        const handler = argumentOf(given, 'endpoint', 1)
        // Undefined methods are passed on as they are: `addRoute` then chooses `ALL` for a class
        // and `GET` for a function.
        const methods = kind === 'WebSocketRoute' ? ['WS'] : methodsIn(run, given)
        if (!handler) return undefined
        // The place is determined here, at the call, since the row's callback runs later and for a
        // router that this call doesn't know.
        const site = siteOf(call, handler)
        return tables.row((router) => handlers.addRoute(run, router, methods, path, handler, site), kind)
      },
    ],
    // `Mount('/orders', routes=[…])`; in Esmerald, `Include('/orders', routes=[…])` and `Gateway('/orders', handler=list)`
    [
      /(?:^|\.)Mount$|^(?:esmerald|ravyn)\.(?:\w+\.)*(?:Include|Gateway)$/,
      (call) => {
        const path = pathIn(call, 'path', 0)
        // One argument under three names: an application, a list of routes or a single handler.
        const inner = argumentOf(call.given, 'app routes handler', 1)?.value ?? null
        return tables.row((router) => {
          // `mount` expects a thing with a router, but the row only supplies the router, so a
          // thing is put around it.
          const on = new Thing()
          on.router = router
          // A `Gateway` has one handler, which is wrapped in a list so that it is mounted like a
          // list of routes with one entry.
          routers.mount(call.run, on, call.kind === 'Gateway' ? new List([inner]) : inner, path, call.call.file)
        }, call.kind)
      },
    ],
    [
      /(?:^|\.)(?:import_module|__import__)$/,
      ({ run, given: [first], call }) => {
        const name = textFrom(run, first?.value)
        const module = typeof name === 'string' ? modules.named(call.file, name) : undefined
        // A module that isn't part of the program becomes a thing with the module's name, so that
        // code using it can go on.
        return module ?? new Thing(typeof name === 'string' ? name : '')
      },
    ],
    // Django: `autodiscover_modules('api')`
    [
      /(?:^|\.)autodiscover_modules$/,
      ({ run, given }) => {
        for (const { name, value } of given) {
          // Named arguments are options such as `register_to`, not modules to load.
          const module = name === undefined ? run.force(value) : undefined
          if (typeof module === 'string') modules.loadAll(module)
        }
        return undefined
      },
    ],
    [
      /^sys\.path\.(?:insert|append)$/,
      ({ run, given }) => {
        // The folder is the last argument of both functions: `insert(0, folder)` and
        // `append(folder)`.
        const folder = textFrom(run, given.at(-1)?.value)
        if (typeof folder === 'string') modules.addFolder(folder)
        return undefined
      },
    ],
    // Pyramid calls the function when it scans the module.
    [
      /^venusian\.attach$/,
      ({ run, given: [wrapped, callback], call }) => {
        // The callback runs at once and not during a later scan. Venusian calls it with a context,
        // a name and the decorated object, so the object has to be third.
        const fn = callback && run.force(callback.value)
        if (!wrapped || !(fn instanceof FunctionValue)) return undefined
        const context = { value: new Thing('context'), code: call.code }
        run.apply(fn, [context, { value: '', code: call.code }, wrapped], call)
        return new Thing('info')
      },
    ],
    [
      /(?:^|\.)partial$/,
      ({ run, kind, given: [first, ...others] }) =>
        functions.create(kind, (more, at) => (first ? run.invoke(first.value, [...others, ...more], at) : null)),
    ],
    // `web.get('/orders', list)`, `web.route('GET', '/orders', list)`
    [
      /^aiohttp\.web\.(?:get|post|put|patch|delete|head|options|view|route)$/,
      (call) => {
        const { run, kind, given } = call
        // `route` has the HTTP method as its first argument, which moves the path and the handler
        // back by one. The other functions carry it in their names: `web.get('/orders', list)`
        // becomes `get`, `'/orders'`, `list`.
        const [method, path, handler] =
          kind === 'route' ? [textFrom(run, given[0]?.value), given[1], given[2]] : [kind, ...given]
        if (!path || !handler) return undefined
        // `*` and a method that can't be read both become `ALL`. For `view` the choice is left to
        // `addRoute`.
        const methods =
          kind === 'view' ? undefined : [typeof method === 'string' && method !== '*' ? method.toUpperCase() : 'ALL']
        const text = handlers.path(textFrom(run, path.value) ?? '', call.call)
        const site = siteOf(call, handler)
        return tables.row((router) => handlers.addRoute(run, router, methods, text, handler, site), kind)
      },
    ],
    // `@admin.register(Order)`, `admin.site.register(Order, OrderAdmin)`
    [
      REGISTERS_MODEL,
      ({ run, callee, kind, given }) => {
        const models = given.flatMap(({ name, value }) => (name === undefined ? value : []))
        // As a decorator, the call names just the models, and the admin class arrives when the
        // decorator is applied.
        if (!callee.name.endsWith('.site.register'))
          return functions.decorator((type) => tables.adminSite.register(run, models, type.value), kind)
        const type = valueGiven(run, given, 'admin_class', 1)
        // In `register(Order, OrderAdmin)` the admin class is positional and thus also in
        // `models`, so only the first is a model. Several models in a list are still one argument.
        // Without an admin class nothing is registered here.
        if (type !== undefined) tables.adminSite.register(run, models.slice(0, 1), type)
        return undefined
      },
    ],
    // `Admin(app, index_view=Home())`
    [ADMIN_CLASS, ({ run, callee, given }) => adminPages.create(run, callee, given)],
    // web.py: `web.application(('/orders', 'Orders'), globals())`
    [
      /^web\.application$/,
      ({ run, callee, kind, given: [first], call }) => {
        const made = new Thing(kind, callee)
        const table = first && run.force(first.value)
        // The table is a flat sequence in which paths and handlers take turns, so the example
        // above has one pair.
        if (table instanceof List) tables.addPairs(run, run.routerOf(made), table, call)
        return made
      },
    ],
    // `VersionedFastAPI(app, prefix_format='/v{major}')`
    [
      /(?:^|\.)VersionedFastAPI$/,
      (call) => {
        // The result is a new application, with the given one mounted under the version's path. If
        // `prefix_format` is missing, `/v{major}_{minor}` applies; if it isn't a known text,
        // nothing is mounted.
        const made = createRouter(call, 'FastAPI')
        const [app] = call.given
        const format = valueGiven(call.run, call.given, 'prefix_format') ?? '/v{major}_{minor}'
        if (app && typeof format === 'string')
          routers.mount(call.run, made, app.value, versionedPath(format), call.call.file)
        return made
      },
    ],
    // `@api_controller('/orders')`
    [
      /^ninja_extra\.(?:\w+\.)*api_controller$/,
      (call) => {
        const path = pathIn(call, 'prefix_or_class', 0)
        // The path belongs to the class and not to single routes. Decorators of methods put their
        // routes into the class's router, and the path applies to that router.
        return functions.decorator(({ value }) => {
          if (value instanceof ClassValue) classRouters.setPath(value, path)
        }, call.kind)
      },
    ],
    // `@get('/orders')` above functions and methods
    [
      /^(?:bottle|litestar|starlite|esmerald|ravyn|blacksheep|nicegui\.app)\.(?:\w+\.)*(?:get|post|put|patch|delete|route|websocket(?:_listener)?)$/,
      bareDecorator,
    ],
    [/^ninja_extra\.(?:\w+\.)*(?:http_|route\.)(?:get|post|put|patch|delete)$/, bareDecorator],
    [/^flask_(?:admin|appbuilder)\.(?:\w+\.)?expose$|^nicegui\.ui\.page$/, bareDecorator],
    // Frappe calls functions by their full names: `@frappe.whitelist(methods=['POST'])`
    [
      /^frappe\.whitelist$/,
      ({ run, kind, given }) =>
        functions.decorator((handler, at) => {
          const fn = handlers.namedIn(run, handler.value)
          // Functions inside other scopes have no full name that Frappe could call, so they are
          // skipped.
          if (!(fn instanceof FunctionValue) || fn.scope.outer) return
          // A function `ping` in the module `shop.api` gets `/api/method/shop.api.ping`. This path
          // is complete, so the route goes to a router of its own without a prefix.
          const path = `/api/method/${modules.fullName(fn.scope.file)}.${fn.code.name}`
          handlers.addRoute(run, new Router(), methodsIn(run, given) ?? ['ALL'], path, handler, at)
        }, kind),
    ],
    // Sanic: `Blueprint.group(orders, users, url_prefix='/api')`
    [
      /Blueprint\.group$/,
      (call) => {
        const group = new Thing(call.kind)
        // The group owns a router with the common prefix, and each positional argument is added to
        // it in order. Named arguments are options.
        group.router = new Router(undefined, pathIn(call, 'url_prefix'), group)
        for (const { name, value } of call.given) if (name === undefined) tables.add(call.run, group.router, value)
        return group
      },
    ],
    // `@view_config(route_name='order')`
    [
      /(?:^|\.)view_config$/,
      ({ run, kind, given }) => functions.decorator((handler, at) => namedViews.add(run, given, handler, at), kind),
    ],
    [/(?:^|\.)view_defaults$/, ({ kind }) => functions.decorator(() => {}, kind)],
    // `Service(name='orders', path='/orders')` in Cornice, `APIView(url_prefix='/orders')` in Flask-OpenAPI3
    [/^cornice\.(?:\w+\.)*Service$|^flask_openapi3\.(?:\w+\.)*APIView$/, (call) => createRouter(call, 'Router')],
    // `@resource(collection_path='/orders', path='/orders/{id}')`
    [
      /^cornice\.(?:\w+\.)*resource$/,
      (call) => {
        // One class serves two paths, told apart by the names of its methods: `get` handles
        // `path`, `collection_get` handles `collection_path`. The group in each pattern captures
        // the verb, which is `get` in both cases.
        const paths = [
          [pathIn(call, 'path'), /^(get|post|put|patch|delete)$/],
          [pathIn(call, 'collection_path'), /^collection_(\w+)$/],
        ] as const
        return functions.decorator((handler, at) => {
          const type = typeOf(handler.value)
          // A path that wasn't given is empty and gets no route. Each of the others gets its own
          // handler, made from the methods that match its pattern.
          for (const [path, names] of type ? paths : [])
            if (path !== '') {
              const value = handlerWith(handlers, type!, names)
              handlers.addRoute(call.run, new Router(), undefined, path, { ...handler, value }, at)
            }
        }, call.kind)
      },
    ],
    // `cherrypy.tree.mount(Orders(), '/orders')`
    [
      /^cherrypy\.(?:tree\.mount|quickstart)$/,
      ({ run, given }) => {
        const type = given[0] && typeOf(run.force(given[0].value))
        // The class has to be declared before its router is read, because the decorators of its
        // methods put the routes there.
        type?.declare()
        const own = type && classRouters.get(type)
        // Without routes of its own, the class mounts nothing. `quickstart(Orders())` has no
        // `script_name` and mounts at the root.
        if (own) new Router().mount(own, textFrom(run, argumentOf(given, 'script_name', 1)?.value) ?? '')
        return undefined
      },
    ],
  ]
  // The choice depends on the full name alone, so it can be kept for each name. Since the first
  // match wins, special entries must stand above general ones: `rest_framework.routers.Route`
  // would otherwise be handled like the `Route` that adds a handler.
  const functionNamed = keeping(
    (name) => all.find(([names]) => names.test(name))?.[1] ?? (isRouterClass(name) ? createRouter : routerGiven),
  )
  return (call) => functionNamed(call.callee.name)(call)

  function bareDecorator({ run, callee: { name }, kind, given, call }: LibraryCall): Thing {
    // Names such as `http_get` or `get` contain the method themselves. For `route`, `expose` and
    // `page` it comes from the arguments, or else from the library: `GET` for Bottle, Flask
    // extensions and NiceGUI, `ALL` for the rest.
    const methods = kind.startsWith('websocket')
      ? ['WS']
      : /^(?:route|expose|page)$/.test(kind)
        ? (methodsIn(run, given) ?? [/^(?:bottle|flask|nicegui)/.test(name) ? 'GET' : 'ALL'])
        : [kind.replace('http_', '').toUpperCase()]
    const written = valueGiven(run, given, 'path url', 0) ?? ''
    // One decorator may list several paths, and each becomes a route with the same methods and
    // handler.
    const paths = itemsIn(written).map((each) => handlers.path(textFrom(run, each) ?? '', call))
    return functions.decorator((handler, at) => {
      const scope = handler.value instanceof FunctionValue ? handler.value.scope : undefined
      // Three cases decide where the route goes. A method adds it to the router of its class. A
      // plain function gets a router of its own, which can be mounted where the program lists the
      // function. Libraries in `APPLICATION` serve the function without such a list, so its route
      // goes to a new router without a prefix.
      const type = scope?.declares
      const isOwn = !type && handler.value instanceof FunctionValue && !APPLICATION.test(name)
      const router = type
        ? classRouters.declaredIn(scope)
        : isOwn
          ? classRouters.create(handler.value as FunctionValue)
          : new Router()
      const resource = scope?.own('resource_name')
      // The first name that the class body sets wins. `resource_name = 'orders'` alone gives
      // `/api/v1/orders`, which is then put before the path of each method.
      const written = scope?.own('path') ?? scope?.own('route_base') ?? (resource && run.join(['/api/v1/', resource]))
      const above = type ? handlers.path(textFrom(run, written) ?? '', call) : ''
      for (const path of paths) handlers.addRoute(run, router, methods, run.join([above, '/', path]), handler, at)
    }, kind)
  }
}

/** Middleware, and functions that only change a router, return it: `app = ProxyMiddleware(app)` */
const routerGiven: LibraryFunction = ({ kind, given }) =>
  /^[a-z]|Middleware$|^\w*[AW]SGI/.test(kind)
    ? given.map(({ value }) => value).findLast((value) => value instanceof Thing && value.router)
    : undefined
