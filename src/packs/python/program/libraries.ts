/*
 * Tells the interpreter how library code behaves: which names stand for library values, what calls
 * of them or their members return, and which routes result. Calls of library names go through
 * `callLibrary`, calls on values through `callMember`, which tries the kinds of values in a fixed
 * order and ends at the methods of routers. `decorate` runs decorators and leads back to both
 * kinds of results. The helpers share the handlers, default paths and class routers created here,
 * so a route declared in one place can be mounted from another. `use` has to run before calls and
 * decorators are handled, and `complete` once the code has run.
 */
import type { Folders } from '../../program/folders.ts'
import type { Call, Given, Interpreter, Language } from '../../program/language.ts'
import { asDefault } from '../../program/operations.ts'
import type { FoundRoute } from '../../program/routes.ts'
import {
  ClassValue,
  FunctionValue,
  isText,
  Library,
  List,
  recordOf,
  type Scope,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import { ADMIN_CLASS, AdminPages } from './admin-pages.ts'
import { argumentOf, converted, madeBy, nameOf, textFrom, textsIn, valueGiven } from './arguments.ts'
import { ClassRouters } from './class-routers.ts'
import { addTo, Handlers, type PythonRoute } from './handlers.ts'
import { atDeclaration, callInspection } from './inspection.ts'
import { libraryFunctions } from './library-functions.ts'
import type { PythonModules } from './modules.ts'
import { NamedViews } from './named-views.ts'
import { ReturnedFunctions } from './returned-functions.ts'
import { belongsToRouter, isRouterMethod, RouterMethods } from './router-methods.ts'
import { DefaultPaths, isOther, isRouterClass, routerThing } from './routers.ts'
import type { Setting, Settings } from './settings.ts'
import {
  BUILT_IN,
  callDictionary,
  callList,
  callStandard,
  callText,
  callWithFunction,
  keysOf,
  textMember,
} from './standard.ts'
import { TABLES, Tables } from './tables.ts'
import { familyOf } from './views.ts'

/** A list or a dictionary may contain routes. */
const CHANGES = /^(?:append|extend|insert|update|setdefault)$/

/**
 * Tested against the type of an object, so that calling the object or its members reads an
 * environment variable. `environ.Env` and `decouple.AutoConfig` match.
 */
const ENVIRONMENT = /^(?:environ\.\w*Env|environs\.Env|starlette\.config\.Config|decouple\.\w*Config)$/
/**
 * The name after the settings object has to start with a capital and be the last part:
 * `django.conf.settings.API_PREFIX` matches, `settings.configure` doesn't.
 */
const SETTING = /(?:settings|config|os\.environ)\.[A-Z]\w*$/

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
  /**
   * These four are set in `use`, not in the constructor, because they need the modules.
   */
  #tables!: Tables
  #routers!: RouterMethods
  #modules!: PythonModules
  #callFunction!: ReturnType<typeof libraryFunctions>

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

  /**
   * The order counts: the router methods take the tables, and the library functions take both. The
   * callback in `modules.returned` may come first, since it reads `#tables` only when it is
   * called.
   */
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
    this.#callFunction = libraryFunctions({
      adminPages: this.#adminPages,
      classRouters: this.#classRouters,
      functions: this.#functions,
      handlers: this.#handlers,
      modules,
      namedViews: this.#namedViews,
      routers: this.#routers,
      tables: this.#tables,
    })
  }

  addSpecification(...specified: Parameters<RouterMethods['addSpecification']>): void {
    this.#routers.addSpecification(...specified)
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

  /**
   * Enumerations of HTTP methods become plain texts, with or without `.value`:
   * `http.HTTPMethod.POST.value` gives `'POST'`. The pattern isn't anchored at the start, so the
   * enumeration may have a longer name.
   */
  constant = (name: string): Value | undefined => {
    const [, method] = /Method\.(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)(?:\.value)?$/.exec(name) ?? []
    if (method) return method
    return SETTING.test(name) ? this.#setting(name) : undefined
  }

  /** Returns a setting, whose value is only read if it is needed. Conditions can't rely on it. */
  #setting(name: string): Thing {
    // The value can't be looked up here, because `#valueOf` needs the origin, which this new thing
    // doesn't have yet. If the setting isn't a text, the thing resolves to itself and keeps its
    // name, so `itemsOf` can still find a list under it.
    const setting = new Thing(name)
    setting.later = () => {
      const found = this.#valueOf(setting)
      return isText(found) ? asDefault(found) : setting
    }
    return setting
  }

  /**
   * Returns undefined without an origin, since the file that uses a setting takes part in finding
   * its value.
   */
  #valueOf({ name, origin }: Thing): Setting | undefined {
    return SETTING.test(name) && origin ? this.#settingNamed(memberName(name), origin.file) : undefined
  }

  /**
   * The names in `CHANGES` count here for the interpreter. `callMember` itself returns before it
   * asks about them.
   */
  isRouterMethod = (name: string): boolean => isRouterMethod(name) || CHANGES.test(name)

  memberOf = (value: Value, name: string): Value | undefined => {
    if (value instanceof List && name === 'name' && value.items.length === 3) return value.items[1]
    if (value instanceof ClassValue && name === '_meta') return modelOf(value)
    // No other member of a function is answered, so the tests below needn't consider functions.
    if (value instanceof FunctionValue) return name === 'mapping' ? this.#methodsOfAction(value) : undefined
    // An empty default path counts as none, and the router's own path is used instead.
    if (value instanceof Thing && value.router && (name === 'url_prefix' || name === 'prefix'))
      return this.#defaults.of(value.router) || value.router.path
    // `Prefix.ORDERS.value`
    if (name === 'value' && (isText(value) || typeof value === 'number')) return value
    // As in Python, reading a missing key of a `defaultdict` creates its entry. The record is
    // stored before it is returned, so what the caller adds to it is still there at the next read.
    // Storing replaces an entry of the same name, so this relies on being asked only for keys that
    // are absent.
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
    // A text with unknown parts isn't a plain string and gets undefined.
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
      // Adding two unknown settings gives a text with both as parts. Each part has to be a setting
      // whose value is a list: `['/a']` and `['/b']` give `['/a', '/b']`. One literal string or
      // unknown setting makes the whole undefined, so that no incomplete list passes for the full
      // one.
      const lists = value.parts.map((part) => (typeof part === 'string' ? undefined : this.#valueOf(part)))
      return lists.every((list) => list instanceof List) ? new List(lists.flatMap(({ items }) => items)) : undefined
    }
    if (!(value instanceof Thing)) return undefined
    // `for app in settings.INSTALLED_APPS`
    const setting = this.#valueOf(value)
    // A record yields its keys, like a dictionary in a Python loop. Other things yield an empty
    // list, not undefined.
    return setting instanceof List ? setting : new List(value.isRecord ? keysOf(value) : [])
  }

  // Functions and classes

  decorate = (run: Interpreter, value: FunctionValue | ClassValue, scope: Scope): Value => {
    const { file } = scope
    // Python applies the decorator next to the function first, so the list is read from its end.
    // Unlike in Python, each decorator gets the declared function or class and not the result of
    // the one before, and the results are dropped: the name stays bound to what was declared.
    for (const code of (value.code.decorators ?? []).toReversed()) {
      const name = nameOf(code)
      // These decorators add no routes, so they are neither evaluated nor called.
      if (/^(?:\w*property|staticmethod|classmethod|dataclass|wraps|lru_cache|cache|abstractmethod)$/.test(name))
        continue
      const decorator = run.force(run.evaluate(code, scope))
      const call = { file, code }
      // The decorator adds the route, even if other code reads it from a table.
      const origin = { file, code, row: code }
      // Each decorator gets its own copy of a function, with the decorator as its origin. Two
      // route decorators on one function thus lead to two different places.
      const named =
        value instanceof ClassValue
          ? value.namedAt(origin)
          : new FunctionValue(value.code, value.scope, value.self, origin, value.owner)
      const given = [{ value: named, code }]
      // It may keep the class for a table.
      if (value instanceof ClassValue) run.extendLimit(call)
      // While the decorator runs, `Handlers.namedIn` can look into a closure that wraps the
      // function and find the value whose origin has this very code object. That is why the origin
      // above and this set must share `code`. It is removed afterwards, so that later searches
      // don't take it for a running decorator.
      this.#handlers.decorating.add(code)
      if (decorator instanceof FunctionValue) run.force(run.apply(decorator, given, call))
      else if (decorator instanceof Thing) {
        // The member call is tried only if the first call gives null or undefined.
        this.#functions.call(decorator, given, call) ?? this.#decorateWith(run, decorator, given, call)
      } else if (decorator instanceof Library) this.#decorateByLibrary(run, decorator, named, call, scope)
      this.#handlers.decorating.delete(code)
    }
    return value
  }

  /** Calls a decorator that another function returned: `def resource(path): return lambda view: …` */
  #decorateWith(run: Interpreter, decorator: Thing, given: readonly Given[], call: Call): void {
    // For a decorator that is a member of another value, the call goes to that value, as if the
    // program had called the method with the function. Without an owner nothing happens.
    if (decorator.memberOf) this.callMember(run, decorator.memberOf.value, decorator.memberOf.name, given, call)
  }

  #decorateByLibrary(run: Interpreter, { name }: Library, value: FunctionValue | ClassValue, call: Call, scope: Scope) {
    // CherryPy derives the path from the method's name: `archive` is served at `archive`, and
    // `index` at the path of its object.
    if (/(?:^cherrypy|\.)expose$/.test(name) && value instanceof FunctionValue) {
      const path = value.code.name === 'index' ? '' : value.code.name
      const allowed = (value.code.decorators ?? []).flatMap((code) =>
        code.is === 'call' && code.callee.is === 'member' && code.callee.name === 'allow'
          ? textsIn(run, run.evaluate(code.given[0]?.value ?? code, scope))
          : [],
      )
      // The route goes to the router of the surrounding class, which gets its place in the
      // application later, when `cherrypy.tree.mount` or `quickstart` is called.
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
    // The values of an enumeration only have to differ.
    if (name === 'enum.auto') return call.code.from
    // The first of the three that knows the function answers. False is an answer, too:
    // `isinstance(['a'], str)` must not go on to the library functions, so the results are
    // compared with undefined and not tested for truth.
    const standard =
      callStandard(run, this.#folders, name, given) ??
      callInspection(run, name, given, call) ??
      callWithFunction(run, name, given, call)
    if (standard !== undefined) return standard
    return this.#callFunction({ run, callee, kind: memberName(name), given, call })
  }

  /**
   * The order of the tests matters, because several of them match the same names. Texts, lists,
   * classes and records are finished first, so what follows deals with objects whose content is
   * unknown or that are routers.
   */
  callMember = (run: Interpreter, on: Value, name: string, given: readonly Given[], call: Call): Value | undefined => {
    // `env = environ.Env()`, `env('API_PREFIX', default='/api')`, `env.str('API_PREFIX', '/api')`
    if (on instanceof Thing && on.type instanceof Library && ENVIRONMENT.test(on.type.name))
      return callStandard(run, this.#folders, 'env', given)
    // An empty name means that the value itself is called, such as the result of `partial(…)`.
    if (name === '') return on instanceof Thing ? this.#functions.call(on, given, call) : undefined
    if (isText(on)) return callText(run, this.#folders, on, name, given)
    if (on instanceof List) return callList(run, on, name, given)
    if (on instanceof ClassValue) return this.#callClass(run, on, name, given, call)
    if (!(on instanceof Thing)) return undefined
    // On an instance, `as_view` works as on its class.
    if (name === 'as_view' && on.type instanceof ClassValue) return this.#callClass(run, on.type, name, given, call)
    // A constructor of a library's base class runs on an object of the program's class, as with
    // `super().__init__(…)`. The object then gets what its bases provide: a router, the entries of
    // a dictionary, or both.
    if (name === '__init__') {
      const { bases } = on.type instanceof ClassValue ? familyOf(on.type) : { bases: '' }
      // The first base that is a router class decides the kind. An object that already has a
      // router keeps it, so a second constructor call doesn't replace its routes.
      const kind = bases.split(',').find((base) => isRouterClass(base))
      if (kind && !on.router) this.#routers.create(run, on, kind, given, call)
      if (/\b(?:dict|UserDict)\b/.test(bases)) {
        // From now on, calls on this object go to `callDictionary`. The entries of the first
        // argument are copied, as `dict(source)` does.
        on.isRecord = true
        const source = given[0] && run.force(given[0].value)
        for (const [key, value] of source instanceof Thing ? source.fields : []) on.fields.set(key, value)
      }
      return null
    }
    if (name === 'add_view' && on.type instanceof Library && ADMIN_CLASS.test(on.type.name)) {
      if (given[0]) this.#adminPages.add(run, on, run.force(given[0].value))
      return undefined
    }
    // This comes before the tests for settings, so a dictionary of the program that happens to be
    // called `config` answers `get` from its own entries.
    if (on.isRecord) return callDictionary(run, on, name, given)
    // `shop_admin.register(Order, OrderAdmin)`
    if (name === 'register' && /admin/i.test(on.name) && given[1])
      this.#tables.adminSite.register(run, [given[0]!.value], run.force(given[1].value))
    // Unknown texts stay what they are: `settings.API_PREFIX.strip('/')`
    if (/^(?:[lr]?strip|lower|remove(?:prefix|suffix)|replace|\[:\])$/.test(name) && !on.router) return on
    // A default other than `None` is taken as the value. Otherwise `settings.get('API_PREFIX')`
    // becomes a thing called `settings.API_PREFIX`, a name that `Handlers.path` recognizes and
    // replaces by the setting's value. With an unknown key, the thing has no useful name.
    if (name === 'get' && /(?:config|settings|environ|env)$/.test(on.name)) {
      const [key, otherwise] = given.map(({ value }) => run.force(value))
      return otherwise ?? new Thing(typeof key === 'string' ? `${on.name}.${key}` : '')
    }
    // `router.registry.extend(orders.registry)`
    const added = on.memberOf?.name === 'registry' && given[0] ? run.force(given[0].value) : undefined
    // Has to come before the test for `CHANGES`, which contains `extend` and would end the call.
    // The routes of the inner router are mounted without a prefix.
    if (name === 'extend' && added instanceof Thing && added.memberOf?.name === 'registry') {
      const [outer, inner] = [run.force(on.memberOf!.value), run.force(added.memberOf.value)]
      if (outer instanceof Thing) this.#routers.mount(run, outer, inner, '', call.file)
    }
    if (CHANGES.test(name)) return undefined
    // A router's class adds entries to those of the library.
    if (name === 'get_urls' && on.router) return new List([on])
    // Directives are tried before the router methods, and one that is handled ends the call.
    if (this.#routers.callDirective(run, on, name, given, call)) return undefined
    if (!this.isRouterMethod(name))
      return /^(?:get_?env|str|config)$/.test(name) ? callStandard(run, this.#folders, 'env', given) : undefined
    // An object that isn't known to be a router still counts as one if the method's name belongs
    // to routers and the object isn't known to be something else.
    const router = routerThing(run, on) ?? (belongsToRouter(name) && !isOther(on) ? on : undefined)
    return router ? this.#routers.call(run, router, name, given, call) : undefined
  }

  #callClass(run: Interpreter, on: ClassValue, name: string, given: readonly Given[], call: Call): Value | undefined {
    if (name === 'as_view' || name === 'as_asgi') {
      const made = madeBy(`${on.code.name}.${name}`)
      // This handler is returned without being remembered as a view.
      if (name === 'as_asgi') return made
      // Django REST framework maps verbs to methods here: `as_view({'get': 'list'})` gives the
      // pair `get`, `list`. Pairs whose method isn't a known text are left out. If none remain,
      // the class handles requests itself.
      const actions = valueGiven(run, given, 'actions', 0)
      const pairs = actions instanceof Thing && actions.isRecord ? [...actions.fields] : []
      const named = pairs.flatMap(([verb, method]) => {
        const text = run.force(method)
        return typeof text === 'string' ? [[verb, text] as const] : []
      })
      // `as_view(http_method_names=['get'])` limits the view to `GET`. Without the argument,
      // `allowed` is left out, which differs from an empty list.
      const allowed = textsIn(run, argumentOf(given, 'http_method_names')?.value).map((each) => each.toUpperCase())
      this.#handlers.addView(made, {
        type: on,
        kind: named.length > 0 ? named : 'itself',
        ...(allowed.length > 0 && { allowed }),
      })
      return made
    }
    // The program never names these classes, so each gets the place of its declaration.
    if (name === '__subclasses__') return new List(this.#modules.subclassesOf(on).map(atDeclaration))
    // Flask-Classful: `OrderView.register(app)`
    if (name === 'register' && given[0]) {
      const router = routerThing(run, run.force(given[0].value))
      // Other classes may have a `register` method as well, so both a router and a `FlaskView`
      // base are required.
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
  // The label is the folder that holds the models, whether they are a file or a package:
  // `shop/orders/models.py` and `shop/orders/models/order.py` both give `orders`.
  const folders = scope.file.replace(/\/?models(?:\/.*|\.py)$/, '').split('/')
  made.fields.set('app_label', folders.at(-1) ?? '')
  for (const name of ['model_name', 'object_name']) made.fields.set(name, code.name.toLowerCase())
  return made
}
