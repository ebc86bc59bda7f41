import { keeping, oncePer } from '../../../common/once.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { anyPattern } from '../../packs/shared/any-pattern.ts'
import { codeOf, NO_CODE, partsBetween } from '../../packs/shared/code.ts'
import { ofLastText } from '../../packs/shared/last-text.ts'
import { requestsRoute, withoutBase } from '../../packs/shared/requests.ts'
import { withoutImports } from '../calls/import-lines.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'

const GRAPHQL_CLIENT = /\bgql\b|graphql|use(?:Query|Mutation|Subscription|Fragment|LazyLoadQuery|PreloadedQuery)\b/
const SHORTEST_NAME = 4
export const MOST_LINES = 12

/** A text that may use entry points. Paths in its imports and in sample code don't count as requests. */
export interface Client {
  text: string
  withoutImports: string
}

export const clientOf = (text: string): Client => ({
  text,
  withoutImports: withoutSamples(withoutImports(text.split('\n')).join('\n')),
})

const REQUESTS_IN_MARKUP = /<script|\b(?:href|action|src)\s*=/

/** Removes the quotes in a string like "`curl '/orders'`" with several lines, which a page shows. */
function withoutSamples(text: string): string {
  if (!text.includes('`')) return text
  return text.replace(NO_CODE.script, (part) =>
    part.startsWith('`') && part.includes('\n') && !REQUESTS_IN_MARKUP.test(part) ? part.replace(/['"]/g, ' ') : part,
  )
}

export function uiUses(client: Client, entry: EntryPoint): boolean {
  if (!entry.api && !entry.field.includes('/') && !(GRAPHQL_CLIENT.test(client.text) && requestsField(client, entry)))
    return false
  return names(client, entry)
}

const OPERATION =
  /(?<![\w$.])(?:query|mutation|subscription)\s+\w+\s*(?:\([^`{}]{0,2000}\))?[^{}`=;'"()]{0,200}\{|\b(?:gql|graphql)(?:\(\s*)?`\s*(?:(?:query|mutation|subscription)\b[^{}`]{0,2000})?\{/g
const COMPOUND = /[a-z][A-Z]/

/**
 * Whether a text requests a GraphQL field. Names like "order" and "productVariant" are common, so without an operation
 * only calls, results and generated names count.
 */
function requestsField({ text }: Client, { root, field }: EntryPoint): boolean {
  const asked = fieldsIn(text)
  const name = quoted(field)
  const isCompound = COMPOUND.test(field)
  if (asked.has(field) || (isCompound && new RegExp(`\\.${name}\\(`).test(text))) return true
  if (asked.size > 0) return false
  const isGiven = `\\bdata\\b[?!]?(?:\\.|:?\\s*\\{\\s*)${name}\\b|${name}(?:Document|Query|Mutation)\\b`
  // `{ placeOrder: true }` is a value.
  const isUsed = () => new RegExp(`(?<![\\w$.])${name}(?![\\w$]|\\s*:)`).test(text)
  return (isCompound && root !== 'Query' && isUsed()) || new RegExp(isGiven, 'i').test(text)
}

/** Returns the fields at the top of the GraphQL operations in a text. */
const fieldsIn = ofLastText((text): ReadonlySet<string> => {
  const found = new Set<string>()
  for (const { 0: start, index } of text.matchAll(OPERATION)) {
    let [depth, inBrackets, word] = [1, 0, '']
    for (let at = index + start.length; at < text.length && depth > 0 && text[at] !== '`'; at++) {
      const char = text[at]!
      if (depth === 1 && inBrackets === 0 && /\w/.test(char)) {
        word += char
        continue
      }
      // `first: orders` asks for "orders".
      if (word && char !== ':') found.add(word)
      word = ''
      if (char === '(') inBrackets++
      else if (char === ')') inBrackets--
      else if (char === '{') depth++
      else if (char === '}') depth--
    }
  }
  return found
})

/** Whether a text refers to an entry point in the way that callers do. */
export function names({ text, withoutImports: code }: Client, { api, field }: EntryPoint): boolean {
  const word = (name: string) =>
    // `includes` quickly excludes most texts.
    name.length >= SHORTEST_NAME && text.includes(name) && new RegExp(`(?<![\\w$])${quoted(name)}(?![\\w$])`).test(text)
  if (api === 'http') return requests(code, field)
  if (api === 'rpc') return new RegExp(`\\.${quoted(field)}\\.(?:use|(?:query|mutate|subscribe)\\b)`).test(text)
  if (api === 'job') return false
  if (api !== 'action' && field.includes('/')) return text.includes(field)
  return word(api === 'action' ? field : field.replace(/\W/g, ''))
}

/** Returns the literal parts of a path, without parameters and "*". */
export const fixedParts = (path: string): string[] => path.split('/').filter((part) => part && !/^[:*]/.test(part))

/** Returns the literal parts that a client must contain, without a base like "/api/v1". */
export const askedParts = (path: string): string[] => fixedParts(withoutBase(path))

/** Returns "ORDER_ITEMS" for "order-items". A client may request `PATHS.ORDER_ITEMS`. */
export const constantName = (part: string): string => part.toUpperCase().replace(/\W+/g, '_')

/** Whether code requests a route. Routes with only parameters never count, because they would match every path. */
export function requests(code: string, path: string): boolean {
  const parts = askedParts(path)
  if (parts.length === 0 || !parts.every(partsIn(code))) return false
  return linesAround(code)(parts[0]!).some((near) => requestsRoute(near, path))
}

/** Returns the lines with a part of a path, each with the one before it, where a call may begin, and the one after it. */
function linesNear(text: string, part: string): string[] {
  const found: string[] = []
  for (let at = text.indexOf(part); at !== -1; ) {
    if (!BEFORE_PART.has(text[at - 1] ?? '')) {
      at = text.indexOf(part, at + 1)
      continue
    }
    const above = text.lastIndexOf('\n', at)
    const start = above > 0 ? text.lastIndexOf('\n', above - 1) + 1 : 0
    const end = text.indexOf('\n', at)
    const next = end === -1 ? -1 : text.indexOf('\n', end + 1)
    found.push(text.slice(start, next === -1 ? text.length : next))
    at = end === -1 ? -1 : text.indexOf(part, end)
  }
  return found
}

// Many routes have the same parts.
const partsIn = ofLastText((text) => keeping((part) => text.includes(part)))
const linesAround = ofLastText((text) => keeping((part) => linesNear(text, part)))

const BEFORE_PART = new Set(['/', '"', "'", '`', '}'])

/** Returns the numbers of the first lines that refer to an entry point. */
export function namingLines(client: Client, entry: EntryPoint): number[] {
  const { lines, code } = linesOf(client)
  const found: number[] = []
  // A fast check: few lines contain any part of the path.
  const [part = ''] = entry.api === 'http' ? askedParts(entry.field) : []
  for (const [at, text] of lines.entries()) {
    // The call may start on the line above.
    const above = /[(>]\s*$/.test(code[at - 1] ?? '') ? code[at - 1] : ''
    if (text.includes(part) && names({ text, withoutImports: `${above}${code[at] ?? ''}` }, entry)) found.push(at + 1)
    if (found.length === MOST_LINES) break
  }
  return found
}

/** Cached, because the same text is searched for many entry points. */
const linesOf = oncePer(({ text, withoutImports }: Client) => ({
  lines: text.split('\n'),
  code: withoutImports.split('\n'),
}))

// `trpc`, `this.api`, but not `api.shop`, which is another router.
const CLIENT = /^[\w$]+$|(?:trpc|api|client|utils|caller|proxy)$/i
// Pages of the client: `router.push('/orders')`, `{ path: '/orders' }`, `<Route path="/orders">`
const PAGE = /\brouter\.(?:push|replace)\(|\b(?:redirect|navigate)\(|\bpath\s*(?::|=\s*\{?)\s*['"`]/
// Another program opens the address later: `callbackURL: '/orders/paid'`
const OPENED_LATER = /(?:callback|redirect|webhook)\w*\s*[:=]\s*['"`](?:\/|\$\{|https?:)/i
// `path === '/orders'`, `url.startsWith('/orders')`, `$('a[href^="/orders"]')`
const COMPARED =
  /\.path\s*[!=]==?|[!=]==?\s*['"`]\/|\.(?:startsWith|endsWith|includes|indexOf)\(\s*['"`]\/|\[\w+[*^$]?=\\?["']?\//
// `api.get('/orders')`, `apiGet('/orders')`
const VERB = String.raw`(?:(?<![\w$])\$?(?:get|post|put|patch|delete|GET|POST|PUT|PATCH|DELETE)|(?<=[a-z])(?:Get|Post|Put|Patch|Delete))`
const METHOD = new RegExp(String.raw`(${VERB})\(\s*(?:['"${'`'}]|$)`)
const BEGUN = new RegExp(String.raw`(${VERB})(?:<[^()]{0,500}>)?\(\s*$`)

// Lines of a list: `publicPaths: ['/login', '/join']`
const PATH_IN_LIST = /^\s*(['"`])\/[^'"`]*\1,?\s*(?:\/\/.*)?$/

/**
 * Whether a line certainly refers to something else: it uses another HTTP method or another router, or means a page of
 * the client. `routers` are the names by which clients access the procedure's router; empty if they are unknown.
 */
export function asksElsewhere(
  lines: readonly string[],
  line: number,
  { api, root, field }: EntryPoint,
  routers: readonly string[],
): boolean {
  const text = lines[line - 1] ?? ''
  if (COMMENT_LINE.test(text)) return true
  if (PATH_IN_LIST.test(text) && [line - 2, line].some((near) => PATH_IN_LIST.test(lines[near] ?? ''))) return true
  if (api === 'rpc') {
    const owners = Array.from(
      text.matchAll(new RegExp(`(?<![\\w$.])([\\w$.]+)\\.${quoted(field)}\\.`, 'g')),
      ([, owner = '']) => owner,
    )
    const isMeant = (owner: string, router: string) =>
      owner === router || (owner.endsWith(`.${router}`) && CLIENT.test(owner.slice(0, -router.length - 1)))
    return routers.length > 0 && !owners.some((owner) => routers.some((router) => isMeant(owner, router)))
  }
  if (api !== 'http') return false
  // The call may start on the line above.
  const [, called] = METHOD.exec(text) ?? BEGUN.exec(lines[line - 2] ?? '') ?? []
  const method = called ?? methodInMarkup(text) ?? methodAround(lines, line)
  const isOther = !!method && root !== 'ALL' && !root.split('/').includes(method.replace('$', '').toUpperCase())
  return isOther || PAGE.test(text) || OPENED_LATER.test(text) || COMPARED.test(text) || namesAnother(text, field)
}

const OPENS = anyPattern(
  // `<a href="/orders">`, `{ label: 'Orders', href: '/orders' }`, `<Link to="/orders">`
  /\bhref\s*[=:]|\bto\s*[=:]\s*\{?['"`]/,
  // `window.location.assign('/orders')`, `goto(resolve('/orders'))`
  /\blocation(?:\s*=\s*['"`]|\.(?:assign|replace)\()|\bwindow\.open\(|(?<!\.)\b(?:goto|resolve)\(\s*['"`]/,
  // `return '/orders'`, `const orderLink = '/orders'`
  /\breturn\s+['"`]|[a-z]Link\s*=(?!.*\bawait\b)/,
)

/** Returns the HTTP method of a link or a form. */
function methodInMarkup(text: string): string | undefined {
  if (/\baction\s*=\s*["']/.test(text)) return /\bmethod\s*=\s*["']?(\w+)/i.exec(text)?.[1] ?? 'GET'
  return OPENS.test(text) ? 'GET' : undefined
}

const MOST_CALL_LINES = 30
const OPTION = /(?<![\w$.])method:\s*(['"`])(\w+)\1/
// Calls that send a GET request: `useSWR('/orders', fetcher)`, `mutate('/orders')`, which reloads the data, and
// `fetch('/orders')` without options
const READS = /\b(?:useSWR|mutate|revalidate|invalidate)\w*\s*(?:<[^()]{0,500}>\s*)?$/
const FETCHES = /\bfetch\s*$/

/** Returns the HTTP method in the call or object around a line: `fetch('/orders', { method: 'POST' })`. */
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

/** Returns the names of the RPC routers that a text declares. */
export const routersIn = (text: string): string[] => Array.from(text.matchAll(ROUTER), ([, name = '']) => name)

/** Returns the keys of routers that are declared inside other routers. */
export const routersWithin = (text: string): string[] => Array.from(text.matchAll(ROUTER_WITHIN), ([, key = '']) => key)

// `carts: cartRouter`, `carts: lazy(() => import('./carts').then((all) => all.cartRouter))`
const LISTED = /[{,]\s*(?:([\w$]+)\s*:\s*(?:[\w$]+\([^{},]{0,200}\.)?)?([\w$]+)[\s)]*(?=[,}])/g

/** Returns the names that a text with routers lists in objects, with their keys. Routers are mounted in this way. */
export function namesListed(text: string): [key: string, name: string][] {
  if (!/[rR]outer\(/.test(text)) return []
  const code = withoutImports(text.split('\n')).join('\n')
  return Array.from(code.matchAll(LISTED), ([, key, name = '']) => [key ?? name, name])
}

/** Whether a line has a word where the route has a parameter: "/orders/export" is another route than "/orders/:id". */
function namesAnother(text: string, path: string): boolean {
  const like = (parameter: string) => {
    const parts = path.split('/').map((part) => (part.startsWith(':') ? parameter : quoted(part)))
    return new RegExp(`${parts.join('/')}(?![\\w$/{-])`).test(text)
  }
  const value = String.raw`\$?\{[^}]*\}`
  return hasParameter(path) && !like(value) && like(String.raw`(?:${value}|[a-z][\w-]*)`)
}

const hasParameter = (path: string): boolean => path.split('/').some((part) => part.startsWith(':'))

/** Removes false matches: a text with "/orders/export" doesn't use "/orders/:id" if there is a route for each. */
export function mostSpecific(matched: readonly EntryPoint[], text: string): EntryPoint[] {
  return matched.filter(({ api, field }) => {
    if (api !== 'http' || !hasParameter(field)) return true
    const fixed = matched.filter(
      (other) => other.api === 'http' && !hasParameter(other.field) && fits(other.field, field),
    )
    if (fixed.length === 0) return true
    // Remove the longest paths first, because they may start with a shorter one.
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
