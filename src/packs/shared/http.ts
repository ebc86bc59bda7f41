// `/files/:path(*)`, `/files/*path`
const WILDCARD = /:\w+\(\.?\*\)|(?<=\/)\*\w+/g
// `/orders/:id(\\d+)`, `/files/:path{.+}`
const PATTERN = /(:\w+)(?:\((?:[^()]|\([^()]*\))*\)|\{(?!\/)[^{}]*\})/g
// `/orders{/:id}`, `/files{/*path}`, `/shops{/}`
const OPTIONAL = /\{(?:\/|(\/?:\w+)|(\/\*))\}/g

const SPECIAL = /[*({]/

/** Interpolated names become parameters. */
export function joinPath(...parts: readonly string[]): string {
  const clean = parts
    .filter(Boolean)
    .map((part) => (SPECIAL.test(part) ? withPlainParameters(part) : part).replace(/^\/+|\/+$/g, ''))
  // `router.Group(".")` adds no path.
  return `/${clean.filter((part) => part && part !== '.').join('/')}`
}

const withPlainParameters = (path: string) =>
  path
    .replace(/\$\{\s*(\w+)\s*\}/g, ':$1')
    .replace(/\$\{[^}]*\}/g, '*')
    .replace(WILDCARD, '*')
    .replace(PATTERN, '$1')
    .replace(/\{\*\w+\}/g, '*')
    .replace(OPTIONAL, (_, parameter?: string, rest = '') => (parameter ? `${parameter}?` : rest))

const NOT_IN_PATH = /^(?:\(.*\)|[@_].*|index|route|)$/

/** For frameworks with file-based routes. `omitted` matches the folders that aren't part of the address. */
export function pathFromSegments(segments: readonly string[], omitted = NOT_IN_PATH): string {
  const part = (segment: string) => {
    if (segment === '$' || /^\[{1,2}\.\.\..*\]{1,2}$/.test(segment)) return '*'
    const name = /^\[{1,2}([^\]=]+)(?:=[^\]]*)?\]{1,2}$/.exec(segment) ?? /^\$(.+)$/.exec(segment)
    // Next.js ignores folders that start with an underscore, unless it is escaped.
    return name ? `:${name[1]}` : segment.replace(/\[(\w+)(?:=\w+)?\]/g, ':$1').replace(/^%5F/i, '_')
  }
  return joinPath(...segments.filter((segment) => !omitted.test(segment)).map(part))
}
