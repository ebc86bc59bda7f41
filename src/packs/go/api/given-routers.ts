import { givingPath } from '../../shared/given-paths.ts'
import { joinPath } from '../../shared/http.ts'
import type { Path } from './scopes.ts'
import { ARGUMENTS, CHAIN, count, withoutComment } from './syntax.ts'

/** `fn` adds routes to a path: it gets the router there, or creates the one to mount. */
export interface Call {
  fn: string
  path: Path
  mounted?: true
  /** `fn` is a variable with the router, not a function. */
  held?: true
  /** `fn` is the method of a loop's variable, whose types differ. */
  ofSeveral?: true
  /** `fn` is a variable or a field that contains a function. */
  ofValue?: true
}

// `orders.Register(api)`, `register[Order](api)`
const CALL = new RegExp(String.raw`(?<![\w.])([A-Za-z_][\w.]*)(?=(?:\[[\w.]+\])?(${ARGUMENTS}))`, 'g')
// `api`, `s.Router()`, `s.router.Group("/orders", auth)`, `r.PathPrefix("/orders").Subrouter()`, `orders.Handle`
const GIVEN = new RegExp(
  String.raw`^(?:\w+\.)*?(\w+)(?:(?<=Router)\(\))?(${CHAIN}\.(?:\w*Group|PathPrefix)${ARGUMENTS})?(?:\.Subrouter\(\))?(?:\.(?:Handle|HandleFunc|Add))?$`,
)
// `server.handler.APIRouter`
const IS_SHARED = /^\s*(?:\w+\.)+[A-Z]\w*Router\s*$/
/** Returns the name under which all packages find the router in an exported field. */
export const sharedField = (field: string) => `@${field}`

// Generated servers take a path of their own:
// `api.HandlerWithOptions(h, api.ChiServerOptions{BaseURL: "/api", BaseRouter: r})`
const OPTIONS = /ServerOptions\{(.*)\}/
const BASE_URL = /(?:WithBaseURL\(.*,|\bBaseURL:)\s*"([^"]+)"/
// `registerOrders("/orders")` on an object that holds the router
const REGISTERS = /(?:^|\.)(?:[rR]egister|[aA]dd|[sS]etup|[mM]ount)(?!Group)[A-Z]\w*$/
const ONLY_PATH = /^\(\s*"(\/[^"]*)"\s*\)$/
const PATH_GIVEN = /,\s*"(\/[^"]*)"/
const NO_FUNCTION = /^(?:func|if|for|switch|return|make|len|append|new|go|defer|panic|print|println)$/

// `serve(orders.Routes)`, `Server{Add: orders.Routes}`, but not `provide(newRouter)`, which creates one
const GIVEN_FUNCTION =
  /\b(?=\w)(?<=(?:[({,:]|^)[ \t]*)(?:\w+\.)?(?!new|New|[cC]reate|[mM]ake|[bB]uild)\w*(?:Route|Register|Setup|Mount|(?:register|setup|mount)[A-Z])\w*(?=[ \t]*[,)}])/gm

/** Returns the functions that a text uses as values, and that may add routes. */
export const functionsGiven = (text: string): string[] => [...new Set(text.match(GIVEN_FUNCTION))]

// Types of libraries, and the application's own routers: `r server.Router`
const ROUTER_TYPE = String.raw`\b(\w+)\s+\*?(?:(?:chi|mux|gin|echo|fiber|http|httprouter|huma|iris)\.(?:API|IRoutes|Group|Engine|Echo|ServeMux|Mux|App|Party)|(?:\w+\.)?\w*Router(?:Group)?)\b`
const ROUTER_TYPES = new RegExp(ROUTER_TYPE, 'g')
/** Whether a function of the text gets a router as an argument. */
export const takesRouter = (text: string): boolean => TAKES_ROUTER.test(text)
const TAKES_ROUTER = new RegExp(String.raw`^func\b.*[(,]\s*${ROUTER_TYPE}`, 'm')
const MOST_PARAMETER_LINES = 12

/** Returns the parameters that are routers, of the function that begins on a line. */
export function routersGiven(lines: readonly string[], index: number): string[] {
  const [parameters = ''] = lines
    .slice(index, index + MOST_PARAMETER_LINES)
    .join('\n')
    .split('{', 1)
  return Array.from(parameters.matchAll(ROUTER_TYPES), ([, name = '']) => name)
}

/**
 * Returns the calls that may get a router. Of several names, the one with a path counts, or else one that comes from
 * elsewhere.
 */
export function callsWithRouter(line: string, pathOf: (name: string, chain?: string) => Path): Call[] {
  return [...line.matchAll(CALL)].flatMap(([, fn = '', list = '']): Call[] => {
    if (NO_FUNCTION.test(fn)) return []
    const [, only] = (REGISTERS.test(fn) && ONLY_PATH.exec(list)) || []
    if (only) {
      const path = pathOf(fn.split('.').at(-2) ?? '')
      return [{ fn, path: { ...path, prefix: givingPath(path.prefix, only) }, held: true }]
    }
    const options = OPTIONS.exec(list)?.[1]
    const paths = (options ?? list.slice(1, -1)).split(/,(?![^()]*\))/).flatMap((argument): Path[] => {
      const [, router, chain] = GIVEN.exec(argument.replace(options ? /^\s*\w+:/ : '', '').trim()) ?? []
      if (!router) return []
      const path = pathOf(router, chain)
      const shared: Path = { ...path, fn: sharedField(router), given: true }
      return [path.free && IS_SHARED.test(argument) ? shared : path]
    })
    const path = paths.find(({ prefix }) => prefix !== '/') ?? paths.find(({ given }) => given)
    const [, base = ''] = BASE_URL.exec(fn + list) ?? []
    const [, given] = (path || REGISTERS.test(fn) ? PATH_GIVEN.exec(list) : undefined) ?? []
    const prefixOf = (prefix: string) => (given && !base ? givingPath(prefix, given) : joinPath(prefix, base))
    return (path ? [path] : paths).map((each) => ({ fn, path: { ...each, prefix: prefixOf(each.prefix) } }))
  })
}

// `orders.New(orders.Config{`
const OPENS_LITERAL = /[\w.]\{\s*$/

/** Adds the lines on which a call continues, without those of a struct in it. */
export function wholeCall(lines: readonly string[], index: number): string {
  let call = withoutComment(lines[index] ?? '')
  if (OPENS_LITERAL.test(call) && count(call, '(') > count(call, ')') && !call.includes('ServerOptions{')) {
    const [indent = ''] = /^\s*/.exec(call) ?? []
    const end = lines.slice(index + 1, index + MOST_LITERAL_LINES).find((each) => each.startsWith(`${indent}}`))
    return end ? call.trimEnd() + withoutComment(end).trim() : call
  }
  if (!/(?:[(,]|ServerOptions\{)\s*$/.test(call)) return call
  for (let next = index + 1; next < index + MOST_PARAMETER_LINES; next++) {
    if (count(call, '(') <= count(call, ')') || (call.includes('{') && !call.includes('ServerOptions{'))) break
    call += ` ${withoutComment(lines[next] ?? '').trim()}`
  }
  return call
}

const RETURNED_CALL = /^\s*return\s+&?(?!http\.)([A-Za-z_][\w.]*)(?:\{.*\})?((?:\.\w+)*)\(/
const RETURNED_LITERAL = /^(\s*)return\s+&?([A-Za-z_][\w.]*)\{\s*$/
const MOST_LITERAL_LINES = 40

/** Returns "orders.Routes" for `return orders{db}.Routes()`. The literal may have several lines. */
export function returnedCall(lines: readonly string[], index: number): string | undefined {
  const line = withoutComment(lines[index] ?? '')
  const [, called, method = ''] = RETURNED_CALL.exec(line) ?? []
  if (called) return called + method
  const [, indent = '', type] = RETURNED_LITERAL.exec(line) ?? []
  if (!type) return undefined
  const end = lines.slice(index + 1, index + MOST_LITERAL_LINES).find((each) => each.startsWith(`${indent}}`))
  const [, ofLiteral] = /^\s*\}((?:\.\w+)+)\(/.exec(end ?? '') ?? []
  return ofLiteral && type + ofLiteral
}
