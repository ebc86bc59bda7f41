import type { EntryPoint } from '../../../common/records/findings.ts'
import { oncePer } from '../../base/once.ts'
import { quoted } from '../../packs/contract.ts'
import { codeOf, partsBetween } from '../../packs/shared/code.ts'
import { requestsRoute, withoutBase } from '../../packs/shared/http.ts'
import { withoutImports } from '../calls/import-lines.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'

const GRAPHQL_CLIENT = /\bgql\b|graphql|use(?:Query|Mutation|Subscription|Fragment|LazyLoadQuery|PreloadedQuery)\b/
const SHORTEST_NAME = 4
const MOST_LINES = 12

/** A text that may use entry points; paths in its imports are no requests. */
export interface Client {
  text: string
  withoutImports: string
}

export const clientOf = (text: string): Client => ({
  text,
  withoutImports: withoutImports(text.split('\n')).join('\n'),
})

/** Whether a UI text uses an entry point. */
export function uiUses(client: Client, entry: EntryPoint): boolean {
  if (!entry.api && !entry.field.includes('/') && !GRAPHQL_CLIENT.test(client.text)) return false
  return names(client, entry)
}

/** Whether a text names an entry point the way a caller does. */
export function names({ text, withoutImports: code }: Client, { api, field }: EntryPoint): boolean {
  const word = (name: string) =>
    // Most texts don't hold it at all, which is told sooner.
    name.length >= SHORTEST_NAME && text.includes(name) && new RegExp(`(?<![\\w$])${quoted(name)}(?![\\w$])`).test(text)
  if (api === 'http') return requests(code, field)
  if (api === 'rpc') return new RegExp(`\\.${quoted(field)}\\.(?:use|(?:query|mutate|subscribe)\\b)`).test(text)
  if (api === 'job') return false
  if (api !== 'action' && field.includes('/')) return text.includes(field)
  return word(api === 'action' ? field : field.replace(/\W/g, ''))
}

/** The parts of a path that are written as they are: no parameters and no "*". */
export const fixedParts = (path: string): string[] => path.split('/').filter((part) => part && !/^[:*]/.test(part))

/** Those that a client surely writes. */
export const askedParts = (path: string): string[] => fixedParts(withoutBase(path))

/** Whether code requests a route; one of nothing but parameters would fit every path. */
export function requests(code: string, path: string): boolean {
  const parts = askedParts(path)
  return parts.length > 0 && parts.every((part) => code.includes(part)) && requestsRoute(code, path)
}

/** The numbers of the first lines that name an entry point. */
export function namingLines(client: Client, entry: EntryPoint): number[] {
  const { lines, code } = linesOf(client)
  const found: number[] = []
  // Few lines hold any part of a route's path.
  const [part = ''] = entry.api === 'http' ? askedParts(entry.field) : []
  for (const [at, text] of lines.entries()) {
    // The call may begin on the line above.
    const above = /[(>]\s*$/.test(code[at - 1] ?? '') ? code[at - 1] : ''
    if (text.includes(part) && names({ text, withoutImports: `${above}${code[at] ?? ''}` }, entry)) found.push(at + 1)
    if (found.length === MOST_LINES) break
  }
  return found
}

/** Many entry points are looked for in the same texts. */
const linesOf = oncePer(({ text, withoutImports }: Client) => ({
  lines: text.split('\n'),
  code: withoutImports.split('\n'),
}))

// `router.push('/orders')`, `{ path: '/orders' }`, `route.path === '/orders'`
const PAGE = /\brouter\.(?:push|replace)\(|\b(?:redirect|navigate)\(|\bpath:\s*['"`]|\.path\s*[!=]==?/
const METHOD = /(?<![\w$])\$?(get|post|put|patch|delete)\(\s*(?:['"`]|$)/i
const BEGUN = /(?<![\w$])\$?(get|post|put|patch|delete)(?:<[^()]*>)?\(\s*$/i

/**
 * Whether a line surely asks for something else: by another method, of another router, or for a page of the client's own.
 * `routers` are the names under which clients find the router that has a procedure; none when that isn't known.
 */
export function asksElsewhere(
  lines: readonly string[],
  line: number,
  { api, root, field }: EntryPoint,
  routers: readonly string[],
): boolean {
  const text = lines[line - 1] ?? ''
  if (COMMENT_LINE.test(text)) return true
  if (api === 'rpc') {
    const owners = Array.from(
      text.matchAll(new RegExp(`([\\w$]+)\\.${quoted(field)}\\.`, 'g')),
      ([, owner = '']) => owner,
    )
    return routers.length > 0 && !owners.some((owner) => routers.includes(owner))
  }
  if (api !== 'http') return false
  // The call may begin on the line above.
  const [, called] = METHOD.exec(text) ?? BEGUN.exec(lines[line - 2] ?? '') ?? []
  const method = called ?? methodAround(lines, line)
  const isOther = !!method && root !== 'ALL' && !root.split('/').includes(method.toUpperCase())
  return isOther || PAGE.test(text) || namesAnother(text, field)
}

const MOST_CALL_LINES = 30
const OPTION = /(?<![\w$.])method:\s*(['"`])(\w+)\1/
// `useSWR('/orders', fetcher)`, `mutate('/orders')`, which asks for them anew, and `fetch('/orders')` without options
const READS = /\b(?:useSWR|mutate|revalidate|invalidate)\w*\s*(?:<[^()]*>\s*)?$/
const FETCHES = /\bfetch\s*$/

/** The method that the call around a line, or the object that it stands in, says: `fetch('/orders', { method: 'POST' })`. */
function methodAround(lines: readonly string[], line: number): string | undefined {
  const first = Math.max(0, line - 1 - 4)
  const code = codeOf(lines.slice(first, line - 1 + MOST_CALL_LINES).join('\n'), 'script')
  const start = lines.slice(first, line - 1).join('\n').length + Number(line - 1 > first)
  const at = start + Math.max(0, (lines[line - 1] ?? '').search(/['"`]/))
  for (let open = at; open >= 0; open--) {
    const close = code.pair.get(open)
    if (close === undefined || close < at || !'({'.includes(code.bare[open]!)) continue
    const method = OPTION.exec(code.text.slice(open, close))?.[2]
    if (method || code.bare[open] === '{') return method
    const before = code.bare.slice(0, open)
    if (READS.test(before)) return 'GET'
    return FETCHES.test(before) && partsBetween(code, open + 1, close).length === 1 ? 'GET' : undefined
  }
  return undefined
}

const ROUTER = /(?:const|let|var)\s+([\w$]+)\s*=\s*[\w$.]*[rR]outer\(/g
const ROUTER_WITHIN = /([\w$]+)\s*:\s*[\w$.]*[rR]outer\(/g

/** The routers of procedures that a text declares. */
export const routersIn = (text: string): string[] => Array.from(text.matchAll(ROUTER), ([, name = '']) => name)

/** The names under which the routers within others of a text are found. */
export const routersWithin = (text: string): string[] => Array.from(text.matchAll(ROUTER_WITHIN), ([, key = '']) => key)

/** The names under which a text lists one of these routers in another: `carts: cartRouter`, or its own. */
export function routerKeys(text: string, routers: readonly string[]): string[] {
  if (!/[rR]outer\(/.test(text)) return []
  const listed = new RegExp(`[{,]\\s*(?:([\\w$]+)\\s*:\\s*)?(${routers.map(quoted).join('|')})\\s*(?=[,}])`, 'g')
  const code = withoutImports(text.split('\n')).join('\n')
  return Array.from(code.matchAll(listed), ([, key, name = '']) => key ?? name)
}

/** Whether a plain word stands in a path where the route takes a parameter: "/orders/export" is a route of its own. */
function namesAnother(text: string, path: string): boolean {
  const like = (parameter: string) => {
    const parts = path.split('/').map((part) => (part.startsWith(':') ? parameter : quoted(part)))
    return new RegExp(`${parts.join('/')}(?![\\w$/{-])`).test(text)
  }
  const value = String.raw`\$?\{[^}]*\}`
  return hasParameter(path) && !like(value) && like(String.raw`(?:${value}|[a-z][\w-]*)`)
}

const hasParameter = (path: string): boolean => path.split('/').some((part) => part.startsWith(':'))

/**
 * Of the entry points that a text was found to use, those that it means: "/orders/export" is no use of "/orders/:id", when there
 * is a route for each.
 */
export function mostSpecific(matched: readonly EntryPoint[], text: string): EntryPoint[] {
  return matched.filter(({ api, field }) => {
    if (api !== 'http' || !hasParameter(field)) return true
    const fixed = matched.filter(
      (other) => other.api === 'http' && !hasParameter(other.field) && fits(other.field, field),
    )
    if (fixed.length === 0) return true
    // The longest paths are taken out first: a shorter one may be the beginning of them.
    const paths = fixed.map((other) => other.field).sort((a, b) => b.length - a.length)
    return requests(
      paths.reduce((rest, path) => rest.replaceAll(path, ''), text),
      field,
    )
  })
}

function fits(path: string, pattern: string): boolean {
  const [parts, wanted] = [path.split('/'), pattern.split('/')]
  return parts.length === wanted.length && wanted.every((part, at) => part.startsWith(':') || part === parts[at])
}
