import { keeping, oncePer } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { type Code, codeOf, partsBetween, TYPE_ARGUMENTS } from '../../packs/shared/code.ts'
import { lineCounter } from '../../packs/shared/line-counter.ts'
import { functionsIn } from '../../packs/shared/method-calls.ts'
import { pathsOf, withoutBase } from '../../packs/shared/requests.ts'

/** A request that client code sends. */
export interface ClientRequest {
  /** In upper case; undefined if it is unknown. */
  method?: string
  /** With "{}" for each parameter, and with names from other code between bars: `|this.paths.list|`. */
  address: string
  line: number
}

const CALL = new RegExp(`([\\w$]+)\\s*(?:${TYPE_ARGUMENTS})?\\(`, 'g')
// `api.get(…)`, `client.GET(…)`, `http.postForm(…)`
const VERB =
  /^\$?(get|post|put|patch|delete|del|head|options|GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)(?![a-z])|(?<=[a-z])(?:Get|Post|Put|Patch|Delete)$/
const SENDS = /fetch|axios|request|ajax|^(?:ky|got|http|api)$|swr|query|mutation|(?:down|up)load/i
// `{ method: 'POST' }`, and `{ type: 'POST' }` in jQuery
const OPTION = /(?<![\w$.])(?:method|type)\s*:\s*(['"`])(get|post|put|patch|delete|head|options)\1/i
// These send a GET request, unless they get a method or data: `request('/orders')`, `fetch('/orders', { headers })`
const READS = /fetch|swr|request|axios|ajax|^(?:ky|got|http|api)$/i
// `{ method, body }`, `{ method: verb }`
const HELD_METHOD = /(?<![\w$.])method\s*(?::\s*([\w$]+)\s*)?(?=[,}])/
const GIVES_MORE = /(?<![\w$.])(?:method|type|data|body|json)\b/
const METHOD = /^\s*(['"`])(get|post|put|patch|delete|head|options)\1/i
const ADDRESS = /(?<![\w$.])(?:url|path|uri|endpoint)\s*(?::\s*([^\n]*)|(?=[,}\n]))/

// `registry.registerPath({ method: 'post', path: '/orders', responses })` documents a route.
const DESCRIBED = /(?<![\w$.])responses\s*[:,}]/

const LONGEST_PIECE = 200_000

/** Finds calls like `api.get('/orders')`, `fetch(routes.orders, { method: 'POST' })` and `request({ url, method })`. */
export function requestsIn(text: string): ClientRequest[] {
  const found: ClientRequest[] = []
  // Generated clients can be very long.
  for (let start = 0, line = 0; start < text.length; ) {
    const end = text.indexOf('\n\n', start + LONGEST_PIECE)
    const piece = text.slice(start, end === -1 ? text.length : end)
    for (const request of requestsInPiece(piece)) found.push({ ...request, line: request.line + line })
    line += piece.split('\n').length - 1
    start += piece.length
  }
  return found
}

function requestsInPiece(text: string): ClientRequest[] {
  const code = codeOf(text, 'script')
  const lineOf = lineCounter(text)
  const helpers = fetchersIn(code)
  return [...code.bare.matchAll(CALL)].flatMap(({ 0: call, 1: name = '', index }): ClientRequest[] => {
    const start = index + call.length
    const end = code.pair.get(start - 1)
    const [found, verb = helpers.get(name) ?? found] = VERB.exec(name) ?? []
    if (end === undefined || !(verb || SENDS.test(name) || mayDescribe(code, start, end))) return []
    const all = partsBetween(code, start, end)
    // `request('POST', '/orders')`
    const [, , given] = METHOD.exec(all.find((arg) => METHOD.test(arg)) ?? '') ?? []
    const args = all.filter((arg) => !METHOD.test(arg))
    const options = args.find((arg) => arg.startsWith('{')) ?? ''
    if (DESCRIBED.test(options)) return []
    const [, , option = given ?? heldMethod(code, options, index)] = OPTION.exec(options) ?? []
    const address = addressOf(code, addressArgument(args, options, option), start)
    // `headers.get('content-type')` isn't a request.
    if (!address || !/[/|]/.test(address) || !/[\w|]/.test(address.replace(/\{\}/g, ''))) return []
    const reads = READS.test(name) && (args.length === 1 || options) && !GIVES_MORE.test(options)
    const method = option ?? verb ?? (reads ? 'get' : undefined)
    return [
      { address, line: lineOf(index), ...(method && { method: method.toUpperCase().replace(/^DEL$/, 'DELETE') }) },
    ]
  })
}

/** Returns "DELETE" for `{ method }` after `const method = 'DELETE'` in the same function. */
function heldMethod(code: Code, options: string, index: number): string | undefined {
  const [isHeld, name = 'method'] = HELD_METHOD.exec(options) ?? []
  const value = isHeld && assignedTo(code, [name], index)
  const start = functionsIn(code.text)(index)?.open ?? 0
  return value && value.index > start ? METHOD.exec(value.written)?.[2] : undefined
}

// `fetch(BASE + path, …)`, `` fetch(`${BASE}${path}`, …) ``
const FETCHES_GIVEN = /\bfetch\(\s*(?:[\w$.]+\s*\+\s*|`[^`\n]*\$\{)?([\w$]+)\s*(?:\}`)?\s*(?=[,)])/g

/** Returns the functions of a file that fetch a path they are given, with their method. */
function fetchersIn(code: Code): ReadonlyMap<string, string> {
  const { text, pair } = code
  const functionAt = functionsIn(text)
  const found = Array.from(text.matchAll(FETCHES_GIVEN), ({ 0: call, 1: path = '', index }) => {
    const { name = '', parameters = '' } = functionAt(index) ?? {}
    const [, first] = /^\s*([\w$]+)/.exec(parameters) ?? []
    if (!name || first !== path) return []
    const options = text.slice(index + call.length, pair.get(text.indexOf('(', index)))
    const method = OPTION.exec(options)?.[2] ?? (GIVES_MORE.test(options) ? undefined : 'get')
    return method ? [[name, method] as const] : []
  })
  return new Map(found.flat())
}

/** Returns the first argument, or the address in the options: `request({ url: '/orders', method: 'POST' })`. */
function addressArgument([first = '']: readonly string[], options: string, method: string | undefined): string {
  const [isDescribed, written = 'url'] = ADDRESS.exec(options) ?? []
  return first.startsWith('{') || (isDescribed && method && !/^['"`]/.test(first)) ? written : first
}

const LONGEST_DESCRIPTION = 2000

/** Whether the arguments begin with a method, or may describe a request as in generated clients. */
const mayDescribe = ({ text, bare }: Code, start: number, end: number): boolean =>
  METHOD.test(text.slice(start, start + 20)) ||
  (end - start < LONGEST_DESCRIPTION && /^[^(]*\{[^{}]*\bmethod\s*:/.test(bare.slice(start, end)))

const STRING = String.raw`'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"|${'`'}(?:\\.|[^${'`'}\\])*${'`'}`
const PIECE = new RegExp(String.raw`\s*(?:(${STRING})|(?:await\s+|new\s+)?([\w$]+(?:\??\.[\w$]+)*)\s*(\()?)\s*`, 'y')
const MOST_LEVELS = 5

/** Evaluates an expression at a position. Returns undefined for anything but a path. */
function addressOf(code: Code, written: string, index: number, levels = MOST_LEVELS): string | undefined {
  if (levels === 0) return undefined
  let address = ''
  PIECE.lastIndex = 0
  for (let at = 0; at < written.length; ) {
    PIECE.lastIndex = at
    const [all, string, name = '', opens] = PIECE.exec(written) ?? []
    if (!all) break
    at += all.length
    if (string) address += textOf(code, string, index, levels)
    else if (/^\d/.test(name)) return undefined
    else address += nameOf(code, name, opens ? written.slice(at) : undefined, index, levels)
    if (opens) {
      const inner = codeOf(written.slice(at - 1), 'script')
      at += inner.pair.get(inner.bare.indexOf('(')) ?? written.length
    }
    if (!/^\s*\+/.test(written.slice(at))) break
    at = written.indexOf('+', at) + 1
  }
  return address || undefined
}

const INTERPOLATED = /\$\{([^{}]*(?:\{[^{}]*\}[^{}]*)*)\}/g
const PLAIN_NAME = /^\s*[\w$]+(?:\??\.[\w$]+)*\s*$/

const textOf = (code: Code, string: string, index: number, levels: number): string =>
  string.slice(1, -1).replace(INTERPOLATED, (_, inner: string) => {
    const value = PLAIN_NAME.test(inner) ? addressOf(code, inner, index, levels - 1) : undefined
    return value && /\/|^\|this\./.test(value) ? value : '{}'
  })

const CHANGED = /\??\.(?:replace|replaceAll|trim|toString|concat)$/

/** `args` is the text of a call's arguments. */
function nameOf(code: Code, name: string, args: string | undefined, index: number, levels: number): string {
  // `address.replace('{id}', id)`
  const names = name.replace(CHANGED, '').split(/\??\./)
  const value = assignedTo(code, names, index)
  const found = value && addressOf(code, value.written, value.index, levels - 1)
  if (found && found !== '{}') return found
  // `encodeURI(path)`, `withQuery(routes.orders, query)`
  const given = args === undefined ? undefined : addressOf(code, args, index, levels - 1)
  if (given && given !== '{}') return given
  return names.length > 1 ? `|${name.replaceAll('?', '')}|` : '{}'
}

/** Evaluates a name like `ROUTES.orders` in the text that declares it. */
export function constantIn(
  text: string,
  names: readonly string[],
): Pick<ClientRequest, 'address' | 'line'> | undefined {
  const code = codeOf(text, 'script')
  const value = assignedTo(code, names, text.length)
  const address = value && addressOf(code, value.written, value.index)
  return address && address !== '{}' ? { address, line: lineCounter(text)(value.index) } : undefined
}

const ARROW = String.raw`(?:(?:async\s*)?(?:\([^()]*\)|[\w$]+)\s*(?::\s*[\w$]+\s*)?=>\s*(?:\{\s*return\s+)?)?`

/** The positions of the values that a text assigns to a variable or a member, in ascending order. By code, then name. */
const assignments = oncePer(({ bare }: Code) => {
  const find = (assigns: string) =>
    keeping((name) => {
      const form = new RegExp(`(?<![\\w$.'"])${quoted(name)}['"]?\\s*${assigns}(?![=>])\\s*${ARROW}`, 'g')
      return Array.from(bare.matchAll(form), (match) => match.index + match[0].length)
    })
  return { variable: find('(?::[^=,;(){}\\n]{0,200})?='), member: find('(?::[^=,;(){}\\n]{0,200}=|[:=])') }
})

/** Returns the expression that is assigned to a name, for a variable the last one above the position. */
function assignedTo(
  code: Code,
  names: readonly string[],
  index: number,
): { written: string; index: number } | undefined {
  const { variable, member } = assignments(code)
  const name = names.at(-1) ?? ''
  if (names.length === 1) {
    const all = variable(name)
    const at = all[countBelow(all, index) - 1]
    return at === undefined ? undefined : { written: lineAt(code.text, at), index: at }
  }
  // For `orders.path`, the one in the object `orders` is preferred.
  const owner = variable(names.at(-2) ?? '')[0] ?? 0
  const all = member(name)
  const at = all[countBelow(all, owner)] ?? all[0]
  return at === undefined ? undefined : { written: lineAt(code.text, at), index: at }
}

/** Returns how many of the ascending numbers are below a limit. */
function countBelow(numbers: readonly number[], limit: number): number {
  let [from, to] = [0, numbers.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (numbers[middle]! < limit) from = middle + 1
    else to = middle
  }
  return from
}

const LONGEST_VALUE = 500

/** Returns the rest of a line, or of a string on several lines. */
function lineAt(text: string, at: number): string {
  const rest = text.slice(at, at + LONGEST_VALUE).trimStart()
  return rest.startsWith('`') ? rest : rest.split('\n', 1)[0]!.replace(/[,;]\s*$/, '')
}

interface Address {
  /** "/api/v1", or empty. */
  base: string
  /** The segments below the base path. Parameters are "{}". */
  parts: readonly string[]
}

const FOREIGN = /^\w+:\/\/(?!localhost\b|127\.|0\.0\.0\.0)[^/{|]+(?:\/|$)/

function addressParts(path: string): Address {
  const whole = `/${path
    .replace(/^\w+:\/\/[^/]*|^(?:\{\}|\|[^|]*\|)(?=\/|$)/, '')
    .replace(/[?#].*$/s, '')
    .replace(/^\/+/, '')}`
  const below = withoutBase(whole)
  const parts = below
    .split('/')
    .filter(Boolean)
    .map((part) => (/^(?:[:<{$].*|\|.*\|)$/.test(part) ? '{}' : part.replace(/(?<=\w)\{\}$/, '')))
  return { base: whole.slice(0, whole.length - below.length), parts }
}

/** Returns "/api/v1" for "/api/v1/orders", and an empty text for "/orders". */
export const baseOf = (path: string): string => addressParts(path).base

const partsAsked = oncePer(({ address }: ClientRequest) => addressParts(address))

/** Whether base paths belong to different routes: "/api" and "/api/v1", or "/v1" and "/v2", but not "/v1" and "/api/v1". */
function areApart(base: string, other: string): boolean {
  if (!base || !other || base === other) return false
  const [version, otherVersion] = [/v\d+/.exec(base)?.[0], /v\d+/.exec(other)?.[0]]
  return (!!version && !!otherVersion && version !== otherVersion) || base.split('/')[1] === other.split('/')[1]
}

/**
 * Returns a function that checks whether a request goes to this path. A word isn't a parameter: "/orders/export" is
 * another route than "/orders/:id".
 */
export function sentTo(path: string): (request: ClientRequest) => boolean {
  const paths = pathsOf(path).map(sentToOne)
  return (request) => paths.some((isSent) => isSent(request))
}

function sentToOne(path: string): (request: ClientRequest) => boolean {
  const { base, parts } = addressParts(path)
  if (parts.every((part) => part === '{}' || part.startsWith('*'))) return () => false
  const isOpen = !!parts.at(-1)?.startsWith('*')
  const wanted = isOpen ? parts.slice(0, -1) : parts
  return (request) => {
    if (FOREIGN.test(request.address)) return false
    const asked = partsAsked(request)
    // A "*" in the middle is a part that only the running server knows.
    const fits = wanted.every((part, at) => part === asked.parts[at] || (part === '*' && at < asked.parts.length))
    return fits && (isOpen || asked.parts.length === wanted.length) && !areApart(base, asked.base)
  }
}

/** Whether a route handles the method of a request. */
export const isMethodOf = ({ method }: ClientRequest, root: string): boolean =>
  !method || root === 'ALL' || root.split('/').includes(method)
