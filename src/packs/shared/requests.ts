import { LruCache } from '../../base/lru-cache.ts'
import { quoted } from '../contract.ts'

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
