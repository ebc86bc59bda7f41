import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { chi, echo, fiber, gin, gorilla, nethttp } from '../examples/api.ts'
import { handlerRef } from '../handler-ref.ts'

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
} as const

const ROUTER_MODULE = String.raw`github\.com/(?:go-chi/chi|gin-gonic/gin|labstack/echo|gofiber/fiber|gorilla/mux|julienschmidt/httprouter)`
const ROUTERS = new RegExp(
  String.raw`"(?:net/http|${ROUTER_MODULE}|github\.com/(?:beego/beego|astaxie/beego|go-martini/martini))`,
)

const METHOD = 'GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE'
const VERB = 'Any|Get|Post|Put|Patch|Delete|Head|Options|Connect|Trace|All'
const ANY_METHOD = /^(?:any|all|handle|handlefunc)$/i

/** `r.Get("/orders", …)`, with or without middleware of its own. */
const BY_CALL = new RegExp(
  String.raw`\b(\w+)(?:\.With\((?:[^()]|\([^()]*\))*\))?\.(${METHOD}|${VERB})\(\s*"(/[^"]*)"\s*,`,
)
/** `router.Handle("GET", "/orders", …)` */
const BY_STRING = new RegExp(
  String.raw`\b(\w+)\.(?:Handle|HandleFunc|Handler|HandlerFunc|Add|Method|MethodFunc)\(\s*"(${METHOD})"\s*,\s*"(/[^"]*)"\s*,`,
)
/** `mux.HandleFunc("GET example.com/orders", …)` */
const BY_PATTERN = /\b(\w+)\.(HandleFunc|Handle)\(\s*"((?:[A-Z]+\s+)?[^\s"]*\/[^\s"]*)"\s*,/

const registration = (line: string) => BY_CALL.exec(line) ?? BY_STRING.exec(line) ?? BY_PATTERN.exec(line)

const METHOD_IN_PATTERN = new RegExp(String.raw`^(${METHOD})\s+(.+)$`)
const CHAINED_METHODS = /\.\s*Methods\(\s*"([A-Z]+)"/

// A router may be a field: `s.router.Group("/api")` goes by its last name.
const ROUTER = String.raw`(?:\w+\.)*(\w+)`
const assignedGroup = (calls: string) =>
  String.raw`\b(\w+)\s*:?=\s*${ROUTER}(?:\.\w+\([^()]*\))*\.(?:${calls})\(\s*"([^"]*)"`
const GROUP = new RegExp(assignedGroup('Group|PathPrefix|Route|Party'))
const GROUPS_IN_PLACE = new RegExp(assignedGroup('Group|PathPrefix'), 'g')
const CLOSURES_IN_PLACE = /\.Route\(\s*"([^"]*)"\s*,\s*func\s*\(/g
const MOUNTED_VARIABLE = /\b(\w+)\.Mount\(\s*"([^"]*)"\s*,\s*(\w+)\s*\)/
const MOUNTED_CALL = /\b(\w+)\.Mount\(\s*"([^"]*)"\s*,\s*([\w.]+)\(/g
const HANDED_OVER = new RegExp(
  String.raw`(?<![\w.])([A-Za-z_][\w.]*)\(\s*(?:${ROUTER}\.(?:Group|PathPrefix)\(\s*"([^"]*)"\s*\)|(\w+)\s*[,)])`,
  'g',
)
const NO_FUNCTION = /^(?:func|if|for|switch|return|make|len|append|new|go|defer|panic|print|println)$/

const FUNCTION = /^func\s+(?:\([^)]*\)\s*)?(\w+)\s*\(\s*(\w*)/
const CLOSURE = /\b(\w+)\.(?:Route\(\s*"([^"]*)"\s*,|Group\()\s*func\s*\(\s*(\w+)/

const ADAPTED =
  /^(?:http\.HandlerFunc|http\.Handler|echo\.WrapHandler|gin\.Wrap[FH]|adaptor\.HTTPHandlerFunc)\(([\s\S]*)\)$/

const withoutComment = (line: string) => line.replace(/\/\/.*/, '')
/** The line without what its strings hold, for counting brackets. */
const bare = (line: string) => withoutComment(line).replace(/`[^`]*`|"(?:\\.|[^"\\])*"/g, '""')
const count = (text: string, character: string) => text.split(character).length - 1

/** `{id}`, `{id:[0-9]+}` and `{rest...}` become `:id` and `:rest`. */
const params = (path: string) => path.replace(/\{(\w+)(?:[:.][^}]*)?\}/g, ':$1')

type HandedOver = { fn: string; prefix: string }

/** Which path each router variable stands for, and which functions are given one that has a path. */
function prefixes(lines: readonly string[]) {
  const routers = new Map<string, string>()
  const handedOver: HandedOver[] = []
  const under = (router = '', path = '') => joinPath(routers.get(router) ?? '', path)
  for (const line of lines.map(withoutComment)) {
    const [, group, parent, path] = GROUP.exec(line) ?? []
    if (group) routers.set(group, under(parent, path))
    const [, router, mountPath, mounted] = MOUNTED_VARIABLE.exec(line) ?? []
    if (mounted) routers.set(mounted, under(router, mountPath))
    for (const [, fn = '', receiver, groupPath, variable = ''] of line.matchAll(HANDED_OVER)) {
      const prefix = receiver ? under(receiver, groupPath) : routers.get(variable)
      if (prefix !== undefined && !NO_FUNCTION.test(fn)) handedOver.push({ fn, prefix })
    }
  }
  return { routers, handedOver, under }
}

function routesIn(text: string): EntryDefinition[] {
  // One changed line can't show its imports.
  if (text.includes('\n') && !ROUTERS.test(text)) return []
  const lines = text.split('\n')
  const open = openAfter(lines)
  const { routers, handedOver } = prefixes(lines)
  const scopes: { router: string; prefix: string; depth: number }[] = []
  let fn: { name: string; parameter: string } | undefined
  let depth = 0

  const prefixOf = (router: string): string => {
    const known = scopes.findLast((scope) => scope.router === router)?.prefix ?? routers.get(router)
    if (known !== undefined || !fn || router !== fn.parameter) return known ?? ''
    const { name } = fn
    return handedOver.find((call) => call.fn === name || call.fn.endsWith(`.${name}`))?.prefix ?? ''
  }

  return lines.flatMap((raw, index) => {
    const line = withoutComment(raw)
    const header = FUNCTION.exec(raw)
    if (header) fn = { name: header[1] ?? '', parameter: header[2] ?? '' }
    const route = routeAt(lines, index, prefixOf)
    const [, outer = '', path = '', router] = CLOSURE.exec(line) ?? []
    const closure = router && { router, prefix: joinPath(prefixOf(outer), path), depth: depth + 1 }
    const code = bare(raw)
    depth += count(code, '{') - count(code, '}')
    if (closure) scopes.push(closure)
    while (depth < (scopes.at(-1)?.depth ?? Number.NEGATIVE_INFINITY)) scopes.pop()
    if (depth === 0 && !header) fn = undefined
    return route ? [{ ...route, end: statementEnd(open, index) }] : []
  })
}

function routeAt(
  lines: readonly string[],
  index: number,
  prefixOf: (router: string) => string,
): EntryDefinition | undefined {
  const line = withoutComment(lines[index] ?? '')
  const found = registration(line)
  if (!found) return undefined
  const [call, router = '', method = '', pattern = ''] = found
  const [, ownMethod = method, path = pattern] = METHOD_IN_PATTERN.exec(pattern) ?? []
  const handler = handlerOf(restOfCall(lines, index, line.slice(found.index + call.length)))
  return {
    api: 'http',
    root: ANY_METHOD.test(ownMethod) ? (chainedMethod(lines, index) ?? 'ALL') : ownMethod.toUpperCase(),
    // What stands before the first slash is a host.
    field: params(joinPath(prefixOf(router), path.slice(path.indexOf('/')))),
    line: index + 1,
    ...(handler && { handler }),
  }
}

/** What follows the path, with as many of the next three lines as the call needs. */
function restOfCall(lines: readonly string[], index: number, rest: string): string {
  let text = rest
  for (let next = index + 1; next <= index + 3 && next < lines.length; next++) {
    if (count(text, '(') < count(text, ')')) break
    text += ` ${withoutComment(lines[next] ?? '').trim()}`
  }
  return text
}

/** The first method of `.Methods("GET")`, on this line or the two below, as far as they belong to no other route. */
function chainedMethod(lines: readonly string[], index: number): string | undefined {
  const below = lines.slice(index + 1, index + 3)
  const next = below.findIndex((line) => registration(withoutComment(line)))
  const own = [lines[index], ...(next === -1 ? below : below.slice(0, next))]
  return CHAINED_METHODS.exec(own.join('\n'))?.[1]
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

/** How many brackets are open after each line. */
function openAfter(lines: readonly string[]): number[] {
  let open = 0
  return lines.map((line) => {
    for (const [bracket] of bare(line).matchAll(/[(){}[\]]/g)) open += '({['.includes(bracket) ? 1 : -1
    return open
  })
}

/** The line after the statement that begins on a line. */
function statementEnd(open: readonly number[], start: number): number {
  const outside = open[start - 1] ?? 0
  let end = start
  while (end < open.length && (open[end] ?? 0) > outside) end++
  return Math.min(end + 2, open.length + 1)
}

function mounts(text: string): MountPrefix[] {
  const { handedOver, under } = prefixes(text.split('\n'))
  const found: MountPrefix[] = [
    ...[...text.matchAll(MOUNTED_CALL)].map(([, router, path, name = '']) => ({ prefix: under(router, path), name })),
    ...handedOver.filter(({ prefix }) => prefix !== '/').map(({ fn, prefix }) => ({ prefix, name: fn })),
    ...[...text.matchAll(GROUPS_IN_PLACE)].map(([, , , prefix = '']) => ({ prefix })),
    ...[...text.matchAll(CLOSURES_IN_PLACE)].map(([, prefix = '']) => ({ prefix })),
  ]
  return found.map((mount) => ({ ...mount, prefix: params(mount.prefix) }))
}

const REGISTERS = new RegExp(
  String.raw`\.(?:${METHOD}|Get|Post|Put|Patch|Delete|HandleFunc|Handle)\(\s*"(?:(?:${METHOD})\s+)?/`,
)

export const goRoutes: Pack = {
  id: 'go/api/routes',
  name: 'Go HTTP routers',
  libraries: LIBRARIES,
  roles: [{ layer: 'entry', registers: REGISTERS, imports: new RegExp(`^${ROUTER_MODULE}`) }],
  entries: routesIn,
  entriesEre: `\\.(${METHOD}|Get|Post|Put|Patch|Delete|Any|All|HandleFunc|Handle|Mount|Route)\\([[:space:]]*"`,
  mounts: { ere: '\\.(Group|PathPrefix|Mount|Route)\\(', find: mounts },
  example: { api: [nethttp, chi, gin, echo, fiber, gorilla] },
}
