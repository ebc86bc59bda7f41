import { type EntryDefinition, quoted } from '../contract.ts'

export const METHODS = ['get', 'post', 'put', 'patch', 'delete', 'all', 'head', 'options'] as const

/** One route path from its parts; interpolated names become parameters. */
export function joinPath(...parts: readonly string[]): string {
  const clean = parts.map((part) =>
    part
      .replace(/\$\{\s*(\w+)\s*\}/g, ':$1')
      .replace(/\$\{[^}]*\}/g, '*')
      .replace(/^\/+|\/+$/g, ''),
  )
  return `/${clean.filter(Boolean).join('/')}`
}

const METHOD = METHODS.join('|')
const ROUTE_CALL = new RegExp(`\\.(?:${METHOD}|route)\\(`)
// `app.get('env')` reads a setting of Express.
const DIRECT = new RegExp(`\\b(\\w+)\\.(${METHOD})\\(\\s*(['"\`])(?![^/'"\`]*\\3\\s*\\))(.*?)\\3`)
const CHAIN = /\b(\w+)\.route\(\s*(['"`])(.*?)\2\s*\)/
const CHAINED_METHOD = new RegExp(`\\.(${METHOD})\\(`, 'g')

/** Routes declared by calls like `router.get('/orders', …)`, on receivers whose whole name matches. */
export function declaredRoutes(text: string, receiver: RegExp): EntryDefinition[] {
  const receives = new RegExp(`^(?:${receiver.source})$`, receiver.flags.replace(/[gy]/g, ''))
  const lines = text.split('\n')
  return lines.flatMap((line, index): EntryDefinition[] => {
    if (!ROUTE_CALL.test(line) || /^\s*(?:\/\/|\*)/.test(line)) return []
    const route = (method: string, path: string): EntryDefinition => ({
      api: 'http',
      root: method.toUpperCase(),
      field: joinPath(path),
      line: index + 1,
    })
    const direct = DIRECT.exec(line)
    if (direct && receives.test(direct[1] ?? '')) return [route(direct[2] ?? '', direct[4] ?? '')]
    const chain = CHAIN.exec(line)
    if (!chain || !receives.test(chain[1] ?? '')) return []
    const rest = [line.slice(chain.index + chain[0].length)]
    for (let next = index + 1; /^\s*\./.test(lines[next] ?? ''); next++) rest.push(lines[next] ?? '')
    return [...rest.join('\n').matchAll(CHAINED_METHOD)].map((call) => route(call[1] ?? '', chain[3] ?? ''))
  })
}

const NOT_IN_PATH = /^(?:\(.*\)|[@_].*|index|route|)$/

/** The route that folders and a file name stand for, where a framework routes by files. */
export function pathFromSegments(segments: readonly string[]): string {
  const part = (segment: string) => {
    if (segment === '$' || /^\[{1,2}\.\.\..*\]{1,2}$/.test(segment)) return '*'
    const name = /^\[{1,2}([^\]=]+)(?:=[^\]]*)?\]{1,2}$/.exec(segment) ?? /^\$(.+)$/.exec(segment)
    return name ? `:${name[1]}` : segment
  }
  return joinPath(...segments.filter((segment) => !NOT_IN_PATH.test(segment)).map(part))
}

/** Whether code asks for a route of the application itself. */
export function requestsRoute(code: string, path: string): boolean {
  if (path.length < 2 || path === '/*') return false
  const segment = (name: string) => {
    if (name === '*') return '.+'
    return name.startsWith(':') ? '(?:\\$\\{[^}]*\\}|[^/\'"`?]+)' : quoted(name)
  }
  const route = path.replace(/^\//, '').split('/').map(segment).join('/')
  return new RegExp(`['"\`][^'"\`\\s]*/${route}(?:['"\`?#]|\\$\\{)`).test(code)
}
