/** Converts `orders/{id}` and `orders/<int:id>` to the form `orders/:id`. */
export const templatePath = (path: string): string =>
  path.replace(/\{(\w+)(?::(?:[^{}]|\{[^{}]*\})*)?\}/g, ':$1').replace(/<(?:[^<>:]+:)?(\w+)(?::[^<>]*)?>/g, ':$1')

// A group, with up to three levels of groups in it.
const INNER = [1, 2, 3].reduce((inner) => `(?:[^()]|\\(${inner}\\))*`, '[^()]*')
const COUNT = '(?:[*+?]|\\{[\\d,]+\\})?'
const GROUPS = new RegExp(`\\(\\?P<(\\w+)>${INNER}\\)\\??|\\(${INNER}\\)(\\?)?${COUNT}|\\[[^\\]]*\\]${COUNT}`, 'g')
const LOOKAROUNDS = new RegExp(`\\(\\?<?[!=]${INNER}\\)`, 'g')
// `(?P<version>(v2))`, `(github)`
const FIXED = /\((?:\?P<\w+>)?\(?([\w-]+)\)?\)(?![?*+])/g

/** Converts a regular expression or the path of a Django table to the form `orders/:id`, without optional parts. */
export const patternPath = (path: string): string =>
  path
    .replace(LOOKAROUNDS, '')
    .replaceAll('[/]', '/')
    .replace(/\.\*/g, '*')
    .replace(FIXED, '$1')
    .replace(GROUPS, (_, name?: string, isOptional?: string) => (name ? `:${name}` : isOptional ? '' : '*'))
    .replace(/<(?:[^<>:]+:)?(\w+)>/g, ':$1')
    .replace(/^\^+|(?:\\?\/?\?)?\$?$/g, '')
    .replace(/\/\?/g, '/')
    .replace(/\\(?=\W)/g, '')
