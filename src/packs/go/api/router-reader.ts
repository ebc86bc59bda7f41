import { once } from '../../../../common/once.ts'
import { joinPath } from '../../shared/http.ts'
import { memberName } from '../../shared/member-name.ts'
import { type Call, callsWithRouter, returnedCall, routersGiven, sharedField, wholeCall } from './given-routers.ts'
import { GROUPS, MOUNTS } from './paths.ts'
import { type Path, Scopes } from './scopes.ts'
import { ARGUMENTS, bare, CHAIN, count, withoutComment } from './syntax.ts'

// The router may be a field: in `s.router.Group("/api")`, its name is `router`.
const ROUTER = String.raw`(?:\w+\.)*(\w+)`
const PATH = String.raw`\(\s*"([^"]*)"`

// `api := r.Group("/api")`, `Server{api: r.Group("/api")}`
const GROUP = new RegExp(String.raw`\b(\w+)\s*(?::?=|:)\s*${ROUTER}(${CHAIN})\.(?:${GROUPS})${PATH}`)
// `admin := api.With(auth)`
const SAME = new RegExp(
  String.raw`\b(\w+)\s*:?=\s*${ROUTER}((?:\.(?:With|Use|NewRoute|Subrouter|Group|Host)${ARGUMENTS})+)()\s*$`,
)
// `api := humachi.New(r, config)`, `api := humaecho.NewWithGroup(e, group, config)`
const ADAPTED = new RegExp(String.raw`\b(\w+)\s*:?=\s*huma\w+\.New(?:\(|WithGroup\([^,()]*,)\s*${ROUTER}()()\s*,`)
// `handle := orders.Handle`
const METHOD_VALUE = new RegExp(String.raw`\b(\w+)\s*:=\s*${ROUTER}(${CHAIN})()\.(?:Handle|HandleFunc|Add)\s*$`)
// Without a parameter, the router itself has another path within the function.
const CLOSURE = new RegExp(String.raw`\b(\w+)(${CHAIN})\.(?:Route|Group)\(\s*(?:"([^"]*)"\s*,\s*)?func\s*\(\s*(\w*)`)
const MOUNT = String.raw`\b(\w+)\.(?:${MOUNTS}"([^"]*)"|Handle\(\s*"([^"]*)"\s*,\s*http\.StripPrefix\(\s*"[^"]*")\s*,\s*`
// The variable may be wrapped in middleware: `auth(orders)`.
const MOUNTED_VARIABLE = new RegExp(
  String.raw`${MOUNT}(?:(?!new|make|\w*(?:[rR]out|[hH]andler))[a-z]\w*\(){0,4}(\w+)\s*\)`,
)
// `orders, err := orderapi.New(db)`, but not the routers of libraries
const MADE =
  /^\s*(\w+)(?:\s*,\s*\w+)*\s*:=\s*(?!(?:chi|echo|fiber|gin|http|httprouter|mux|routegroup)\.)([A-Za-z_][\w.]*)\(/
// `api := v2.NewAPI(e, group)` adds its routes to the group.
const MAKES_API = /(?:^|\.)(?:[nN]ew|[cC]reate|[mM]ake)\w*API$/
// `orders.Routes()`, `orders.Handler{}.Routes()`, `orders.New(db).Routes()`
const MOUNTED_CALL = new RegExp(
  String.raw`${MOUNT}(?!http\.)(\w+(?:\.\w+)*)(?:\{\}((?:\.\w+)+))?(?:${ARGUMENTS}((?:\.\w+)+))?\(`,
)
// `r.Route("/orders", orders.Routes)`, `r.Group(newHandler(db).Routes)`, `r.Route("/orders", orders.Routes(db))`
const MOUNTED_FUNCTION = new RegExp(
  String.raw`\b(\w+)(${CHAIN})\.(?:Route\(\s*"([^"]*)"\s*,|Group\()\s*(?!func\b)([A-Za-z_][\w.]*)(?:${ARGUMENTS}((?:\.\w+)+))?\s*[()]`,
)
// `m.SetURLPrefix("/api")`
const PREFIXED = new RegExp(String.raw`\b(\w+)\.SetURLPrefix${PATH}`)
const MAY_GROUP = new RegExp(
  String.raw`\.(?:${GROUPS}|With|Use|NewRoute|Subrouter|Host|Handle|HandleFunc|Add)\b|huma\w+\.New`,
)
const CHAINED_GROUP = new RegExp(String.raw`\.(?:${GROUPS})${PATH}`, 'g')

const FUNCTION = /^func\s+(?:\(\s*(?:(\w+)\s+)?\*?(\w+)[^)]*\)\s*)?(\w+)\s*(?:\[[^\]]*\]\s*)?\(\s*(\w*)/
// `add := func(r chi.Router) {`
const LOCAL_FUNCTION = /\b(\w+)\s*:?=\s*func\s*\(/
const RETURNS_ROUTER = /\)\s*\*?(?:\w+\.)?\w*(?:Router|Handler|Engine|Mux|Group)\s*\{/
// `return r.Group("/api")`
const RETURNED_GROUP = new RegExp(String.raw`^\s*return\s+${ROUTER}(${CHAIN})\.(?:${GROUPS})${PATH}`)
const LOOP = /\bfor\s+\w+\s*,\s*(\w+)\s*:=\s*range\s+(?:\w+\.)*(\w*)/
// `modules[i].Routes(api)`
const INDEX = /\[\w+\]\.(?=\w+\()/
const FUNCTION_FIELD = /^\s+(\w+)\s+func\(/
const MAY_LIST = /\bappend\(|\]\s*=|\]\w/
const FUNCTION_NAMED = /^(?:"[^"]*"\s*:\s*)?((?:\w+\.)*\w+)(?:\.\.\.)?$/
const LISTS = [
  // `setups = append(setups, orders.Register)`
  /\b(\w+)\s*=\s*append\(\s*(?:\w+\.)*\1\s*,([^()]*)\)/,
  // `setups["orders"] = orders.Register`
  /\b(\w+)\[[^\]]*\]\s*=\s*([\w.]+)\s*$/,
  // `setups := []func(*gin.RouterGroup){orders.Register}`, `var setups = map[string]Setup{"orders": orders.Register}`
  /\b(\w+)\s*:?=\s*(?:\[\w*\]|map\[\w+\])(?:func\(.*\)|[\w.]+)\s*\{([^{}()]*)(?:\}|$)/,
]
const MOST_LIST_LINES = 100
const LOCAL = /\b(\w+)(?:\s*,\s*\w+)*\s*:=|\bvar\s+(\w+)/
// `api = router.Group("/api")` sets a variable that is declared elsewhere.
const SET = /^\s*\w+\s*=/
// `s.api = router.Group("/api")`, `Server{api: router.Group("/api")}`
const FIELD_SET = /^\s*(?:\w+\.)+\w+\s*=|\w:\s*[\w.]+\(/

// `handler.APIRouter = api`: other packages add routes to `handler.APIRouter`.
const SHARED = /^\s*(?:\w+\.)+([A-Z]\w*Router) =\s*(\w+)\s*$/

/** Returns "orders.Handler.Routes" for `orders.NewHandler(db).Routes`, and "orders.Routes" for `orders.New(db).Routes`. */
const madeBy = (maker: string, member: string | undefined) =>
  member ? maker.replace(/\.New$/, '').replace(/(?<![^.])[nN]ew(?=[A-Z])/, '') + member : maker

/** Returns the path of the groups that are chained to a router. */
export const chained = (chain: string) =>
  chain && joinPath(...Array.from(chain.matchAll(CHAINED_GROUP), ([, path = '']) => path))

/** Whether the router that a call gets has a path, or comes from the function's callers. */
const hasPlace = ({ path }: Call) => path.prefix !== '/' || path.given === true

/** Reads the routers of a file line by line. */
export class RouterReader {
  /** Groups by name alone: a field may be set in one function and used in another. */
  readonly fields = new Map<string, Path>()
  /** Where routers of the file are mounted, by `routerKey`. */
  readonly mounted = new Map<string, Path>()
  /** By `routerKey`: the function that returned the value of a variable. */
  readonly makers = new Map<string, string>()
  /** By function: the group that it returns. */
  readonly returned = new Map<string, Path>()
  readonly #lines: readonly string[]
  readonly #scopes = new Scopes()
  readonly #calls: Call[] = []
  /** Calls with a router that has no path yet. It may be mounted further down. */
  readonly #others: Call[] = []
  /** Of the current function: the lists over which its loops run, by variable. */
  readonly #loopVariables = new Map<string, string>()
  /** Functions that may be called with a router from a list. */
  readonly #listed: { fn: string; list: string }[] = []
  readonly #takingRouters = new Set<string>()
  readonly #functionFields = once(() => new Set(this.#lines.flatMap((line) => FUNCTION_FIELD.exec(line)?.[1] ?? [])))
  #parameters = ''
  #fn: string | undefined
  #returnsRouter = false
  #depth = 0

  constructor(lines: readonly string[]) {
    this.#lines = lines
  }

  /** Returns the functions that get or create routers. */
  read(): readonly Call[] {
    for (const index of this.#lines.keys()) this.#readLine(index)
    this.#calls.push(...this.#callsFromLists())
    const hasPath = (key: string) => this.mounted.has(key) || this.returned.has(this.makers.get(key) ?? '')
    const isField = ({ free, name }: Path) => !!free && this.fields.has(name)
    const all = [...this.#calls, ...this.#others.filter(({ path }) => hasPath(routerKey(path)) || isField(path))]
    // `return orders.New(api)` returns a handler whose routes are on the given router.
    const given = new Set(all.flatMap(({ fn, mounted }) => (mounted ? [] : fn)))
    return all.filter(({ fn, mounted, path }) => !(mounted && !path.name && given.has(fn)))
  }

  /** Returns the path to which a router adds routes on a line. */
  pathAt(line: number, name: string, ...parts: readonly string[]): Path {
    const known = this.#scopes.find(name, line) ?? this.fields.get(name)
    const path = known ?? { name, fn: this.#fn, prefix: '', free: true }
    return { ...path, prefix: parts.some(Boolean) ? joinPath(path.prefix, ...parts) : path.prefix || '/' }
  }

  #readLine(index: number): void {
    const raw = this.#lines[index] ?? ''
    const line = withoutComment(raw)
    const header = FUNCTION.exec(line)
    if (header) this.#readFunction(index, header)
    else this.#readCalls(index)
    if (MAY_LIST.test(line)) this.#readList(index, line)
    // These checks exclude most lines much faster than the patterns.
    if (/\.(?:Mount\w*|Handle|Route|Group)\(/.test(line)) this.#readMount(index, wholeCall(this.#lines, index))
    if (this.#returnsRouter && line.includes('return')) this.#readReturned(index)
    if (line.includes('.SetURLPrefix(')) this.#readPrefix(index, line)
    if (line.includes('=') || line.includes('var') || line.includes('Group(')) this.#readVariable(index, line)
    if (line.includes('func')) this.#readClosure(index, line)
    if (raw.includes('{') || raw.includes('}')) this.#readBraces(index, bare(raw))
  }

  #readFunction(index: number, [, receiver, type, name, first]: RegExpExecArray): void {
    const fn = type ? `${type}.${name}` : name
    this.#fn = fn
    this.#loopVariables.clear()
    this.#parameters = (this.#lines[index] ?? '').replace(/^func\s*(?:\([^)]*\)\s*)?\w+/, '')
    this.#returnsRouter = RETURNS_ROUTER.test(this.#lines[index] ?? '')
    for (const given of [receiver, first])
      if (given) this.#scopes.bind(given, { name: given, fn, prefix: '' }, index, this.#depth + 1)
    const routers = routersGiven(this.#lines, index)
    if (routers.length > 0) this.#takingRouters.add(name ?? '')
    for (const router of routers)
      this.#scopes.bind(router, { name: router, fn, prefix: '', given: true }, index, this.#depth + 1)
  }

  #callsAt(index: number): Call[] {
    const pathOf = (name: string, chain = '') => this.pathAt(index, name, chained(chain))
    return callsWithRouter(wholeCall(this.#lines, index).replace(INDEX, '.'), pathOf)
  }

  #readCalls(index: number): void {
    const line = this.#lines[index] ?? ''
    const [, variable, list = ''] = (line.includes('range') && LOOP.exec(line)) || []
    if (variable) this.#loopVariables.set(variable, list)
    if (!line.includes('(')) return
    for (const call of this.#callsAt(index)) {
      const all = hasPlace(call) ? this.#calls : this.#others
      const list = this.#loopVariables.get(call.fn.replace(/\.\w+$/, ''))
      const isFunction = list && !call.fn.includes('.')
      if (all === this.#calls && this.#isValue(call.fn)) all.push({ ...call, ofValue: true })
      all.push(list === undefined ? call : { ...call, ofSeveral: true, fn: isFunction ? list : call.fn })
    }
  }

  /** Whether a name is that of a variable or a field with a function. */
  #isValue(name: string): boolean {
    if (name.includes('.')) return this.#functionFields().has(memberName(name))
    return this.#loopVariables.has(name) || new RegExp(`[(,]\\s*${name}\\s`).test(this.#parameters)
  }

  #readList(index: number, line: string): void {
    const [all = '', list = '', first = ''] = LISTS.map((form) => form.exec(line)).find(Boolean) ?? []
    if (!list) return
    let values = first
    if (/\{[^}]*$/.test(all))
      for (let next = index + 1; next < index + MOST_LIST_LINES && !/[{}]/.test(this.#lines[next] ?? '}'); next++)
        values += withoutComment(this.#lines[next] ?? '')
    for (const value of values.split(',')) {
      const [, fn] = FUNCTION_NAMED.exec(value.trim()) ?? []
      if (fn) this.#listed.push({ fn, list })
    }
  }

  /** Returns the calls of listed functions, which have the path of the loops over their lists. */
  #callsFromLists(): Call[] {
    const looped = new Set(this.#calls.flatMap(({ fn, ofSeveral }) => (ofSeveral ? fn : [])))
    return this.#listed.flatMap(({ fn, list }) =>
      looped.has(list) || this.#takingRouters.has(memberName(fn))
        ? { fn, path: { name: list, fn: list, prefix: '' } }
        : [],
    )
  }

  #readMount(index: number, line: string): void {
    const [, on = '', path = '', stripped = '', variable] = MOUNTED_VARIABLE.exec(line) ?? []
    if (variable) {
      const key = routerKey({ fn: this.#fn, name: variable })
      const mountedAt = this.pathAt(index, on, path, stripped)
      this.mounted.set(key, mountedAt)
      const variableMaker = this.makers.get(key)
      if (variableMaker) this.#addMounted(variableMaker, mountedAt)
    }
    const [, onto = '', callPath = '', strippedPath = '', maker, method = '', ofMade] = MOUNTED_CALL.exec(line) ?? []
    if (maker) this.#addMounted(madeBy(maker + method, ofMade), this.pathAt(index, onto, callPath, strippedPath))
    const [, above = '', chain = '', routePath = '', given, ofResult] = MOUNTED_FUNCTION.exec(line) ?? []
    if (given) this.#addMounted(madeBy(given, ofResult), this.pathAt(index, above, chained(chain), routePath))
  }

  /** The returned router is mounted where the callers mount the result. */
  #readReturned(index: number): void {
    const [, group, chain = '', path = ''] = RETURNED_GROUP.exec(this.#lines[index] ?? '') ?? []
    if (group) {
      const fn = this.#fn ?? ''
      const returned = this.pathAt(index, group, chained(chain), path)
      this.returned.set(fn, returned)
      // `serve(s.Router())` gets the router like a field.
      if (fn.includes('.')) this.fields.set(memberName(fn), returned)
      return
    }
    const [, variable = ''] = /^\s*return\s+(\w+)\b(?!\s*[.({])/.exec(this.#lines[index] ?? '') ?? []
    const made = this.makers.get(routerKey({ fn: this.#fn, name: variable }))
    const maker = made ?? returnedCall(this.#lines, index)
    if (maker) this.#addMounted(maker, { name: '', fn: this.#fn, prefix: '' })
  }

  #addMounted(fn: string, path: Path): void {
    this.#calls.push({ fn, mounted: true, path })
  }

  #readPrefix(index: number, line: string): void {
    const [, name = '', path] = PREFIXED.exec(line) ?? []
    if (path) this.#scopes.bind(name, this.pathAt(index, name, path), index + 1, this.#depth)
  }

  #readVariable(index: number, line: string): void {
    const [, field, router = ''] = (line.includes('Router =') && SHARED.exec(line)) || []
    if (field) this.#calls.push({ fn: sharedField(field), path: this.pathAt(index, router), held: true })
    const [, group, parent = '', chain = '', path = ''] =
      (MAY_GROUP.test(line) &&
        (GROUP.exec(line) ?? SAME.exec(line) ?? METHOD_VALUE.exec(line) ?? ADAPTED.exec(line))) ||
      []
    if (!group) {
      this.#readDeclaration(index, line)
      return
    }
    const found = this.pathAt(index, parent, chained(chain), path)
    if (SET.test(line)) this.#calls.push({ fn: group, path: found, held: true })
    else if (FIELD_SET.test(line)) this.#calls.push({ fn: `.${group}`, path: found, ofSeveral: true })
    if (parent !== group) this.fields.set(group, found)
    this.#scopes.bind(group, found, index + 1, this.#depth)
  }

  /** A new variable hides a router with the same name. */
  #readDeclaration(index: number, line: string): void {
    const [, local = '', name = local] = LOCAL.exec(line) ?? []
    if (!name) return
    const [, made = '', maker] = MADE.exec(line) ?? []
    if (maker) this.makers.set(routerKey({ fn: this.#fn, name: made }), maker)
    const making = maker && MAKES_API.test(maker) ? this.#callsAt(index).find(({ fn }) => fn === maker) : undefined
    if (making && hasPlace(making)) {
      this.#scopes.bind(made, making.path, index + 1, this.#depth)
      return
    }
    // Other files of the package may use its variables, and set them.
    const isShared = this.#depth === 0 && routersGiven(this.#lines, index).includes(name)
    const path: Path = isShared ? { name, fn: name, prefix: '', given: true } : { name, fn: this.#fn, prefix: '' }
    this.#scopes.bind(name, path, index + 1, this.#depth)
  }

  #readClosure(index: number, line: string): void {
    const [, name] = LOCAL_FUNCTION.exec(line) ?? []
    for (const router of name ? routersGiven(this.#lines, index) : [])
      this.#scopes.bind(router, { name: router, fn: name, prefix: '', given: true }, index, this.#depth + 1)
    const [, on, chain = '', path = '', parameter] = CLOSURE.exec(line) ?? []
    if (!on) return
    const within = this.pathAt(index, on, chained(chain), path)
    const router: Path = parameter ? { ...within, given: true } : within
    this.#scopes.bind(parameter || on, router, index + 1, this.#depth + 1)
  }

  #readBraces(index: number, code: string): void {
    this.#depth += count(code, '{') - count(code, '}')
    if (!code.includes('}')) return
    this.#scopes.close(this.#depth, index)
    if (this.#depth === 0) this.#fn = undefined
  }
}

export const routerKey = ({ fn, name }: Pick<Path, 'fn' | 'name'>) => `${fn}#${name}`
