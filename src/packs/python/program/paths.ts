const CONVERTER = /^(?:int|float|str|string|path|re|regex|uuid|slug|alpha|any)$/

/** Returns the name in `<int:id>` or `<id:int>`. */
function parameterIn(first: string | undefined, second: string): string {
  const isFirst = first && CONVERTER.test(second) && /^[a-z_]\w*$/.test(first) && !CONVERTER.test(first)
  return `:${isFirst ? first : second}`
}

/** Converts `orders/{id}` and `orders/<int:id>` to the form `orders/:id`, and `files/<path:name>` to `files/:name*`. */
export const templatePath = (path: string): string =>
  path
    .replace(/(?:\{(\w+):(?:path|\.[*+])\}|<path:(\w+)>|<(\w+):path>)$/, ':$1$2$3*')
    .replace(/\{(\w+)(?::(?:[^{}]|\{[^{}]*\})*)?\}/g, ':$1')
    .replace(/<(?:(\w+\([^<>]*\)|[^<>:]+):)?(\w+)(?::[^<>]*)?>/g, (_, first, second) => parameterIn(first, second))

/** Converts a parameter for the rest of the path to `*`. */
export const withCatchAll = (path: string): string => path.replace(/(:\w+)\*(?=.)/g, '$1').replace(/:\w+\*$/, '*')

// A group, with up to three levels of groups in it.
const INNER = [1, 2, 3].reduce((inner) => `(?:[^()]|\\(${inner}\\))*`, '[^()]*')
const COUNT = '(?:[*+?]|\\{[\\d,]+\\})?'
const GROUPS = new RegExp(`\\(\\?P<(\\w+)>${INNER}\\)\\??|\\(${INNER}\\)(\\?)?${COUNT}|\\[[^\\]]*\\]${COUNT}`, 'g')
const LOOKAROUNDS = new RegExp(`\\(\\?<?[!=]${INNER}\\)`, 'g')
// `(?P<version>(v2))`, `(github)`
const FIXED = /\((?:\?P<\w+>)?\(?([\w-]+)\)?\)(?![?*+])/g

const UNNAMED = new RegExp(`(?<!\\\\)\\((?!\\?)(${INNER})\\)([?*])?`, 'g')
const OPENED = /(?<!\\)\((?!\?)/g

/** Names the groups of a regular expression, unless some have names: `orders/(?P<id>[0-9]+)` for `orders/([0-9]+)` */
export function withGroupNames(pattern: string, names: readonly string[]): string {
  if (pattern.includes('(?P<')) return pattern
  let at = 0
  return pattern.replace(UNNAMED, (group: string, inner: string, isOptional?: string) => {
    const name = names[at]
    at += group.match(OPENED)!.length
    return name && !isOptional ? `(?P<${name}>${inner})` : group
  })
}

/** Converts a regular expression or the path of a Django table to the form `orders/:id`, without optional parts. */
export const patternPath = (path: string): string =>
  path
    .replace(LOOKAROUNDS, '')
    .replaceAll('[/]', '/')
    .replace(/(?:\(\?P<(\w+)>\.[*+]\)\??|<path:(\w+)>)\$?$/, ':$1$2*')
    .replace(/\.\*/g, '*')
    .replace(FIXED, '$1')
    .replace(GROUPS, (_, name?: string, isOptional?: string) => (name ? `:${name}` : isOptional ? '' : '*'))
    .replace(/<(?:[^<>:]+:)?(\w+)>/g, ':$1')
    .replace(/^\^+|(?:\\?\/?\?)?\$?$/g, '')
    .replace(/\/\?/g, '/')
    .replace(/\\(?=\W)/g, '')
