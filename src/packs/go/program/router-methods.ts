import type { Expression } from '../../program/code.ts'
import { handlingFunction } from '../../program/handler.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import type { Route } from '../../program/route.ts'
import {
  ClassValue,
  FunctionValue,
  isText,
  itemsIn,
  Library,
  List,
  type PathText,
  Router,
  Text,
  Thing,
  type Value,
} from '../../program/values.ts'
import { addResource } from './buffalo.ts'
import { bindControllers } from './goframe.ts'

/** A call of a method that isn't declared in the repository. */
interface MethodCall {
  run: Interpreter
  on: Thing
  name: string
  given: readonly Given[]
  call: Call
}

/** Returns the result of a call; undefined if it has nothing to do with routes. */
type Meaning = (call: MethodCall) => Value | undefined

const METHOD = /^(?:GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE)$/

const meanings = new Map<string, Meaning>()
const mean = (names: string, meaning: Meaning) => {
  for (const name of names.split(' ')) meanings.set(name, meaning)
}

// `r.Get("/orders", list)`
mean('GET POST PUT PATCH DELETE HEAD OPTIONS CONNECT TRACE', verb)
mean('Get Post Put Patch Delete Head Options Connect Trace', verb)
mean('Any ANY All ALL', verb)
// `mux.HandleFunc("GET /orders", list)`, `r.Handle("GET", "/orders", list)`
mean('Handle HandleFunc Handler HandlerFunc HandlePath BindHandler Add Method MethodFunc HandleMethod Register', handle)
// `r.Group("/orders")`, `r.Route("/orders", func(r chi.Router) { … })`
mean('Group PathPrefix Path Party PartyFunc Namespace', group)
mean('Route', (call) => (call.given.length > 2 ? withMethods(call) : group(call)))
// `m.Routes("/orders", "GET,POST", list)`, `app.HandleMany("GET POST", "/orders", list)`
mean('Routes HandleMany', (call) => (call.given.length > 2 ? withMethods(call) : undefined))
mean('Mount MountRouter', mount)
// `app.Resource("/orders", OrdersResource{})`
mean('Resource', ({ run, on, given: [first, second], call }) => {
  const path = first && pathOf(run, first.value)
  if (path !== undefined && second) addResource(run, on, path, second, call)
  return on
})
// `ws.Route(ws.GET("/orders").To(list))`
mean('To', (call) => (described.get(call.on)?.isIncomplete ? addRoute(call, [], '', call.given[0]!) : undefined))
// `m.Combo("/orders").Get(list).Post(create)`
mean('Combo RouteChain', (call) => {
  const made = group(call)
  if (made) described.set(made, { isCombined: true })
  return made
})
// `r.Match([]string{"GET", "HEAD"}, "/orders", list)`, `r.HandleFunc("/orders", list).Methods("GET")`
mean('Methods Match', methods)
mean('AddRoute AddRoutes', table)
mean('Static StaticFS', (call) => files(call, '/*'))
mean('StaticFile StaticFileFS ServeFiles', (call) => files(call, ''))
// `m.SetURLPrefix("/api")`
mean('SetURLPrefix', setPrefix)
// `http.StripPrefix("/orders", s.orders).ServeHTTP(w, r)`
mean('ServeHTTP', ({ run, on }) => {
  const prefix = stripped.get(on)
  if (on.router && prefix !== undefined) new Router().mount(on.router, prefix)
  forwardedTo = routerBehind(run, on)
  return undefined
})
// `app.Use("/orders", orders)`
mean('Use', (call) => {
  const [first, ...others] = call.given.map(({ value }) => call.run.force(value))
  const router = others.at(-1)
  if (isText(first) && router instanceof Thing && router.router) mount(call)
  return call.on
})
// `router.Subrouter(Context{}, "/admin")`
mean('Subrouter', ({ run, on, given }) => (given[1] ? run.group(on, pathOf(run, given[1].value)) : on))
// These return the router itself.
mean('Bind', ({ run, on, given, call }) => bindControllers(run, on, given, call))
mean('With UseMiddleware BindFunc NewRoute Bundle Clone Unwrap Adapter', ({ on }) => on)
mean('Host Name Schemes Queries Headers StrictSlash SkipClean UseEncodedPath MatcherFunc BuildOnly', ({ on }) => on)

const meaningOf = (name: string) => meanings.get(name) ?? (/[a-z]Group$/.test(name) ? group : undefined)

export const isRouterMethod = (name: string): boolean => meaningOf(name) !== undefined && name !== 'Use'

/** Calls a method of a value that may be a router. */
export function callRouterMethod(call: MethodCall): Value | undefined {
  if (isOther(call.on)) return undefined
  const meaning = meaningOf(call.name)
  if (meaning) return meaning(call)
  // `server.Handler()` returns a router if the server is one.
  return call.on.router && call.given.length === 0 ? call.on : undefined
}

const ROUTERS =
  /(?:\/(?:chi|gin|echo|fiber|mux|httprouter|iris|beego|macaron|martini|flamego|routegroup|bunrouter|hertz|web|router|fastglue)\.(?!(?:\w*Context|Ctx|Config|\w*Error|Map|H)$)\w+|huma\w*\.\w+|(?:Router|Routes|Engine|Group|Mux|Party|Bundle|API|Server))$/
// Their methods have the same names.
const OTHERS =
  /(?:asynq|resty|\/req|\w+Client|\.Client|http\.(?:Header|Request)|httpmock|redis|viper|sync|url|sql|gorm|Context|Ctx)\b/

const isOther = ({ type, router }: Thing) => !router && type instanceof Library && OTHERS.test(type.name)

/** Whether a value is known to be a router. */
export function isRouter({ type, router, fields }: Thing): boolean {
  if (router || (type instanceof Library && ROUTERS.test(type.name) && !OTHERS.test(type.name))) return true
  if (!(type instanceof ClassValue)) return false
  // `type EchoRouter interface { GET(path string, …) … }`
  if (type.code.isInterface && /Router$/.test(type.code.name)) return true
  return !!type.code.embedded?.some((name) => {
    const field = fields.get(name)
    return field instanceof Thing && isRouter(field)
  })
}

/** Details of a route or a group that several calls describe. */
interface Description {
  methods?: string[]
  route?: Route
  isCombined?: true
  /** Set if a handler without a path of its own gets all requests below. */
  isPrefix?: boolean
  /** Set for a route that still needs a handler. */
  isIncomplete?: true
}

const described = new WeakMap<Thing, Description>()
/** The prefixes that `http.StripPrefix` removes. */
const stripped = new WeakMap<Thing, PathText>()

export function stripPrefix(run: Interpreter, prefix: Value, handler: Value): Value {
  const inner = routerBehind(run, handler)
  if (!inner) return handler
  const result = new Thing()
  result.router = inner
  stripped.set(result, pathOf(run, prefix) ?? '')
  return result
}

/** Returns a thing for a handler with middleware around it. */
export function wrapped(name: string, handler: Thing): Thing {
  const result = new Thing('', new Library(name))
  if (handler.router) result.router = handler.router
  const prefix = stripped.get(handler)
  if (prefix !== undefined) stripped.set(result, prefix)
  return result
}

const MOST_LEVELS = 5

/** The router to which a handler forwards requests, set while it runs: `next.ServeHTTP(w, r)`. */
let forwardedTo: Router | undefined

/** Returns the router that a handler is, or to which it forwards all requests. */
function routerBehind(
  run: Interpreter,
  value: Value,
  levels = MOST_LEVELS,
  seen = new Set<Value>(),
): Router | undefined {
  if (levels === 0 || seen.has(value)) return undefined
  seen.add(value)
  if (value instanceof FunctionValue) {
    if (!isRequestHandler(value) || !run.language.mayAddRoutes(value)) return undefined
    const outer = forwardedTo
    forwardedTo = undefined
    try {
      run.apply(value, [], undefined)
      return forwardedTo
    } finally {
      forwardedTo = outer
    }
  }
  if (!(value instanceof Thing)) return undefined
  // `http.HandlerFunc(orders.ServeHTTP)`
  const { memberOf } = value
  if (memberOf?.name === 'ServeHTTP') return routerBehind(run, run.force(memberOf.value), levels - 1, seen)
  if (isRouter(value)) return run.routerOf(value)
  const inner = value.type instanceof ClassValue ? [...value.fields.values()] : []
  const given = value.madeBy?.given.flatMap((each) => (each.value === value ? [] : each.value)) ?? []
  for (const each of [...inner, ...given]) {
    const router = routerBehind(run, each instanceof Thing ? run.force(each) : each, levels - 1, seen)
    if (router) return router
  }
  return undefined
}

/** Whether a value can handle requests: a function, or an object that isn't plain data. */
export const isHandler = (value: Value): boolean =>
  value instanceof FunctionValue ||
  value instanceof Library ||
  (value instanceof Thing && !!(value.memberOf || value.madeBy || value.later || value.router || value.type))

/** Whether a text is a path, or an argument that its callers know. */
function startsPath(path: PathText): boolean {
  const first = typeof path === 'string' ? path : path.parts[0]
  return typeof first === 'string' ? first.startsWith('/') : !!first?.givenTo
}

function addRoute(
  { run, on, call }: MethodCall,
  methods: readonly string[],
  path: PathText,
  handler: Given,
): Value | undefined {
  const value = isFunctionResult(handler.value) ? handler.value : run.force(handler.value)
  if (!isHandler(value) && (!isRouter(on) || !(value instanceof Thing))) return undefined
  if (!isRouter(on) && path !== '' && !startsPath(path)) return undefined
  // `cache.Get("/orders", func() []Order { … })`
  if (!isRouter(on) && handler.code.is === 'function' && handler.code.code.parameters.length === 0) return undefined
  // An own type may have such a method, too: `cache.Get(name, id)`.
  if (!isRouter(on) && on.type instanceof ClassValue && typeof path !== 'string') return undefined
  const router = run.routerOf(on)
  const inner = value instanceof Thing && value.later ? undefined : routerBehind(run, value)
  // A handler gets the whole path, unless a prefix is removed.
  if (inner) topOf(router).mount(inner, stripped.get(value as Thing) ?? '')
  const known = described.get(on)
  const row = rowWith(value, path)
  const all = methods.length > 0 ? methods : (known?.methods ?? row?.methods ?? ['ALL'])
  // `r.Get("/events", rewritten(mux))` is a route, because only groups contain others.
  const isGroup = all[0] === 'ALL' || typeof path !== 'string' || /[/*}]$/.test(path)
  const route = run.addRoute(on, all, path, handler, row?.call ?? call, isGroup ? inner : undefined)
  const result = new Thing(on.name, on.type)
  result.router = router
  described.set(result, { route })
  return result
}

/** Returns what an object that handles its own path says about the route: `&Command{Path: "/orders", GET: list}` */
function rowWith(value: Value, path: PathText): { call: Call; methods?: string[] } | undefined {
  if (!(value instanceof Thing && value.isRecord && value.origin) || path === '') return undefined
  const fields = [...value.fields]
  if (!fields.some(([, field]) => field === path)) return undefined
  const methods = fields.flatMap(([name, field]) => (METHOD.test(name) && isHandler(field) ? name : []))
  return { call: value.origin, ...(methods.length > 0 && { methods }) }
}

function topOf(router: Router): Router {
  let top = router.inner ?? router
  while (top.parent) top = top.parent
  return top
}

/** Whether a call returns a function, such as a handler with middleware around it. */
const isFunctionResult = (value: Value) =>
  value instanceof Thing && !!value.later && value.type instanceof Library && /HandlerFunc$/.test(value.type.name)

/** Whether a router expects middleware after the handler. */
const hasHandlerFirst = ({ type }: Thing) => type instanceof Library && /\/echo\.\w+$/.test(type.name)

function verb(method: MethodCall): Value | undefined {
  const { run, on, name, given } = method
  const methods = /^a(?:ny|ll)$/i.test(name) ? ['ALL'] : [name.toUpperCase()]
  const handler = hasHandlerFirst(on) ? given[1] : given.at(-1)
  // Middleware may be next to the handler, but no plain values: `users.Get("", false, id)`
  if (!handler || given.slice(1).some(({ value }) => typeof value === 'boolean')) return undefined
  if (isService(on)) {
    const route = run.group(new Thing('', on.type), '')
    route.router = run.routerOf(run.group(on, pathOf(run, handler.value)))
    described.set(route, { methods, isIncomplete: true })
    return route
  }
  const isCombined = described.get(on)?.isCombined
  const path = isCombined ? '' : given.length > 1 ? pathOf(run, given[0]!.value) : undefined
  return path !== undefined && addRoute(method, methods, path, handler) ? on : undefined
}

function handle(method: MethodCall): Value | undefined {
  const { run, on, name } = method
  // `mux.Handle(orders.NewHandler(service))`, for a function that returns a path and a handler
  const only = method.given.length === 1 ? run.force(method.given[0]!.value) : undefined
  const given =
    only instanceof List && only.isTuple
      ? only.items.map((value) => ({ value, code: method.given[0]!.code }))
      : method.given
  const handler = given.at(-1)
  if (!handler) return undefined
  const [first, second] = given.slice(0, -1).map(({ value }) => pathOf(run, value))
  // `r.Path("/orders").HandlerFunc(list)`
  if (first === undefined) {
    if (!name.startsWith('Handler') || !isRouter(on) || isRequest(run.force(handler.value))) return undefined
    // `r.PathPrefix("/files").Handler(files)`
    const isPrefix = described.get(on)?.isPrefix
    const route = addRoute(method, [], isPrefix ? '/*' : '', handler)
    if (isPrefix && route instanceof Thing) described.get(route)!.isPrefix = true
    return route
  }
  // WebDAV has further methods.
  if (typeof first === 'string' && /^[A-Z]+$/.test(first))
    return second === undefined ? undefined : addRoute(method, [first], second, handler)
  if (name === 'Add' || name === 'Register') return undefined
  // `r.Handle(method, "/orders", list)`
  const isMethod = typeof first !== 'string' && !startsPath(first) && second !== undefined && startsPath(second)
  if (isMethod) return addRoute(method, [], second, handler)
  const { methods, path } = patternOf(first)
  return addRoute(method, methods, path, handler)
}

/** `_, pattern := mux.Handler(r)` finds the route of a request. */
const isRequest = (value: Value) =>
  value instanceof Thing && value.type instanceof Library && value.type.name === 'net/http.Request'

/** Splits a pattern such as "GET /orders", "GET api.example.com/orders" or "GET:/orders". */
function patternOf(pattern: PathText): { methods: string[]; path: PathText } {
  const [start, ...others] = typeof pattern === 'string' ? [pattern] : pattern.parts
  const [second] = others
  // `method + " /orders"`
  if (start instanceof Thing && typeof second === 'string' && second.startsWith(' '))
    return { methods: [], path: new Text([second.trimStart(), ...others.slice(1)]) }
  if (typeof start !== 'string') return { methods: [], path: pattern }
  // The method may be empty.
  const first = start.trimStart()
  const [all = '', method] = /^([A-Z]+)(?::|\s+)(?:[\w.-]+(?=\/))?/.exec(first) ?? []
  const rest = first.slice(all.length)
  return { methods: method ? [method] : [], path: others.length > 0 ? new Text([rest, ...others]) : rest }
}

function setPrefix({ run, on, given }: MethodCall): Thing {
  run.routerOf(on).inner = run.routerOf(run.group(on, pathOf(run, given[0]?.value ?? null)))
  return on
}

/** Whether a router is one of go-restful, whose methods describe it instead of returning a group. */
const isService = ({ type }: Thing) => type instanceof Library && type.name.endsWith('/go-restful.WebService')

function group(method: MethodCall): Thing | undefined {
  const { run, on, given, call } = method
  // `endpoint.Path()` returns a path.
  if (given.length === 0 && method.name === 'Path') return undefined
  if (isService(on)) return method.name === 'Path' ? setPrefix(method) : on
  const [first, ...others] = given
  const path = first && pathOf(run, first.value)
  const known = described.get(on)
  // `r.NewRoute().Handler(list).Path("/orders")`
  if (known?.route && path !== undefined && /^Path/.test(method.name)) {
    known.route.path = run.join([known.route.path, '/', path])
    return on
  }
  const made = run.group(on, path ?? '')
  const isPrefix = method.name === 'PathPrefix'
  if (known || isPrefix) described.set(made, { ...known, isPrefix })
  for (const each of path === undefined ? given : others) {
    const value = run.force(each.value)
    if (!(value instanceof FunctionValue) || isRequestHandler(value)) continue
    if (value.code.parameters.length > 0) {
      run.force(run.invoke(value, [{ value: made, code: each.code }], call))
      continue
    }
    // `m.Group("/orders", func() { m.Get("", list) })`
    const [router, inner] = [run.routerOf(on), run.routerOf(made)]
    router.within(inner === router ? router.inner : inner, () => run.force(run.invoke(value, [], call)))
  }
  return made
}

/** `r.Mount("/orders", orders.Routes())`; an application's own method may have a name before the path. */
function mount(method: MethodCall): Value | undefined {
  const { run, on, given } = method
  const texts = given.slice(0, Math.max(1, given.length - 1)).map(({ value }) => pathOf(run, value))
  const path = texts.findLast((each) => each !== undefined)
  const handler = given.at(-1)
  if (path === undefined || !handler) return group(method)
  const made = run.group(on, path)
  const value = run.force(handler.value)
  if (given.length < 2 || isText(value)) return made
  const inner = routerBehind(run, value)
  if (inner && matchesWholePath(inner)) topOf(run.routerOf(on)).mount(inner, stripped.get(value as Thing) ?? '')
  else if (inner) run.routerOf(made).mount(inner, '')
  run.addRoute(made, ['ALL'], '', handler, method.call, inner)
  return made
}

/** Whether a router ignores where it is mounted, because it isn't one of the same library. */
const matchesWholePath = ({ thing }: Router): boolean =>
  thing?.type instanceof Library && /ServeMux$|\bgorilla\/mux\./.test(thing.type.name)

/** `m.Route("/orders", "GET,POST", list)` */
function withMethods(method: MethodCall): Value | undefined {
  const { run, given } = method
  const [first, second] = given.map(({ value }) => run.textOf(value))
  const methodsIn = (text: PathText | undefined) => (typeof text === 'string' ? text.split(/[\s,]+/) : [])
  const isMethods = (text: PathText | undefined) => METHOD.test(methodsIn(text)[0] ?? '')
  if (isMethods(first)) return addRoute(method, methodsIn(first), second ?? '', given.at(-1)!)
  return isMethods(second) ? addRoute(method, methodsIn(second), first ?? '', given.at(-1)!) : group(method)
}

function methods(method: MethodCall): Value | undefined {
  const { run, on, name, given } = method
  const texts = given.flatMap(({ value }) => itemsIn(run.force(value)).map((each) => run.textOf(each)))
  const all = texts
    .flatMap((text) => (typeof text === 'string' ? text.split(/\s*,\s*/) : []))
    .filter((text) => METHOD.test(text))
  const isWhole = name === 'Match' || texts.some((text) => text !== undefined && startsPath(text))
  const path = isWhole ? pathOf(run, given[1]?.value ?? null) : undefined
  if (path !== undefined) return addRoute(method, all, path, given.at(-1)!)
  if (all.length === 0) all.push('ALL')
  const { route, isPrefix } = described.get(on) ?? {}
  if (route) {
    route.methods = all
    // Such a handler is for a single path.
    if (isPrefix && all[0] !== 'ALL') route.path = ''
    return on
  }
  const result = run.group(on)
  described.set(result, { methods: all })
  return result
}

/** `server.AddRoutes([]rest.Route{{Method: "GET", Path: "/orders", Handler: list}}, rest.WithPrefix("/v1"))` */
function table(method: MethodCall): undefined {
  const { run, on, given, call } = method
  const values = given.map(({ value }) => run.force(value))
  const prefix = values.find((value): value is Thing => value instanceof Thing && value.fields.has('prefix'))
  const to = prefix ? run.group(on, pathOf(run, prefix.fields.get('prefix')!)) : on
  for (const row of values.flatMap(itemsIn)) {
    const fields = row instanceof Thing ? row.fields : undefined
    const [verb, path, handler] = ['Method', 'Path', 'Handler'].map((name) => fields?.get(name))
    const [known, field] = [run.textOf(verb), run.textOf(path)]
    if (handler !== undefined && field !== undefined)
      addRoute({ ...method, on: to }, typeof known === 'string' ? [known] : [], field, {
        value: handler,
        code: call.code,
      })
  }
}

/** `rata.NewRouter(rata.Routes{{Path: "/orders", Method: "GET", Name: List}}, rata.Handlers{List: list})` */
export function namedRoutes(run: Interpreter, [routes = null, handlers = null]: readonly Value[], call: Call): Thing {
  const router = new Thing('', new Library('rata.Router'))
  const [rows, byName] = [run.force(routes), run.force(handlers)]
  for (const each of (run.language.itemsOf?.(rows) ?? (rows instanceof List ? rows : undefined))?.items ?? []) {
    const row = run.force(each)
    if (!(row instanceof Thing)) continue
    const [method, path, name] = ['Method', 'Path', 'Name'].map((field) => run.textOf(row.fields.get(field)))
    const value = byName instanceof Thing && typeof name === 'string' ? byName.fields.get(name) : undefined
    const { file, code } = row.origin ?? call
    const handler = value === undefined ? undefined : { value, code }
    if (path !== undefined)
      run.addRoute(router, [typeof method === 'string' ? method : 'ALL'], path, handler, { file, code })
  }
  return router
}

function files({ run, on, given, call }: MethodCall, rest: string): Value {
  const path = given.length > 1 ? pathOf(run, given[0]!.value) : undefined
  const isWhole = typeof path === 'string' && path.includes('*')
  if (path !== undefined) run.addRoute(on, ['GET'], isWhole ? path : run.join([path, rest]), undefined, call)
  return on
}

/** Returns the path that an argument contains; undefined for a handler or a function. */
export function pathOf(run: Interpreter, value: Value): PathText | undefined {
  const found = run.force(value)
  if (isText(found)) return found
  const mayBeText =
    found instanceof Thing && (!found.type || (found.type instanceof Library && found.type.name === 'string'))
  const isUnknown = mayBeText && !found.router && found.fields.size === 0
  return isUnknown ? new Text([found]) : undefined
}

/** Whether a function handles requests, and so never adds routes. */
export function isRequestHandler({ code, scope }: Pick<FunctionValue, 'code' | 'scope'>): boolean {
  // `func RegisterHandlers(server *rest.Server, serverCtx *svc.ServiceContext)`
  // `func newSite(app appcontext.AppContext) chi.Router`
  const isRouter = (type: Expression | undefined) =>
    type?.is === 'member' && /^(?:Server|Router|Mux|ServeMux|Engine|Echo|RouterGroup)$/.test(type.name)
  if (isRouter(code.result) || code.parameters.some(({ type }) => isRouter(type))) return false
  return code.parameters.some(({ type }) => {
    if (type?.is !== 'member') return type?.is === 'name' && /^(?:\w*(?<![cC]li)Context|Ctx)$/.test(type.name)
    if (/^(?:ResponseWriter|Request|RequestCtx|RequestContext|Ctx)$/.test(type.name)) return true
    const of = type.of.is === 'name' ? scope.get(type.of.name) : undefined
    return /(?<![cC]li)Context$/.test(type.name) && !(of instanceof Library && /^context$|\bcli\b/.test(of.name))
  })
}

/** Whether the application calls a function for requests. A client may be given a closure that changes the request. */
function answersRequests(value: Value): boolean {
  const fn = value instanceof FunctionValue ? value : handlingFunction(value)
  if (!fn) return false
  const { name, parameters } = fn.code
  return name ? parameters.length > 0 : parameters.length > 1 && isRequestHandler(fn)
}

/** Adds a route if the values of a call or a row are a method, a path and a handler, as only routes have. */
export function assumeRoute(run: Interpreter, given: readonly Given[], call: Call): void {
  const texts = given.flatMap(({ value }) => (typeof value === 'string' ? value : []))
  const path = texts.find((text) => text.startsWith('/'))
  const method = texts.find((text) => METHOD.test(text))
  if (path === undefined || (!method && texts.length !== given.length - 1)) return
  const isRow = call.code.is === 'item'
  const handler = given.findLast(({ value }) => (isRow ? isHandler(value) : answersRequests(value)))
  if (handler) run.assumeRoute([method ?? 'ALL'], path, handler, call)
}
