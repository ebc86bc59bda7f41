import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { chi, echo, fiber, gin, gorilla, nethttp } from '../examples/api.ts'
import { handlerRef } from '../handler-ref.ts'
import { TEST_PACKAGE } from '../packages.ts'
import { takesRouter } from './given-routers.ts'
import { eachPath, linesOf, METHOD, VERB } from './paths.ts'
import { type Routers, routersOf } from './routers.ts'
import { bare, CHAIN, count, withoutComment } from './syntax.ts'
import { combinedRoutes, operations, tableRows } from './tables.ts'

const LIBRARIES = {
  'github.com/go-chi/chi': ['chi', 'framework'],
  'github.com/gin-gonic/gin': ['Gin', 'framework'],
  'github.com/labstack/echo': ['Echo', 'framework'],
  'github.com/gofiber/fiber': ['Fiber', 'framework'],
  'github.com/gorilla/mux': ['gorilla/mux', 'framework'],
  'github.com/julienschmidt/httprouter': ['httprouter', 'framework'],
  'github.com/go-playground/validator': ['validator', 'validation'],
  'github.com/grpc-ecosystem/grpc-gateway': ['gRPC-Gateway', 'api'],
  'google.golang.org/grpc': ['gRPC', 'api'],
  'github.com/danielgtaylor/huma': ['Huma', 'framework'],
} as const

const ROUTER_MODULE = String.raw`github\.com/(?:go-chi/chi|gin-gonic/gin|labstack/echo|gofiber/fiber|gorilla/mux|julienschmidt/httprouter|danielgtaylor/huma)`
const ROUTERS = new RegExp(
  String.raw`"(?:net/http|${ROUTER_MODULE}|github\.com/(?:beego/beego|astaxie/beego|go-martini/martini))`,
)

const OWN_ROUTER = new RegExp(`"${ROUTER_MODULE}|\\bhttp\\.(?:Handle|HandleFunc|NewServeMux)\\(`)
// Requests with these clients look like routes: `client.Get("/orders", …)`. So do mocks of them.
const CLIENT = /"github\.com\/(?:go-resty\/resty|imroc\/req|jarcoal\/httpmock)[/"]/
// `return client.Get("/orders", query)`, `err := client.Get("/orders", &orders)`
const USES_RESULT = String.raw`(?<!(?:\breturn|\berr\s*:?=)\s*[\w.]+\()`
const NO_HANDLER = /^(?:nil$|")/

const ANY_METHOD = /^(?:any|all|handle|handlefunc)$/i

const ON = String.raw`\b(?<router>\w+)(?<chain>${CHAIN})`
const REGISTER = String.raw`\w*(?:[hH]andle|[rR]oute|[rR]egister|[aA]ttach|[mM]ount)(?!\w*[rR]equest)\w*`
const REGISTRATIONS = [
  // `r.Get("/orders", …)`, with or without middleware of its own; `g.GET("", …)`
  String.raw`${ON}\.(?<method>${METHOD}|(?:${VERB})(?=\(\s*"(?:[/|]|"\s*,)))\(${USES_RESULT}\s*"(?<path>(?!\w+://)[^"]*)"\s*,`,
  // `router.Handle("GET", "/orders", …)`
  String.raw`${ON}\.(?:Handle|Add|Method)r?(?:Func)?\(\s*(?:"|http\.Method)(?<method>${METHOD}|${VERB})"?\s*,\s*"(?<path>[/|][^"]*|)"\s*,`,
  // `attach(http.MethodGet, "/orders", …)`: the function registers routes, or is a method of a router.
  String.raw`\b(?<router>${REGISTER})(?<chain>)\(\s*(?:"|http\.Method)(?<method>${METHOD}|${VERB})"?\s*,\s*"(?<path>[/|][^"]*|)"\s*,`,
  // `router.Match([]string{"GET", "HEAD"}, "/health", …)`
  String.raw`${ON}\.Match\(\s*\[\]string\{\s*(?:"|http\.Method)(?<method>${METHOD}|${VERB})[^{}]*\}\s*,\s*"(?<path>/[^"]*)"\s*,`,
  // `mux.HandleFunc("GET example.com/orders", …)`
  String.raw`${ON}\.(?<method>HandleFunc|Handle)\(\s*"(?<path>(?:[A-Z]+\s+)?[^\s"]*/[^\s"]*|)"\s*,(?!\s*http\.StripPrefix\()`,
  // `router.Path("/orders").Methods("GET").HandlerFunc(…)`
  String.raw`${ON}\.Path(?:Prefix)?\(\s*"(?<path>[^"]*)"\s*\)${CHAIN}\.(?<method>Handle)r(?:Func)?\(`,
  // `m.Route("/orders", "GET,POST", …)`, `m.Methods("GET,POST", "/orders", …)`
  String.raw`${ON}\.Route\(\s*"(?<path>/[^"]*)"\s*,\s*"(?<method>${METHOD})\b[^"]*"\s*,`,
  String.raw`${ON}\.Methods\(\s*"(?<method>${METHOD})\b[^"]*"\s*,\s*"(?<path>/[^"]*)"\s*,`,
  // `orders.Methods("GET").HandlerFunc(…)`
  String.raw`\b(?<router>\w+)(?<chain>\.Methods\([^()]*\))\.(?<method>Handle)r(?:Func)?\(`,
].map((form) => new RegExp(form))

function registration(
  line: string,
): { router: string; chain: string; method: string; path: string; rest: string } | undefined {
  // A fast check that excludes most lines.
  if (!line.includes('"') && !line.includes('http.Method')) return undefined
  for (const form of REGISTRATIONS) {
    const found = form.exec(line)
    const { router = '', chain = '', method = '', path = '' } = found?.groups ?? {}
    if (found) return { router, chain, method, path, rest: line.slice(found.index + found[0].length) }
  }
  return undefined
}

// The host before the path.
const HOST = /^[^/|⟨]+(?=\/)/
const METHOD_IN_PATTERN = new RegExp(String.raw`^(${METHOD})\s+(.+)$`)
const CHAINED_METHODS = /\.\s*Methods\(([^()]*)\)/

const GROUPS_IN_PLACE = /=\s*[\w.]+(?:\.\w+\([^()]*\))*\.(?:Group|PathPrefix)\(\s*"([^"]*)"/g
const CLOSURES_IN_PLACE = /\.Route\(\s*"([^"]*)"\s*,\s*func\s*\(/g

const ADAPTED =
  /^(?:http\.HandlerFunc|http\.Handler|echo\.WrapHandler|gin\.Wrap[FH]|adaptor\.HTTPHandlerFunc)\(([\s\S]*)\)$/

/**
 * Converts `{id:[0-9]{2}}`, `:id([0-9]+)` and `{rest...}` to `:id` and `:rest`, also if the name is from another file. `{$}` only marks
 * the end of a path.
 */
const params = (path: string) =>
  path
    .replace(/(?<=.)\/\{\$\}$|\{\$\}$/, '')
    .replace(/\^?(:\w+)\((?:[^()]|\([^()]*\))*\)\$?/g, '$1')
    .replace(/\{(\w+|\|[\w.]+\|)(?:[:.](?:[^{}]|\{[^{}]*\})*)?\}/g, ':$1')

const mayDeclare = (text: string): boolean =>
  takesRouter(text) || (ROUTERS.test(text) && (!CLIENT.test(text) || OWN_ROUTER.test(text)))

function routesIn(text: string): EntryDefinition[] {
  // A single changed line doesn't contain its imports.
  if (text.includes('\n') && !mayDeclare(text)) return []
  const lines = linesOf(text)
  const open = openAfter(lines)
  const routers = routersOf(lines)
  const routes = [
    ...lines.flatMap((_, index) => routesAt(lines, index, routers)),
    ...[...tableRows(lines, routers), ...combinedRoutes(lines, routers), ...operations(lines, routers)].map(
      ({ route, rest }) => {
        const handler = handlerOf(rest)
        return { ...route, field: params(route.field), ...(handler && { handler }) }
      },
    ),
  ]
  return routes.flatMap((route) =>
    eachPath(route.field).map((field) => ({ ...route, field, end: statementEnd(open, route.line - 1) })),
  )
}

function routesAt(lines: readonly string[], index: number, routers: Routers): EntryDefinition[] {
  const found = registration(chainAt(lines, index))
  if (!found) return []
  const { router, chain, method, path: pattern, rest } = found
  const [, ownMethod = method, path = pattern] = METHOD_IN_PATTERN.exec(pattern) ?? []
  const whole = restOfCall(lines, index, rest)
  if (NO_HANDLER.test(lastArgument(whole))) return []
  const handler = handlerOf(whole)
  const { prefix, on } = routers.at(index, router, chain)
  const methods = ANY_METHOD.test(ownMethod) ? chainedMethods(lines, index) : [ownMethod.toUpperCase()]
  return methods.map((root) => ({
    api: 'http',
    root,
    field: params(joinPath(prefix, method.startsWith('Handle') ? path.replace(HOST, '') : path)),
    line: index + 1,
    ...(handler && { handler }),
    ...(on && { on }),
  }))
}

/** Joins lines if one ends after a dot, or before the path of a call. */
function chainAt(lines: readonly string[], index: number): string {
  let chain = withoutComment(lines[index] ?? '')
  for (let next = index + 1; /(?:\)\.|\.\w+\()\s*$/.test(chain) && next <= index + 3; next++)
    chain = chain.trimEnd() + withoutComment(lines[next] ?? '').trim()
  return chain
}

/** Adds up to three lines if the call continues there. */
function restOfCall(lines: readonly string[], index: number, rest: string): string {
  let text = rest
  for (let next = index + 1; next <= index + 3 && next < lines.length; next++) {
    if (count(text, '(') < count(text, ')')) break
    text += ` ${withoutComment(lines[next] ?? '').trim()}`
  }
  return text
}

/** Checks this line and the next two, unless they belong to another route. */
function chainedMethods(lines: readonly string[], index: number): string[] {
  const below = lines.slice(index + 1, index + 3)
  const next = below.findIndex((line) => registration(withoutComment(line)))
  const own = [lines[index], ...(next === -1 ? below : below.slice(0, next))]
  const [, list = ''] = CHAINED_METHODS.exec(own.join('\n')) ?? []
  const methods = Array.from(list.matchAll(/"([A-Z]+)"|http\.Method(\w+)/g), ([, method, constant = '']) =>
    (method ?? constant).toUpperCase(),
  )
  // Handlers of other methods answer these, too.
  const main = methods.filter((method) => method !== 'HEAD' && method !== 'OPTIONS')
  return main.length > 0 ? main : methods.length > 0 ? methods : ['ALL']
}

function handlerOf(rest: string): string | undefined {
  let handler = lastArgument(rest)
  if (/^func\s*\(/.test(handler)) return undefined
  for (let wraps = 0; wraps < 3; wraps++) handler = ADAPTED.exec(handler)?.[1]?.trim() ?? handler
  return handlerRef(handler)
}

function lastArgument(rest: string): string {
  const all = ['']
  let depth = 0
  for (const character of rest) {
    if (/[({[]/.test(character)) depth++
    else if (/[)}\]]/.test(character) && depth-- === 0) break
    if (character === ',' && depth === 0) all.push('')
    else all[all.length - 1] += character
  }
  return all.map((argument) => argument.trim()).findLast(Boolean) ?? ''
}

/** Returns the number of open brackets after each line. */
function openAfter(lines: readonly string[]): number[] {
  let open = 0
  return lines.map((line) => {
    for (const [bracket] of bare(line).matchAll(/[(){}[\]]/g)) open += '({['.includes(bracket) ? 1 : -1
    return open
  })
}

/** Returns the line after the statement that begins at the index `start`. */
function statementEnd(open: readonly number[], start: number): number {
  const outside = open[start - 1] ?? 0
  let end = start
  while (end < open.length && (open[end] ?? 0) > outside) end++
  return Math.min(end + 2, open.length + 1)
}

// `http.StripPrefix("/api", s.orders).ServeHTTP(w, r)`
const STRIPPED = /\bhttp\.StripPrefix\(\s*"([^"]+)"\s*,\s*(?:\w+\.)*(\w+)\s*\)\.ServeHTTP\(/g

/** Returns the mounts of handlers whose types are declared in the text: `orders *orders.Handler`. */
function forwarded(text: string): MountPrefix[] {
  const prefixes = new Map<string, string>()
  for (const [, prefix = '', handler = ''] of text.matchAll(STRIPPED)) {
    const [, name] = new RegExp(`\\b${handler}\\s+\\*?((?:\\w+\\.)?[A-Z]\\w*)`).exec(text) ?? []
    // Of two handlers with the same type, each has routes of its own.
    if (name && name !== 'http.Handler' && !prefixes.has(name)) prefixes.set(name, prefix)
  }
  return Array.from(prefixes, ([name, prefix]) => ({ prefix, name }))
}

function mounts(text: string): MountPrefix[] {
  const { calls } = routersOf(linesOf(text))
  const found: MountPrefix[] = [
    ...calls.filter(({ mounted }) => mounted),
    ...calls.filter(({ mounted, prefix, on }) => !mounted && (on || prefix !== '/')),
  ].map(({ fn, prefix, on, held }) => ({ prefix, name: fn, ...(held && { member: fn }), ...(on && { on }) }))
  found.push(...forwarded(text))
  found.push(...Array.from(text.matchAll(GROUPS_IN_PLACE), ([, prefix = '']) => ({ prefix })))
  found.push(...Array.from(text.matchAll(CLOSURES_IN_PLACE), ([, prefix = '']) => ({ prefix })))
  return found.flatMap((mount) => eachPath(mount.prefix).map((prefix) => ({ ...mount, prefix: params(prefix) })))
}

const REGISTERS = new RegExp(
  String.raw`\.(?:${METHOD}|Get|Post|Put|Patch|Delete|HandleFunc|Handle)\(\s*"(?:(?:${METHOD})\s+)?/`,
)
// `func (a *App) GetOrders(c echo.Context) error {`, `func Orders() http.HandlerFunc {`, but no helper with other results
const HANDLES =
  /^func\s+(?:\([^()\n]*\)\s*)?\w+\((?:\w+\s+(?:echo\.Context|\*fiber\.Ctx)\)\s*error|\w+\s+\*gin\.Context\)|\w+\s+http\.ResponseWriter,\s*\w+\s+\*http\.Request\)(?:\s*\*(?:\w+\.)?\w+Error)?|[^\n]*\)\s*http\.HandlerFunc)\s*\{/m

export const goRoutes: Pack = {
  id: 'go/api/routes',
  name: 'Go HTTP routers',
  libraries: LIBRARIES,
  layers: [{ layer: 'test', match: TEST_PACKAGE }],
  roles: [
    {
      layer: 'entry',
      registers: REGISTERS,
      handles: HANDLES,
      imports:
        /^github\.com\/(?:beego\/beego|danielgtaylor\/huma|labstack\/echo|gin-gonic\/gin|gofiber\/fiber|go-chi\/chi|gorilla\/mux)(?:\/|$)/,
    },
  ],
  entries: routesIn,
  entriesEre: [
    `\\.(${METHOD}|Get|Post|Put|Patch|Delete|Any|All|HandleFunc|Handle|Mount|Route|Path|Methods|Combo)\\([[:space:]]*"`,
    `\\((http\\.Method|"(${METHOD})",)`,
    'huma\\.Register\\(',
  ].join('|'),
  mounts: {
    ere: 'Group\\(|\\.(PathPrefix|Mount|Route)\\(|Router(Group)?([,)[]|$)|echo\\.Group|http\\.StripPrefix\\(',
    find: mounts,
  },
  example: { api: [nethttp, chi, gin, echo, fiber, gorilla] },
}
