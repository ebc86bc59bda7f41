import type { Folders } from '../../program/folders.ts'
import type { Call, Given, Interpreter, Language } from '../../program/language.ts'
import { asDefault } from '../../program/operations.ts'
import { originOf } from '../../program/origins.ts'
import type { FoundRoute } from '../../program/routes.ts'
import {
  ClassValue,
  FunctionValue,
  isText,
  itemsIn,
  Library,
  List,
  Router,
  recordOf,
  type Scope,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import { AdminPages, isAdminClass } from './admin-pages.ts'
import { argumentOf, converted, madeBy, nameOf, textFrom, textsIn, valueGiven } from './arguments.ts'
import { ClassRouters } from './class-routers.ts'
import { addTo, Handlers, methodsIn, type PythonRoute } from './handlers.ts'
import { callInspection } from './inspection.ts'
import type { PythonModules } from './modules.ts'
import { NamedViews } from './named-views.ts'
import { ReturnedFunctions } from './returned-functions.ts'
import { belongsToRouter, isRouterMethod, RouterMethods } from './router-methods.ts'
import { DefaultPaths, isOther, isRouterClass, routerThing } from './routers.ts'
import type { Setting, Settings } from './settings.ts'
import { BUILT_IN, callDictionary, callList, callStandard, callText, textMember } from './standard.ts'
import { TABLES, Tables } from './tables.ts'
import { familyOf, typeOf } from './views.ts'

/** A list or a dictionary may contain routes. */
const CHANGES = /^(?:append|extend|insert|update|setdefault)$/

const ENVIRONMENT = /^(?:environ\.\w*Env|environs\.Env|starlette\.config\.Config|decouple\.\w*Config)$/
const SETTING = /(?:settings|config|os\.environ)\.[A-Z]\w*$/

/** Matches the decorators for functions and methods that libraries export: `@get('/orders')`. */
const DECORATORS = new RegExp(
  [
    String.raw`^(?:bottle|litestar|starlite|blacksheep|nicegui\.app)\.(?:\w+\.)*(?:get|post|put|patch|delete|route|websocket(?:_listener)?)$`,
    String.raw`^ninja_extra\.(?:\w+\.)*(?:http_|route\.)(?:get|post|put|patch|delete)$`,
    String.raw`^flask_(?:admin|appbuilder)\.(?:\w+\.)?expose$`,
    String.raw`^nicegui\.ui\.page$`,
  ].join('|'),
)
/** Matches those that add the routes of functions to an application without naming it. */
const APPLICATION = /^(?:bottle|blacksheep|nicegui)/

/** Says what the functions, classes and decorators of libraries do with routes. */
export class PythonLibraries implements Language {
  readonly constructorName = '__init__'
  readonly selfName = 'self'
  readonly hasFunctionScopes = true
  readonly mayAddRoutes: Language['mayAddRoutes']
  readonly declaresRoutes: (type: ClassValue) => boolean
  readonly #folders: Folders
  readonly #settingNamed: Settings['find']
  readonly #functions = new ReturnedFunctions()
  readonly #handlers: Handlers
  readonly #defaults = new DefaultPaths()
  readonly #classRouters = new ClassRouters()
  readonly #adminPages = new AdminPages(this.#classRouters)
  readonly #namedViews = new NamedViews()
  #tables!: Tables
  #routers!: RouterMethods
  #modules!: PythonModules

  /** `settingNamed` finds the value of a setting for the code in a file. */
  constructor(
    mayAddRoutes: Language['mayAddRoutes'],
    declaresRoutes: (type: ClassValue) => boolean,
    folders: Folders,
    settingNamed: Settings['find'],
  ) {
    this.mayAddRoutes = mayAddRoutes
    this.declaresRoutes = declaresRoutes
    this.#folders = folders
    this.#settingNamed = settingNamed
    this.#handlers = new Handlers(settingNamed)
  }

  use(modules: PythonModules): void {
    modules.returned = (fn, result) => this.#tables.returned(fn, result)
    this.#modules = modules
    this.#tables = new Tables(this.#handlers, modules, this.#defaults, this.#classRouters)
    this.#routers = new RouterMethods(
      this.#handlers,
      modules,
      this.#defaults,
      this.#tables,
      this.#namedViews,
      this.#functions,
    )
  }

  /** Adds the routes that depend on all code that has run. */
  complete(run: Interpreter, files: readonly string[]): void {
    this.#tables.complete(run, files)
    this.#defaults.complete()
    this.#classRouters.complete()
  }

  /** Returns a route for each view that handles it. */
  viewsOf = (route: FoundRoute & PythonRoute): FoundRoute[] => this.#namedViews.routesOf(route)

  import: NonNullable<Language['import']> = (_, imported, scope) => this.#modules.import(imported, scope)

  /** Names that no module declares come from a library, whose names are all imported. */
  builtIn = (name: string): Value | undefined =>
    BUILT_IN.has(name) || /^[A-Z]\w*[a-z]/.test(name) || TABLES.test(name) ? new Library(name) : undefined

  constant = (name: string): Value | undefined => {
    const [, method] = /Method\.(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)(?:\.value)?$/.exec(name) ?? []
    if (method) return method
    return SETTING.test(name) ? this.#setting(name) : undefined
  }

  /** Returns a setting, whose value is only read if it is needed. Conditions can't rely on it. */
  #setting(name: string): Thing {
    const setting = new Thing(name)
    setting.later = () => {
      const found = this.#valueOf(setting)
      return isText(found) ? asDefault(found) : setting
    }
    return setting
  }

  #valueOf({ name, origin }: Thing): Setting | undefined {
    return SETTING.test(name) && origin ? this.#settingNamed(memberName(name), origin.file) : undefined
  }

  isRouterMethod = (name: string): boolean => isRouterMethod(name) || CHANGES.test(name)

  memberOf = (value: Value, name: string): Value | undefined => {
    if (value instanceof List && name === 'name' && value.items.length === 3) return value.items[1]
    if (value instanceof ClassValue && name === '_meta') return modelOf(value)
    if (value instanceof FunctionValue) return name === 'mapping' ? this.#methodsOfAction(value) : undefined
    // `Prefix.ORDERS.value`
    if (name === 'value' && (isText(value) || typeof value === 'number')) return value
    if (
      value instanceof Thing &&
      value.isRecord &&
      value.madeBy?.callee instanceof Library &&
      value.madeBy.callee.name.endsWith('defaultdict')
    ) {
      const made = recordOf([])
      value.fields.set(name, made)
      return made
    }
    // `urlparse(settings.BASE_URL).path`
    if (name === 'path' && isText(value))
      return converted(value, (text) => text.replace(/^\w+:\/\/[^/?#]*|[?#].*/g, ''))
    return typeof value === 'string' ? textMember(value, name) : undefined
  }

  /** Returns `{ 'post': 'archive' }` for a method `archive` with the decorator `@action(methods=['post'])`. */
  #methodsOfAction({ code }: FunctionValue): Value | undefined {
    const action = code.decorators?.find((each) => nameOf(each) === 'action')
    const given = action?.is === 'call' ? action.given.find((each) => each.name === 'methods')?.value : undefined
    const methods =
      given?.is === 'list' ? given.items.flatMap((each) => (each.is === 'constant' ? each.value : [])) : ['get']
    return action && recordOf(methods.map((method) => [`${method}`, code.name]))
  }

  itemsOf = (value: Value): List | undefined => {
    // `for prefix in settings.PREFIXES + settings.OLD_PREFIXES`
    if (value instanceof Text) {
      const lists = value.parts.map((part) => (typeof part === 'string' ? undefined : this.#valueOf(part)))
      return lists.every((list) => list instanceof List) ? new List(lists.flatMap(({ items }) => items)) : undefined
    }
    if (!(value instanceof Thing)) return undefined
    // `for app in settings.INSTALLED_APPS`
    const setting = this.#valueOf(value)
    return setting instanceof List ? setting : new List(value.isRecord ? [...value.fields.keys()] : [])
  }

  // Functions and classes

  decorate = (run: Interpreter, value: FunctionValue | ClassValue, scope: Scope): Value => {
    const { file } = scope
    for (const code of (value.code.decorators ?? []).toReversed()) {
      const name = nameOf(code)
      if (/^(?:\w*property|staticmethod|classmethod|dataclass|wraps|lru_cache|cache|abstractmethod)$/.test(name))
        continue
      const decorator = run.force(run.evaluate(code, scope))
      const call = { file, code }
      // The decorator adds the route, even if other code reads it from a table.
      const origin = { file, code, row: code }
      const named =
        value instanceof ClassValue
          ? value.namedAt(origin)
          : new FunctionValue(value.code, value.scope, value.self, origin, value.owner)
      const given = [{ value: named, code }]
      // It may keep the class for a table.
      if (value instanceof ClassValue) run.extendLimit(call)
      this.#handlers.decorating.add(code)
      if (decorator instanceof FunctionValue) run.apply(decorator, given, call)
      else if (decorator instanceof Thing) {
        this.#functions.call(decorator, given, call) ?? this.#decorateWith(run, decorator, given, call)
      } else if (decorator instanceof Library) this.#decorateByLibrary(run, decorator, named, call, scope)
      this.#handlers.decorating.delete(code)
    }
    return value
  }

  /** Calls a decorator that another function returned: `def resource(path): return lambda view: …` */
  #decorateWith(run: Interpreter, decorator: Thing, given: readonly Given[], call: Call): void {
    if (decorator.memberOf) this.callMember(run, decorator.memberOf.value, decorator.memberOf.name, given, call)
  }

  #decorateByLibrary(run: Interpreter, { name }: Library, value: FunctionValue | ClassValue, call: Call, scope: Scope) {
    if (/(?:^cherrypy|\.)expose$/.test(name) && value instanceof FunctionValue) {
      const path = value.code.name === 'index' ? '' : value.code.name
      const allowed = (value.code.decorators ?? []).flatMap((code) =>
        code.is === 'call' && code.callee.is === 'member' && code.callee.name === 'allow'
          ? textsIn(run, run.evaluate(code.given[0]?.value ?? code, scope))
          : [],
      )
      const router = this.#classRouters.declaredIn(scope)
      this.#handlers.addRoute(
        run,
        router,
        allowed.length > 0 ? allowed : ['ALL'],
        path,
        { value, code: call.code },
        call,
      )
    }
  }

  callLibrary = (run: Interpreter, callee: Library, given: readonly Given[], call: Call): Value | undefined => {
    const { name } = callee
    const kind = memberName(name)
    const standard = callStandard(run, this.#folders, name, given) ?? callInspection(run, name, given, call)
    if (standard !== undefined) return standard
    const [first] = given
    switch (kind) {
      case 'path':
      case 're_path':
      case 'url':
      case 'URLSpec':
        if (TABLES.test(name)) return this.#tables.path(run, name, given, call)
        break
      case 'include': {
        const router = first && this.#tables.include(run, first.value, call.file)
        if (!router) return callee
        const made = new Thing('include')
        made.router = router
        return made
      }
      case 'static':
        return /^django\b/.test(name) ? new List([]) : undefined
      // Before Django 1.10: `patterns('shop.views', url(r'^orders/$', orders))`
      case 'patterns':
        return new List(given.slice(1).map(({ value }) => value))
      case 'i18n_patterns':
      case 'format_suffix_patterns':
        return new List(given.flatMap(({ name: key, value }) => (key === undefined ? [value] : [])))
      case 'Route':
      case 'WebSocketRoute':
      case 'APIRoute': {
        const path = this.#handlers.path(textFrom(run, argumentOf(given, 'path', 0)?.value) ?? '', call)
        const handler = argumentOf(given, 'endpoint', 1)
        const methods = kind === 'WebSocketRoute' ? ['WS'] : methodsIn(run, given)
        if (!handler) return undefined
        const site = run.siteOf(originOf(run.force(handler.value)), call)
        return this.#tables.row((router) => this.#handlers.addRoute(run, router, methods, path, handler, site), kind)
      }
      case 'Mount': {
        const path = this.#handlers.path(textFrom(run, argumentOf(given, 'path', 0)?.value) ?? '', call)
        const inner = argumentOf(given, 'app routes', 1)?.value ?? null
        return this.#tables.row((router) => {
          const on = new Thing()
          on.router = router
          this.#routers.mount(run, on, inner, path, call.file)
        }, kind)
      }
      case 'import_module':
      case '__import__': {
        const module = textFrom(run, first?.value)
        const found = typeof module === 'string' ? this.#modules.named(call.file, module) : undefined
        return found ?? new Thing(typeof module === 'string' ? module : '')
      }
      case 'insert':
      case 'append': {
        const folder = name.startsWith('sys.path.') ? textFrom(run, given.at(-1)?.value) : undefined
        if (typeof folder === 'string') this.#modules.addFolder(folder)
        break
      }
      // Pyramid calls the function when it scans the module.
      case 'attach': {
        const [wrapped, callback] = given
        const fn = name === 'venusian.attach' && callback ? run.force(callback.value) : undefined
        if (!wrapped || !(fn instanceof FunctionValue)) break
        const context = { value: new Thing('context'), code: call.code }
        run.apply(fn, [context, { value: '', code: call.code }, wrapped], call)
        return new Thing('info')
      }
      case 'partial': {
        return this.#functions.create(kind, (more, at) =>
          first ? run.invoke(first.value, [...given.slice(1), ...more], at) : null,
        )
      }
      default:
    }
    if (/^aiohttp\.web\.(?:get|post|put|patch|delete|head|options|view|route)$/.test(name)) {
      const [method, path, handler] =
        kind === 'route' ? [textFrom(run, first?.value), given[1], given[2]] : [kind, ...given]
      if (!path || !handler) return undefined
      const methods =
        kind === 'view' ? undefined : [typeof method === 'string' && method !== '*' ? method.toUpperCase() : 'ALL']
      const text = this.#handlers.path(textFrom(run, path.value) ?? '', call)
      const site = run.siteOf(originOf(run.force(handler.value)), call)
      return this.#tables.row((router) => this.#handlers.addRoute(run, router, methods, text, handler, site), kind)
    }
    if (isAdminClass(name)) return this.#adminPages.create(run, callee, given)
    if (name === 'web.application') {
      const made = new Thing(kind, callee)
      const table = first && run.force(first.value)
      if (table instanceof List) this.#tables.addPairs(run, run.routerOf(made), table, call)
      return made
    }
    if (/^ninja_extra\.(?:\w+\.)*api_controller$/.test(name)) {
      const path = this.#handlers.path(textFrom(run, argumentOf(given, 'prefix_or_class', 0)?.value) ?? '', call)
      return this.#functions.decorator(({ value }) => {
        if (value instanceof ClassValue) this.#classRouters.setPath(value, path)
      }, kind)
    }
    if (DECORATORS.test(name)) return this.#bareDecorator(run, name, kind, given, call)
    if (kind === 'group' && /Blueprint\.group$/.test(name)) {
      const group = new Thing(kind)
      const path = this.#handlers.path(textFrom(run, argumentOf(given, 'url_prefix')?.value) ?? '', call)
      group.router = new Router(undefined, path, group)
      for (const { name: key, value } of given) if (key === undefined) this.#tables.add(run, group.router, value)
      return group
    }
    if (kind === 'view_config' || kind === 'view_defaults') {
      return this.#functions.decorator((handler, at) => {
        if (kind === 'view_config') this.#namedViews.add(run, given, handler, at)
      }, kind)
    }
    if (/^cherrypy\.(?:tree\.mount|quickstart)$/.test(name)) {
      const type = first && typeOf(run.force(first.value))
      type?.declare()
      const own = type && this.#classRouters.get(type)
      const path = textFrom(run, argumentOf(given, 'script_name', 1)?.value) ?? ''
      if (own) new Router().mount(own, path)
      return undefined
    }
    if (isRouterClass(name)) {
      const made = new Thing(kind, callee)
      this.#routers.create(run, made, kind, given, call)
      return made
    }
    // Middleware, and functions that only change a router: `app = ProxyMiddleware(app)`
    if (!/^[a-z]|Middleware$|^\w*[AW]SGI/.test(kind)) return undefined
    return given.map(({ value }) => value).findLast((value) => value instanceof Thing && value.router)
  }

  #bareDecorator(run: Interpreter, name: string, kind: string, given: readonly Given[], call: Call): Thing {
    const methods = kind.startsWith('websocket')
      ? ['WS']
      : /^(?:route|expose|page)$/.test(kind)
        ? (methodsIn(run, given) ?? [/^(?:bottle|flask|nicegui)/.test(name) ? 'GET' : 'ALL'])
        : [kind.replace('http_', '').toUpperCase()]
    const written = valueGiven(run, given, 'path url', 0) ?? ''
    const paths = itemsIn(written).map((each) => this.#handlers.path(textFrom(run, each) ?? '', call))
    return this.#functions.decorator((handler, at) => {
      const scope = handler.value instanceof FunctionValue ? handler.value.scope : undefined
      const type = scope?.declares
      const isOwn = !type && handler.value instanceof FunctionValue && !APPLICATION.test(name)
      const router = type
        ? this.#classRouters.declaredIn(scope)
        : isOwn
          ? this.#classRouters.create(handler.value as FunctionValue)
          : new Router()
      const resource = scope?.own('resource_name')
      const written = scope?.own('path') ?? scope?.own('route_base') ?? (resource && run.join(['/api/v1/', resource]))
      const above = type ? this.#handlers.path(textFrom(run, written) ?? '', call) : ''
      for (const path of paths) this.#handlers.addRoute(run, router, methods, run.join([above, '/', path]), handler, at)
    }, kind)
  }

  callMember = (run: Interpreter, on: Value, name: string, given: readonly Given[], call: Call): Value | undefined => {
    // `env = environ.Env()`, `env('API_PREFIX', default='/api')`, `env.str('API_PREFIX', '/api')`
    if (on instanceof Thing && on.type instanceof Library && ENVIRONMENT.test(on.type.name))
      return callStandard(run, this.#folders, 'env', given)
    if (name === '') return on instanceof Thing ? this.#functions.call(on, given, call) : undefined
    if (isText(on)) return callText(run, this.#folders, on, name, given)
    if (on instanceof List) return callList(run, on, name, given)
    if (on instanceof ClassValue) return this.#callClass(run, on, name, given, call)
    if (!(on instanceof Thing)) return undefined
    if (name === 'as_view' && on.type instanceof ClassValue) return this.#callClass(run, on.type, name, given, call)
    if (name === '__init__') {
      const { bases } = on.type instanceof ClassValue ? familyOf(on.type) : { bases: '' }
      const kind = bases.split(',').find((base) => isRouterClass(base))
      if (kind && !on.router) this.#routers.create(run, on, kind, given, call)
      if (/\b(?:dict|UserDict)\b/.test(bases)) {
        on.isRecord = true
        const source = given[0] && run.force(given[0].value)
        for (const [key, value] of source instanceof Thing ? source.fields : []) on.fields.set(key, value)
      }
      return null
    }
    if (name === 'add_view' && on.type instanceof Library && isAdminClass(on.type.name)) {
      if (given[0]) this.#adminPages.add(run, on, run.force(given[0].value))
      return undefined
    }
    if (on.isRecord) return callDictionary(run, on, name, given)
    // Unknown texts stay what they are: `settings.API_PREFIX.strip('/')`
    if (/^(?:[lr]?strip|lower|remove(?:prefix|suffix)|replace|\[:\])$/.test(name) && !on.router) return on
    if (name === 'get' && /(?:config|settings|environ|env)$/.test(on.name)) {
      const [key, otherwise] = given.map(({ value }) => run.force(value))
      return otherwise ?? new Thing(typeof key === 'string' ? `${on.name}.${key}` : '')
    }
    if (CHANGES.test(name)) return undefined
    // A router's class adds entries to those of the library.
    if (name === 'get_urls' && on.router) return new List([on])
    if (!this.isRouterMethod(name))
      return /^(?:get_?env|str|config)$/.test(name) ? callStandard(run, this.#folders, 'env', given) : undefined
    const router = routerThing(run, on) ?? (belongsToRouter(name) && !isOther(on) ? on : undefined)
    return router ? this.#routers.call(run, router, name, given, call) : undefined
  }

  #callClass(run: Interpreter, on: ClassValue, name: string, given: readonly Given[], call: Call): Value | undefined {
    if (name === 'as_view' || name === 'as_asgi') {
      const made = madeBy(`${on.code.name}.${name}`)
      if (name === 'as_asgi') return made
      const actions = valueGiven(run, given, 'actions', 0)
      const pairs = actions instanceof Thing && actions.isRecord ? [...actions.fields] : []
      const named = pairs.flatMap(([verb, method]) => {
        const text = run.force(method)
        return typeof text === 'string' ? [[verb, text] as const] : []
      })
      const allowed = textsIn(run, argumentOf(given, 'http_method_names')?.value).map((each) => each.toUpperCase())
      this.#handlers.addView(made, {
        type: on,
        kind: named.length > 0 ? named : 'itself',
        ...(allowed.length > 0 && { allowed }),
      })
      return made
    }
    // Flask-Classful: `OrderView.register(app)`
    if (name === 'register' && given[0]) {
      const router = routerThing(run, run.force(given[0].value))
      if (!router || !/FlaskView/.test(familyOf(on).bases)) return undefined
      const prefix = this.#handlers.path(textFrom(run, argumentOf(given, 'route_prefix')?.value) ?? '', call)
      addTo(run.addRoute(router, ['ALL'], prefix, { value: on, code: call.code }, call), {
        by: { type: on, kind: 'by name' },
      })
    }
    return undefined
  }
}

/** Returns the names of a Django model: `Order._meta.app_label`. */
function modelOf({ code, scope }: ClassValue): Thing {
  const made = new Thing('_meta')
  const folders = scope.file.replace(/\/?models(?:\/.*|\.py)$/, '').split('/')
  made.fields.set('app_label', folders.at(-1) ?? '')
  for (const name of ['model_name', 'object_name']) made.fields.set(name, code.name.toLowerCase())
  return made
}
