import { keeping, once } from '../../../common/once.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { type EntryDefinition, lineAt, quoted } from '../contract.ts'
import { type Code, codeOf } from './code.ts'
import { ofLastText } from './last-text.ts'
import { methodCalls, routerNames } from './method-calls.ts'

export const METHODS = ['get', 'post', 'put', 'patch', 'delete', 'all', 'head', 'options'] as const

// `/files/:path(*)`, `/files/*path`
const WILDCARD = /:\w+\(\.?\*\)|(?<=\/)\*\w+/g
// `/orders/:id(\\d+)`, `/files/:path{.+}`
const PATTERN = /(:\w+)(?:\((?:[^()]|\([^()]*\))*\)|\{(?!\/)[^{}]*\})/g

/** Interpolated names become parameters. */
export function joinPath(...parts: readonly string[]): string {
  const clean = parts.filter(Boolean).map((part) =>
    part
      .replace(/\$\{\s*(\w+)\s*\}/g, ':$1')
      .replace(/\$\{[^}]*\}/g, '*')
      .replace(WILDCARD, '*')
      .replace(PATTERN, '$1')
      .replace(/\{\/?\*\w+\}/g, '*')
      .replace(/\{(\/:\w+)\}/g, '$1?')
      .replace(/^\/+|\/+$/g, ''),
  )
  return `/${clean.filter(Boolean).join('/')}`
}

const METHOD = new RegExp(`^(?:${METHODS.join('|')}|del)$`)
const ROUTE_CALL = new RegExp(`\\.\\s*(?:${METHODS.join('|')}|del)\\b`)

const MOST_LEVELS = 6

const CONSTANT = /^[A-Z][A-Z\d_]*$/

/** Returns the path that a text assigns to a name, with the values of other names in it. */
function constantIn(text: string, name: string, levels = MOST_LEVELS): string | undefined {
  const own = name.replace(/^.*\./, '')
  // Variables with other strings are rarely paths.
  const start = CONSTANT.test(own) ? '' : '(?=/|\\$\\{)'
  const assigned = `(?<![\\w$])${quoted(own)}\\s*(?::\\s*string\\s*)?=\\s*(['"\`])${start}([^'"\`\\n]*)\\1`
  const value = new RegExp(assigned).exec(text)?.[2]
  return value?.replace(/\$\{\s*([\w$.]+)\s*\}/g, (part, other: string) =>
    levels > 0 ? (constantIn(text, other, levels - 1) ?? part) : part,
  )
}

/** A name from another file: `|routes.orders|`. */
export const NAME_IN_PATH = /\|([\w$.]+)\|/g

/** Whether a name certainly comes from another file. Other variables may contain anything. */
export function isFromElsewhere(text: string, name: string): boolean {
  const [first = ''] = name.split('.')
  if (CONSTANT.test(first)) return true
  const word = `(?<![\\w$.])${quoted(first)}(?![\\w$])`
  return new RegExp(
    `^(?:import|from)\\b[^;='"]{0,2000}?${word}|\\b(?:const|let|var)\\b[^;=]{0,500}?${word}[^;=]{0,500}=\\s*require\\(`,
    'm',
  ).test(text)
}

const valuesIn = ofLastText((text) =>
  keeping((name) => constantIn(text, name) ?? (isFromElsewhere(text, name) ? `|${name}|` : undefined)),
)
const valueIn = (text: string, name: string) => valuesIn(text)(name)

const TEXT = String.raw`'(?:\\.|[^'\\])*'|"(?:\\.|[^"\\])*"|${'`'}(?:\\.|[^${'`'}\\])*${'`'}`
const PIECES = new RegExp(String.raw`(${TEXT})|[\w$.]+`, 'g')
const SUM = new RegExp(String.raw`^(?:${TEXT}|[\w$.]+)(?:\s*\+\s*(?:${TEXT}|[\w$.]+))*$`)

/** Evaluates a string that may contain constants; returns undefined for other code. */
export function pathIn(text: string, code = ''): string | undefined {
  if (!SUM.test(code)) return undefined
  const isName = /^[\w$.]+$/.test(code)
  const pieces = Array.from(code.matchAll(PIECES), ([piece, written]) => {
    // A name at the start of a path is a prefix, not a parameter.
    const unknown = () => (code.startsWith(piece) ? `|${piece}|` : `:${piece.replace(/^.*\./, '')}`)
    if (!written) return valueIn(text, piece) ?? (isName ? undefined : unknown())
    return written
      .slice(1, -1)
      .replace(
        /\$\{\s*([\w$.]+)\s*\}/g,
        (part, name: string, at: number) => valueIn(text, name) ?? (at === 0 ? `|${name}|` : part),
      )
  })
  return pieces.includes(undefined) ? undefined : pieces.join('')
}

// `/.*/`, `/^\/files\/(.+)$/`
const ANY_BELOW = /^\/(?:\^((?:\\\/[\w-]+)*))?(?:\\\/)?\(?\.[*+]\)?\$?\/i?$/

/** Returns two paths for `['/orders', '/orders/:id']`. */
function pathsIn(text: string, code = ''): string[] {
  const listed = code.startsWith('[') ? code.slice(1, -1).split(',') : [code]
  return listed.flatMap((each) => {
    const [isPattern, start = ''] = ANY_BELOW.exec(each.trim()) ?? []
    return isPattern ? `${start.replaceAll('\\', '')}/*` : (pathIn(text, each.trim()) ?? [])
  })
}

const FUNCTION = /^(?:async\b\s*)?(?:function\b|\(|\w+\s*=>)/

export const prefixOption = (options: string): string | undefined => /\bprefix:\s*([^\n,}]+)/.exec(options)?.[1]?.trim()

/** Returns the combined prefix of the plugins around a position: `app.register((api) => …, { prefix: '/v1' })`. */
export function pluginsAround(text: string): (index: number) => string {
  const around = methodCalls(text).flatMap(({ method, args: [plugin = '', options = ''], start, end }) => {
    const prefix = method === 'register' && FUNCTION.test(plugin) && pathIn(text, prefixOption(options))
    return prefix ? [{ prefix, start, end }] : []
  })
  return (index) =>
    joinPath(...around.flatMap(({ prefix, start, end }) => (start <= index && index < end ? prefix : [])))
}

const OWN_PATH = /^(?:basePath|prefix)$/

const WITH_PREFIX =
  /\bnew(?<=(?<![\w$])([\w$]+)\s*(?::[^=;\n]{0,200})?=\s*new)\s+\w*Router\s*(?:<[^()]*>)?\(\s*(\{[^{}]*\bprefix:[^{}]*)\}/g

/** By router: `new Hono().basePath('/api')`, `router.prefix('/api')`, `new Router({ prefix: '/api' })`. */
export const ownPaths = ofLastText((text): ReadonlyMap<string, string> => {
  const { on } = routerNames(text)
  const calls = methodCalls(text).filter(({ method, args }) => OWN_PATH.test(method) && args.length === 1)
  const called = calls.map(({ args, owner, start }) => [on(owner, start), pathIn(text, args[0]) ?? ''] as const)
  const made = Array.from(text.matchAll(WITH_PREFIX), ({ 0: all, 1: name = '', 2: options = '', index }) => {
    return [on(name, index + all.length), pathIn(text, prefixOption(options)) ?? ''] as const
  })
  return new Map([...made, ...called])
})

/** `on` is the router or function that a route belongs to, `under` the path that the file puts before it. */
export const placesIn = ofLastText((text): ((router: string, index: number) => { on: string; under: string }) => {
  const names = routerNames(text)
  const around = pluginsAround(text)
  const own = ownPaths(text)
  return (router, index) => {
    const on = names.on(router, index)
    return { on, under: joinPath(own.get(on) ?? '', around(index)) }
  }
})

// Clients send requests with similar calls: `await server.post('/orders', { total })`, `api.get('/orders')`.
const QUERY = /\?\w+=/
const AWAITED = /\bawait\s+[\w$.]+\s*(?:<[^()]*>)?\($/
// `router.get('order', '/orders/:id', show)`
const isNamed = ([name = '', path = '', handler]: readonly string[]): boolean =>
  !!handler && /^['"][^'"/]+['"]$/.test(name) && /^['"`]\//.test(path)
// Some frameworks name the handler in a string: `router.get('/orders', 'OrdersController.list')`.
const isData = (arg: string): boolean =>
  /^(?:['"`\d]|\{)/.test(arg) && !/^['"][\w/]+[.@]\w+['"]$/.test(arg) && !/^\{[\s\S]*\bhandler\b/.test(arg)

/** Whether a call sends a request instead of declaring a route. Its arguments begin at `start`. */
export const isRequest = ({ bare }: Code, start: number, last = ''): boolean =>
  isData(last) || AWAITED.test(bare.slice(Math.max(0, start - 200), start))

/**
 * Finds calls like `router.get('/orders', …)`. `receiver` matches the names of routers, and is only called if needed.
 * If the last argument matches `handler`, the name doesn't matter.
 */
export function declaredRoutes(text: string, receiver: () => RegExp, handler?: RegExp): EntryDefinition[] {
  if (!ROUTE_CALL.test(text)) return []
  const { source, flags } = receiver()
  const receives = new RegExp(`^(?:${source})$`, flags.replace(/[gy]/g, ''))
  const placeOf = placesIn(text)
  const code = once(() => codeOf(text, 'script'))
  const followed = once(() => new Set(methodCalls(text).flatMap((call) => call.before)))
  return methodCalls(text).flatMap((call): EntryDefinition[] => {
    const { method, args, owner, before } = call
    if (!METHOD.test(method) || !(receives.test(owner) || handler?.test(args.at(-1) ?? ''))) return []
    // `app.get(OrderService, { strict: false })` returns an object.
    const own = /^[A-Z][a-z]\w*$/.test(args[0] ?? '') ? [] : pathsIn(text, args[Number(isNamed(args))])
    const isPath = own.length > 0 && args.length > 1 && !own.some((path) => QUERY.test(path))
    if (isPath && isRequest(code(), call.start, args.at(-1))) return []
    const chain = before.findLast((each) => each.method === 'route' && each.args.length === 1)
    // `app.route('/orders').all(isUser).get(list)` is a single route.
    if (!isPath && method === 'all' && followed().has(call)) return []
    const line = (isPath ? call : (chain ?? call)).line
    // Each method in a chain on several lines has its own handler.
    const place = line === call.line ? { line } : { line: call.line, defLine: line, end: lineAt(text, call.end) + 1 }
    const { on, under } = placeOf(owner, call.start)
    return (isPath ? own : pathsIn(text, chain?.args[0])).map((path) => {
      const field = joinPath(under, path)
      return { api: 'http', root: method === 'del' ? 'DELETE' : method.toUpperCase(), field, ...place, on }
    })
  })
}

const NOT_IN_PATH = /^(?:\(.*\)|[@_].*|index|route|)$/

/** For frameworks with file-based routes. `omitted` matches the folders that aren't part of the address. */
export function pathFromSegments(segments: readonly string[], omitted = NOT_IN_PATH): string {
  const part = (segment: string) => {
    if (segment === '$' || /^\[{1,2}\.\.\..*\]{1,2}$/.test(segment)) return '*'
    const name = /^\[{1,2}([^\]=]+)(?:=[^\]]*)?\]{1,2}$/.exec(segment) ?? /^\$(.+)$/.exec(segment)
    return name ? `:${name[1]}` : segment.replace(/\[(\w+)(?:=\w+)?\]/g, ':$1')
  }
  return joinPath(...segments.filter((segment) => !omitted.test(segment)).map(part))
}

// The allowed start of a URL before a route: "/shops/callback" isn't "/callback".
// Another host with a full name isn't the application's own.
const BEFORE = String.raw`(?:\w+://(?:localhost\b|127\.|0\.0\.0\.0|[^/'"${'`'}]*\$\{)[^/'"${'`'}]*|\$\{[^}]*\})?(?:/(?:api|rest|backend|v\d+|\$\{[^}]*\}))*`

const OPTIONAL = /(\/:\w+)\?(?=\/|$)/g
const LAST_OPTIONAL = /^(.*)\/:\w+\?(?=\/|$)/

/** Returns "/orders/:id" and "/orders" for "/orders/:id?", and otherwise the path itself. */
export function pathsOf(path: string): string[] {
  const [all, start = ''] = LAST_OPTIONAL.exec(path) ?? []
  return all === undefined ? [path] : [path.replace(OPTIONAL, '$1'), ...pathsOf(start + path.slice(all.length))]
}

/** Whether code sends a request to a route of its own application. */
export function requestsRoute(code: string, path: string): boolean {
  const paths = path.includes('?') ? pathsOf(path) : []
  if (paths.length > 1) return paths.some((each) => requestsRoute(code, each))
  if (path.length < 2 || path === '/*') return false
  const form = requestForms.get(path) ?? requestForms.keep(path, requestForm(path), LONGEST_FORM)
  return form.test(code)
}

// By path. Each is compared with many files.
const requestForms = new LruCache<RegExp>(1024 * 1024)
const LONGEST_FORM = 1000

function requestForm(path: string): RegExp {
  const segment = (name: string) => {
    if (name === '*') return '.+'
    return name.startsWith(':') ? '(?:\\$\\{[^}]*\\}|(?!\\$\\{)[^/\'"`?]+)' : quoted(name)
  }
  const routeOf = (whole: string) => {
    const parts = whole.replace(/^\//, '').split('/')
    const start = parts.slice(0, -1).map(segment).join('/')
    const last = segment(parts.at(-1)!) + ENDS
    if (!start) return last
    return parts.at(-1)!.startsWith(':') ? `${start}/(?:${last}|${ADDS_LAST})` : `${start}/${last}`
  }
  const below = withoutBase(path)
  const asked = [`['"\`]${BEFORE}/${routeOf(path)}`, ...(below === '/' ? [] : [`${ASKED}${routeOf(below)}`])]
  return new RegExp(asked.join('|'))
}

// `'/orders/' + id` isn't a request for "/orders".
const ENDS = String.raw`(?:/?[${'`'}?#]|['"]|/['"](?!\s*\+)|\$\{)`
const ADDS_LAST = String.raw`['"]\s*\+\s*[\w$.]+(?:\(\))?(?![\w$.(]|\s*\+)`

export const BASE_PART = 'api|rest|backend|v\\d+'
// `api.get('/orders')`, `api.get('orders/open')`: the client adds the base path. `form.get('orders')` isn't a request.
const ASKED = `\\.(?:get|post|put|patch|delete|request)(?:<[^()]{0,500}>)?\\(\\s*['"\`](?:\\$\\{[^}]{0,500}\\})?(?:/|(?=[^'"\`\\s]*/))(?:(?:${BASE_PART})/)*`

/** Removes what clients usually add: "/orders" for "/api/v1/orders". */
export const withoutBase = (path: string): string => path.replace(new RegExp(`^(?:/(?:${BASE_PART})(?=/))+`), '')
