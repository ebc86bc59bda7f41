import { firstFound } from '../../../../common/first-found.ts'
import type { EntryDefinition } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { lineCounter } from '../../shared/line-counter.ts'
import { METHOD, VERB } from './paths.ts'
import type { Routers } from './routers.ts'
import { ARGUMENTS, CHAIN } from './syntax.ts'

// In other tables, a method and a path belong to a request.
const TABLE = /(?:[rR]oute|[eE]ndpoint)\w*\{/
const KEY = String.raw`(?:\w+:\s*)?`
const NAME = String.raw`(?:${KEY}"[^"\n/]*"\s*,\s*)?`
const method = (group: string) => String.raw`${KEY}(?:strings\.ToUpper\()?"(?<${group}>${METHOD}|${VERB})"\)?\s*,\s*`
const path = (group: string) => String.raw`${KEY}"(?<${group}>/[^"\s]*)"\s*,\s*`
// `{Method: "GET", Path: "/orders", Command: "orders.list"}` has no handler.
const ONLY_TEXTS = String.raw`(?:${KEY}"[^"\n]*"\s*,?\s*){1,5}\}`
// `{"GET", "/orders", h.List}`, `{Name: "List", Path: "/orders", Method: "GET", Handler: h.List}`
const ROW = new RegExp(
  String.raw`\{\s*${NAME}(?:${method('first')}${path('after')}|${path('before')}${method('last')})(?!${ONLY_TEXTS}|${KEY}(?:nil|true|false)\b)${KEY}(?=[A-Za-z_])`,
  'g',
)
// `api.Methods(route.Method).Path(route.Pattern).Handler(route.Handler)`
const REGISTERS_ROW = new RegExp(
  String.raw`^\s*(?:\w+\.)*(\w+)(?:\.\w+${ARGUMENTS})*\.\w+\([^\n]*\b\w+\.\w*(?:[pP]ath|[pP]attern|[rR]oute|URL)\b`,
)

// `h.List`, `list(db)`: a plain name may be a permission for the route.
const CERTAIN_ROW = new RegExp(String.raw`${ROW.source}(?:\w+\.\w|\w+\()`)

/** Whether a text contains a table of routes, without any other sign of a router. */
export const hasTable = (text: string): boolean => TABLE.test(text) && CERTAIN_ROW.test(text)

/** A route of a table, which a loop registers. `rest` is the text after the path and the method. */
export interface Row {
  route: EntryDefinition
  rest: string
}

export function tableRows(lines: readonly string[], routers: Routers): Row[] {
  const text = lines.join('\n')
  if (!TABLE.test(text)) return []
  const lineOf = lineCounter(text)
  return Array.from(text.matchAll(ROW), ({ 0: row, index, groups = {} }) => {
    const line = lineOf(index)
    const { first, last, after, before } = groups
    const shared = prefixBelow(lines, line)
    const { prefix, on } = (!shared && loopRouter(lines, line, routers)) || { prefix: shared }
    const root = (first ?? last ?? '').toUpperCase()
    const rest = text.slice(index + row.length, index + row.length + LONGEST_REST)
    return {
      route: { api: 'http', root, field: joinPath(prefix, after ?? before ?? ''), line, ...(on && { on }) },
      rest,
    }
  })
}

const LONGEST_REST = 500

/** Returns the path after a table: `server.AddRoutes([]rest.Route{…}, rest.WithPrefix("/api"))` */
function prefixBelow(lines: readonly string[], line: number): string {
  for (let index = line; index < lines.length && !/^\}|\.AddRoutes\(/.test(lines[index] ?? ''); index++) {
    const [, prefix] = /\bWithPrefix\(\s*"([^"]*)"/.exec(lines[index] ?? '') ?? []
    if (prefix) return prefix
  }
  return ''
}

/** Returns the router to which the rest of the function adds the rows of a table. */
function loopRouter(lines: readonly string[], line: number, routers: Routers) {
  for (let index = line; index < lines.length && !lines[index]?.startsWith('}'); index++) {
    const [, router] = REGISTERS_ROW.exec(lines[index] ?? '') ?? []
    if (router) return routers.at(index, router)
  }
  return undefined
}

// `for pattern, handler := range routes {`
const PATTERN_LOOP = /\bfor\s+(\w+)\s*,\s*(\w+)\s*:=\s*range\s+(\w+)\s*\{/
const MOST_LOOP_LINES = 15
const PATTERN = new RegExp(String.raw`"(?:(${METHOD}) )?(/[^"\s]*)"\s*[:,]\s*(?:\w+:\s*)?(?=[A-Za-z_])`)

/** Returns the routes of lists with patterns like "GET /orders", which a loop registers. */
export function patternRows(lines: readonly string[], routers: Routers): Row[] {
  return lines.flatMap((line, index) => {
    const [, key = '', value = '', list = ''] = (line.includes('range') && PATTERN_LOOP.exec(line)) || []
    if (!list) return []
    const registers = new RegExp(`\\b(\\w+)\\.Handle(?:Func)?\\(\\s*(?:${key}|${value}\\.\\w+)\\s*,`)
    const below = lines.slice(index + 1, index + MOST_LOOP_LINES)
    const [, router] = firstFound(below, (each) => registers.exec(each) ?? undefined) ?? []
    const declares = new RegExp(`^(\\s*)(?:var\\s+)?${list}\\s*:?=\\s*(?:map\\[string\\]|\\[\\])`)
    const start = router ? lines.findLastIndex((each, at) => at < index && declares.test(each)) : -1
    if (!router || start === -1) return []
    const { prefix, on } = routers.at(index, router)
    const end = `${/^\s*/.exec(lines[start]!)![0]}}`
    const rows: Row[] = []
    for (let at = start + 1; at < lines.length; at++) {
      const row = lines[at]!
      // After the fields of its type, the list begins: `}{`.
      if (row.startsWith(end) && !row.trimEnd().endsWith('{')) break
      const [found, root = 'ALL', path = ''] = PATTERN.exec(row) ?? []
      if (!found) continue
      const route = { api: 'http', root, field: joinPath(prefix, path), line: at + 1, ...(on && { on }) } as const
      rows.push({ route, rest: row.slice(row.indexOf(found) + found.length).replace(/[\s,}]+$/, '') })
    }
    return rows
  })
}

// `m.Combo("/orders").Get(h.List).Post(h.Create)`
const COMBO = new RegExp(String.raw`\b(\w+)(${CHAIN})\.Combo\(\s*"([^"]*)"(?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)`, 'g')
const COMBINED = new RegExp(String.raw`\s*\.\s*(${VERB})(${ARGUMENTS})`, 'y')

/** Returns the routes that share a path. */
export function combinedRoutes(lines: readonly string[], routers: Routers): Row[] {
  const text = lines.join('\n')
  if (!text.includes('.Combo(')) return []
  const lineOf = lineCounter(text)
  return [...text.matchAll(COMBO)].flatMap(({ 0: start, 1: router = '', 2: chain = '', 3: path = '', index }) => {
    const { prefix, on } = routers.at(lineOf(index) - 1, router, chain)
    const rows: Row[] = []
    COMBINED.lastIndex = index + start.length
    for (let found = COMBINED.exec(text); found; found = COMBINED.exec(text)) {
      const [call, method = '', list = ''] = found
      const line = lineOf(COMBINED.lastIndex - list.length)
      const field = joinPath(prefix, path)
      rows.push({
        route: { api: 'http', root: method === 'Any' ? 'ALL' : method.toUpperCase(), field, line, ...(on && { on }) },
        rest: call.slice(call.indexOf('(') + 1),
      })
    }
    return rows
  })
}

// `huma.Register(api, huma.Operation{Method: http.MethodGet, Path: "/orders"}, h.List)`; a call may add to the operation.
// Applications wrap the function: `Register(api, huma.Operation{`.
const OPERATION = /\b[rR]egister\w*\(\s*(?:\w+\.)*(\w+)\s*,(?=[^;)]{0,80}?\bhuma\.Operation\{)/g
const LONGEST_OPERATION = 2000
const OPERATION_METHOD = new RegExp(String.raw`\bMethod:\s*"(${METHOD})"`)

/** Returns the routes of operations, which name their method and path. */
export function operations(lines: readonly string[], routers: Routers): Row[] {
  const text = lines.join('\n')
  if (!text.includes('huma.Operation{')) return []
  const lineOf = lineCounter(text)
  return [...text.matchAll(OPERATION)].flatMap(({ 0: start, 1: api = '', index }, at, all) => {
    const end = Math.min(index + LONGEST_OPERATION, all[at + 1]?.index ?? text.length)
    const rest = text.slice(index + start.length, end)
    const [, method] = OPERATION_METHOD.exec(rest) ?? []
    const [, path] = /\bPath:\s*"(\/[^"]*)"/.exec(rest) ?? []
    if (!method || !path) return []
    const line = lineOf(index)
    const { prefix, on } = routers.at(line - 1, api)
    return {
      route: { api: 'http', root: method.toUpperCase(), field: joinPath(prefix, path), line, ...(on && { on }) },
      rest,
    }
  })
}
