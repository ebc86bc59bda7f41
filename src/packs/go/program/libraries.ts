/*
 * Tells the Go interpreter what library names mean: built-ins, constants, default values in struct
 * tags, conversions and calls that build routers. A call of a library name is first looked up by
 * its exact name in a table, then matched against patterns, and finally becomes a `Thing` that
 * carries the library name as its type. A call of a member on a `Thing` is offered to the iris
 * application first and to the common router methods after that. Routes aren't returned but
 * recorded through the interpreter, so a call may add a route and still yield undefined.
 */
import type { Call, Given, Interpreter, Language } from '../../program/language.ts'
import { asDefault } from '../../program/operations.ts'
import { ClassValue, isText, itemsIn, Library, List, Thing, type Value } from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import { callBeego, controllerRoutes } from './beego.ts'
import { callApplication, createApplication } from './iris.ts'
import {
  assumeRoute,
  callRouterMethod,
  isRouter,
  isRouterMethod,
  namedRoutes,
  pathOf,
  stripPrefix,
  wrapped,
} from './router-methods.ts'
import { changed, formatted, gatewayPath } from './texts.ts'

/**
 * Names without an entry in `FUNCTIONS`, such as `copy` or `int`, still resolve to a `Library` and
 * take the general path through `callLibrary`.
 */
const BUILT_IN = new Set(
  'append make new len panic print println copy delete close string error any int bool byte'.split(' '),
)

type LibraryFunction = (
  run: Interpreter,
  values: readonly Value[],
  given: readonly Given[],
  call: Call,
) => Value | undefined

/**
 * Bounds the list that one `append` returns, so appending in a loop can't grow it without end.
 * Later items are dropped.
 */
const MOST_ITEMS = 5000

const joined: LibraryFunction = (run, values) => run.whenNeeded(values, () => run.join(values, '/'))

/**
 * `http.Handle`, `http.HandleFunc` and `http.DefaultServeMux` each create a new `Thing`, so this
 * one type and the name `http` are what they have in common.
 */
const defaultMux = new Library('net/http.ServeMux')
/** The functions of `net/http` add routes to a common router. */
const onDefaultMux =
  (name: string): LibraryFunction =>
  (run, _, given, call) =>
    callRouterMethod({ run, on: new Thing('http', defaultMux), name, given, call })

/**
 * A list type gives an empty list that keeps the item type. Any other type gives a `Thing` of that
 * type.
 */
const created: LibraryFunction = (run, [first = null]) => {
  const type = run.force(first)
  return type instanceof List ? new List([], type.type) : new Thing('', type)
}

/** `make(map[string]Handler)` */
const made: LibraryFunction = (run, values, given, call) => {
  // `make([]Order, 3)` stays an empty list, since the length isn't read. Only a `Thing`, as for a
  // map, is marked as a record.
  const value = created(run, values, given, call)
  if (value instanceof Thing) value.isRecord = true
  return value
}

/** `json.Unmarshal(data, &order)`, for data that `json.Marshal` has returned */
const unmarshaled: LibraryFunction = (run, [data = null, target = null]) => {
  // `Marshal` returns the value itself in a list of one item, so in `data, err :=
  // json.Marshal(order)` the name `data` can stand for `order`. That is why the fields can be
  // copied here without parsing any JSON.
  const [from, to] = [run.force(data), run.force(target)]
  // Changes the target in place: a field with the same name is replaced, and other fields stay.
  if (from instanceof Thing && from.isRecord && to instanceof Thing)
    for (const [name, value] of from.fields) to.fields.set(name, value)
  return undefined
}

/**
 * The keys are the import path and the name. A match here wins over the patterns in `callLibrary`.
 */
const FUNCTIONS: Readonly<Record<string, LibraryFunction>> = {
  append: (run, [first = null, ...others]) => {
    // Builds a new list and leaves the first one as it is. A first value that isn't a list counts
    // as empty, so `append(nil, a)` gives a list of `a`.
    const list = run.force(first)
    const items = list instanceof List ? list.items : []
    return new List([...items, ...others].slice(0, MOST_ITEMS), list instanceof List ? list.type : undefined)
  },
  string: (_, [value]) => value,
  // `func mount(r *gin.Engine, prefix ...string) { if len(prefix) > 0 { … } }`
  len: (run, [value = null]) => {
    const list = run.force(value)
    // The length is only given if the list is known to be complete. Otherwise it is undefined, not
    // a number that may be too low.
    return list instanceof List && list.isComplete ? list.items.length : undefined
  },
  make: made,
  new: created,
  'encoding/json.Marshal': (_, [value = null]) => new List([value]),
  'encoding/json.Unmarshal': unmarshaled,
  'fmt.Sprintf': (run, values) => run.whenNeeded(values, () => formatted(run, values)),
  'github.com/grpc-ecosystem/grpc-gateway/runtime.NewPattern': (run, values) => gatewayPath(run, values),
  'github.com/grpc-ecosystem/grpc-gateway/runtime.MustPattern': (_, [pattern]) => pattern,
  // `server.AddRoutes(rest.WithMiddlewares([]rest.Middleware{auth}, routes...))`
  'github.com/zeromicro/go-zero/rest.WithMiddlewares': (run, [, ...routes]) =>
    new List(routes.flatMap((each) => itemsIn(run.force(each)))),
  'github.com/tedsuo/rata.Routes': (_, [routes]) => routes,
  'github.com/tedsuo/rata.NewRouter': (run, values, _, call) => namedRoutes(run, values, call),
  'path.Join': joined,
  'net/url.JoinPath': joined,
  'net/http.Handle': onDefaultMux('Handle'),
  'net/http.HandleFunc': onDefaultMux('HandleFunc'),
  // Adds `/debug/` to all paths.
  'tailscale.com/tsweb.Debugger': (run, [mux = null]) => run.group(run.force(mux), '/debug'),
  'net/http.StripPrefix': (run, [prefix = null, handler = null]) => stripPrefix(run, prefix, run.force(handler)),
}

/** `huma.Register(api, huma.Operation{Method: "GET", Path: "/orders"}, list)`, `fuego.Get(server, "/orders", list)` */
function addTo(run: Interpreter, name: string, given: readonly Given[], call: Call): Value | undefined {
  const [api, operation] = given.map(({ value }) => run.force(value))
  // With two arguments, the second one is the handler. Without a second or third argument nothing
  // happens, which is also why `operation` can be relied on for groups.
  const handler = given[2] ?? given[1]
  if (!(api instanceof Thing) || !handler) return undefined
  if (name.endsWith('Group')) return run.group(api, pathOf(run, operation!))
  const fields = operation instanceof Thing ? operation.fields : undefined
  // `huma.Register` names the method in its record, while `fuego.Get` has it in its own name and
  // gives `GET`. A method that isn't known as text becomes `ALL`.
  const method = name === 'Register' ? run.textOf(fields?.get('Method')) : name.toUpperCase()
  // Without a `Path` field, the second argument is itself the path, as in `fuego.Get(server,
  // "/orders", list)`.
  const path = run.textOf(fields?.get('Path') ?? operation)
  if (path !== undefined) run.addRoute(api, [typeof method === 'string' ? method : 'ALL'], path, handler, call)
  return undefined
}

// `http.HandlerFunc(list)`, `echo.WrapHandler(handler)`
const ADAPTS = /(?:HandlerFunc|WrapHandler|Wrap[FH]|HTTPHandlerFunc|\.Handler)$/

function callLibrary(run: Interpreter, callee: Library, given: readonly Given[], call: Call): Value | undefined {
  const { name } = callee
  const values = given.map(({ value }) => value)
  // The order of the checks matters from here on: exact names come first, then patterns for
  // certain libraries, and the guesses by argument or by name ending come last.
  const known = FUNCTIONS[name]
  if (known) return known(run, values, given, call)
  const member = memberName(name)
  // `mux.HandleFunc(pat.Get("/orders"), list)`
  if (/^goji\.io\/pat\.[A-Z]/.test(name))
    return run.join([member === 'New' ? '' : `${member.toUpperCase()} `, values[0] ?? ''])
  // The empty `Thing` stands for text that `changed` gives no result for.
  if (name.startsWith('strings.')) return run.whenNeeded(values, () => changed(run, member, values) ?? new Thing())
  if (/\b(?:huma|fuego)\.(?:Register|(?:New)?Group|Get|Post|Put|Patch|Delete|All)$/.test(name))
    return addTo(run, member, given, call)
  // `rest.MakeRouter(rest.Get("/orders", list))`
  if (/\/go-json-rest\/rest\.(?:Get|Post|Put|Patch|Delete|Head|Options)$/.test(name) && given[1]) {
    // This call has no router among its arguments, so the route is added to a `Thing` of its own.
    run.addRoute(new Thing(), [member.toUpperCase()], pathOf(run, values[0]!) ?? '', given[1], call)
    return undefined
  }
  if (/\/beego\b/.test(name)) return callBeego(run, member, given, call)
  if (/\/iris\/mvc\.(?:New|Configure)$/.test(name)) return createApplication(run, given, call)
  if (member === 'WithPrefix') {
    const option = new Thing()
    option.fields.set('prefix', values[0] ?? null)
    return option
  }
  // Middleware, and adapters of other libraries: `cors.Handler(r)`, `humachi.New(r, config)`
  const inner = values.findLast((value): value is Thing => value instanceof Thing && !!value.router)
  // Comes before the check of `ADAPTS`, so an adapter around a router goes through `wrapped`
  // instead of returning its argument as it is.
  if (inner) return wrapped(name, inner)
  // An adapter with a single argument that isn't text stands for that argument:
  // `http.HandlerFunc(list)` is `list`.
  if (ADAPTS.test(name) && given.length === 1 && !isText(values[0])) return values[0]
  const result = new Thing('', new Library(name))
  // `gin.Default()`, `chi.NewRouter()`
  if (isRouter(result) && /^(?:New\w*|Default|Classic)$/.test(member)) run.routerOf(result)
  return result
}

/**
 * `net/http.MethodGet` fills the first group with `Get`, which still needs upper case. `echo.GET`
 * fills the second group, which is used as it is.
 */
const METHOD_CONSTANT =
  /\.Method(Get|Post|Put|Patch|Delete|Head|Options|Connect|Trace)$|\becho\.(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE)$/

/** The meaning of Go's libraries for routes. */
export const goLibraries: Omit<Language, 'mayAddRoutes'> = {
  constructorName: '',
  selfName: '',
  isRouterMethod,
  builtIn: (name) => (BUILT_IN.has(name) ? new Library(name) : undefined),
  constant(name, run) {
    if (/\/beego\b.*\.GlobalControllerRouter$/.test(name)) return controllerRoutes(run)
    if (name === 'net/http.DefaultServeMux') return new Thing('http', defaultMux)
    const [, method, ofEcho] = METHOD_CONSTANT.exec(name) ?? []
    return method?.toUpperCase() ?? ofEcho
  },
  // ``type Config struct { Path string `default:"/orders"` }``, with `envDefault` or `env-default` in some libraries
  memberOf(value, name) {
    // Only a type declared in the code has tags. For other values the search runs on an empty text
    // and finds nothing.
    const type = value instanceof Thing && value.type instanceof ClassValue ? value.type : undefined
    const [, text] = /\b(?:env-?)?default:"([^"]*)"/i.exec(type?.code.tags?.get(name) ?? '') ?? []
    return text === undefined ? undefined : asDefault(text)
  },
  // `Orders{{Id: 1}, {Id: 2}}`
  itemsOf: (value) =>
    value instanceof Thing && value.isRecord && !value.keys && value.fields.has('0')
      ? new List([...value.fields.values()])
      : undefined,
  // `Path("/orders")`, `Orders(list)`
  convert({ code }, value) {
    // A `Thing` with `later` isn't computed yet, so it doesn't count as an object and passes
    // through the conversion.
    const isObject = value instanceof Thing && !value.later
    // `Path("/orders")` gives the text back. Undefined is returned for objects and for types with
    // fields or embedded types.
    return isObject || code.fields.size > 0 || code.embedded ? undefined : value
  },
  callLibrary,
  callMember: (run, on, name, given, call) =>
    on instanceof Thing && name
      ? (callApplication(run, on, name, given, call) ?? callRouterMethod({ run, on, name, given, call }))
      : undefined,
  assumeRoute,
}
