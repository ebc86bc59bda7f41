import type { EntryDefinition, Pack } from '../../contract.ts'
import { withGivenPaths } from '../../shared/given-paths.ts'
import { joinPath } from '../../shared/http.ts'
import { chi, echo, fiber, gin, gorilla, nethttp } from '../examples/api.ts'
import { TEST_PACKAGE } from '../packages.ts'
import { takesRouter } from './given-routers.ts'
import { handlerOf, lastArgument } from './handlers.ts'
import { mounts } from './mounts.ts'
import { eachPath, linesOf, METHOD, withParameters } from './paths.ts'
import { chainedMethods, registrationAt } from './registrations.ts'
import { type Routers, routersOf } from './routers.ts'
import { bare, CHAIN, withoutComment } from './syntax.ts'
import { combinedRoutes, hasTable, operations, patternRows, tableRows } from './tables.ts'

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

// Other routers are known by such calls: `r.GET("/orders", h.List)`, `api.HandleFunc("api/orders", list)`
const BY_METHOD = /\.(?:(?:GET|POST|PUT|PATCH|DELETE)\(\s*"|HandleFunc\(\s*"[^/"\n]+)\/[^"\n]*"\s*,/

const OWN_ROUTER = new RegExp(`"${ROUTER_MODULE}|\\bhttp\\.(?:Handle|HandleFunc|NewServeMux)\\(`)
// Requests with these clients look like routes: `client.Get("/orders", …)`. So do mocks of them.
const CLIENT = /"github\.com\/(?:go-resty\/resty|imroc\/req|jarcoal\/httpmock)[/"]/
const NO_HANDLER = /^(?:nil$|"|http\.NotFoundHandler\(\))/

const ANY_METHOD = /^(?:any|all|handle|handlefunc|mount|)$/i

// The host before the path. An application's own `api.HandleFunc("api/orders", …)` may add the first slash.
const HOST = /^(?:localhost|[^/|⟨.:]*[.:][^/|⟨]*)(?=\/)/
const METHOD_IN_PATTERN = new RegExp(String.raw`^(${METHOD})\s+(.+)$`)

const mayDeclare = (text: string): boolean =>
  ((ROUTERS.test(text) || BY_METHOD.test(text)) && (!CLIENT.test(text) || OWN_ROUTER.test(text))) ||
  takesRouter(text) ||
  hasTable(text)

function routesIn(text: string): EntryDefinition[] {
  // A single changed line doesn't contain its imports.
  if (text.includes('\n') && !mayDeclare(text)) return []
  const lines = linesOf(text)
  const open = openAfter(lines)
  const routers = routersOf(lines)
  const routes = [
    ...lines.flatMap((_, index) => routesAt(lines, index, routers, open)),
    ...[
      ...tableRows(lines, routers),
      ...patternRows(lines, routers),
      ...combinedRoutes(lines, routers),
      ...operations(lines, routers),
    ].map(({ route, rest }) => {
      const handler = handlerOf(rest)
      return { ...route, field: withParameters(route.field), ...(handler && { handler }) }
    }),
  ]
  return routes.flatMap((route) =>
    eachPath(route.field).map((field) => ({
      ...route,
      field: withGivenPaths(field),
      end: statementEnd(open, route.line - 1),
    })),
  )
}

// `mux.Handle("/orders/", http.StripPrefix("/orders", orders))`
const STRIPPED = /\.(?:Handle|Mount)\(\s*"[^"]*"\s*,\s*http\.StripPrefix\([^,\n]*,\s*(?:(\w+)\s*\))?/
const SERVES_FILES = /\b(?:FileServer|http\.(?:FS|Dir))\(/

/** Whether a line mounts a handler with routes of its own, not one for files. */
function mountsHandler(lines: readonly string[], index: number): boolean {
  const line = lines[index] ?? ''
  const [stripped, variable] = STRIPPED.exec(line) ?? []
  if (!stripped || SERVES_FILES.test(line)) return false
  return !variable || !lines.some((each) => SERVES_FILES.test(each) && new RegExp(`\\b${variable}\\b.*=`).test(each))
}

// `r.Static("/assets", "./assets")`, `r.StaticFile("/icon.png", "icon.png")`, `r.ServeFiles("/assets/*path", files)`
const FILES = new RegExp(String.raw`\b(\w+)(${CHAIN})\.(Static(?:FS|File|FileFS)?|ServeFiles)\(\s*"(/[^"]*)"\s*,`)

function filesAt(lines: readonly string[], index: number, routers: Routers): EntryDefinition[] {
  const line = withoutComment(lines[index] ?? '')
  const [, router = '', chain, method = '', path = ''] =
    (/\.(?:Static|ServeFiles)/.test(line) && FILES.exec(line)) || []
  if (!method) return []
  const { prefix, on } = routers.at(index, router, chain)
  const field = joinPath(prefix, path, /^Static(?:FS)?$/.test(method) && !path.includes('*') ? '*' : '')
  return [{ api: 'http', root: 'GET', field, line: index + 1, ...(on && { on }) }]
}

function routesAt(
  lines: readonly string[],
  index: number,
  routers: Routers,
  open: readonly number[],
): EntryDefinition[] {
  const found = registrationAt(lines, index)
  if (!found) return filesAt(lines, index, routers)
  if (NO_HANDLER.test(lastArgument(found.rest)) || mountsHandler(lines, index)) return []
  const { router, chain, method, path: pattern, rest } = found
  const [, ownMethod = method, path = pattern] = METHOD_IN_PATTERN.exec(pattern) ?? []
  const handler = handlerOf(rest)
  const { prefix, on, onField } = routers.at(index, router, chain)
  const methods = ANY_METHOD.test(ownMethod)
    ? chainedMethods(lines, index, statementEnd(open, index) - 2)
    : [ownMethod.toUpperCase()]
  return methods.map((root) => ({
    api: 'http',
    root,
    field: withParameters(joinPath(prefix, method.startsWith('Handle') ? path.replace(HOST, '') : path)),
    line: index + 1,
    ...(handler && { handler }),
    ...(method === 'Handle' && path.endsWith('/') && handler && ({ isSubtree: true } as const)),
    ...(on && { on }),
    ...(onField && { onField }),
  }))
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

const REGISTERS = new RegExp(
  String.raw`\.(?:${METHOD}|Get|Post|Put|Patch|Delete|HandleFunc|Handle)\(\s*"(?:(?:${METHOD})\s+)?/`,
)
// The parameters and results of handlers. Helpers have other results.
const SIGNATURES = [
  // `func (a *App) GetOrders(c echo.Context) error {`
  String.raw`\w+\s+(?:echo\.Context|\*fiber\.Ctx)\)\s*error`,
  String.raw`\w+\s+\*(?:gin|macaron)\.Context\)(?:\s*string)?`,
  String.raw`\w+\s+http\.ResponseWriter,\s*\w+\s+\*http\.Request\)(?:\s*\*(?:\w+\.)?\w+Error)?`,
  // `func (s *Server) GetOrders(ctx context.Context, r *connect.Request[v1.Orders]) (…) {`
  String.raw`\w+\s+(?:\w+\.)?Context,\s*\w+\s+\*connect\.Request\[[^{\n]*`,
  // `func Orders() http.HandlerFunc {`
  String.raw`[^\n]*\)\s*http\.HandlerFunc`,
]
const HANDLES = new RegExp(String.raw`^func\s+(?:\([^()\n]*\)\s*)?\w+\((?:${SIGNATURES.join('|')})\s*\{`, 'm')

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
    // A server for another protocol than HTTP
    { layer: 'entry', uses: /\bnet\.Conn\b/ },
  ],
  entries: routesIn,
  entriesEre: [
    `\\.(${METHOD}|Get|Post|Put|Patch|Delete|Any|All|Handle[A-Za-z]*|Mount|Route|Path|Methods|Combo|Static[A-Za-z]*)\\([[:space:]]*"`,
    `([({]|[mM]ethod: *|"/[^"]*",[[:space:]]*)([a-z]+\\.Method|"(${METHOD})[," ])`,
    'HandleFunc\\(|handle(Func)?\\("|huma\\.Operation\\{|[rR]oute[A-Za-z]*\\["/',
  ].join('|'),
  mounts: {
    ere: 'Group\\(|\\.(PathPrefix|Mount[A-Za-z]*|Route)\\(|Router(Group)?([,)[]|$| \\{)|echo\\.Group|huma\\.API[,)]|http\\.StripPrefix\\(|WithBaseURL\\(|ServerOptions\\{|[rR]egister[A-Za-z]*\\("/|(Route|Register|Setup|Mount|(register|setup|mount)[A-Z])[A-Za-z]*[,)}]',
    find: mounts,
  },
  example: { api: [nethttp, chi, gin, echo, fiber, gorilla] },
}
