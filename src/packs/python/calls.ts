import { quoted } from '../contract.ts'
import { codeOf, partsBetween } from '../shared/code.ts'
import { ofLastText } from '../shared/last-text.ts'
import { lineCounter } from '../shared/line-counter.ts'
import { isFromElsewhere } from '../shared/path-values.ts'

/** `args` are as written. */
export interface Call {
  /** Groups of the pattern that found the call. */
  names: readonly string[]
  args: readonly string[]
  line: number
  start: number
  end: number
}

/** Ignores comments and strings. Only finds arguments if the pattern ends with the opening bracket. */
export function callsOf(text: string, pattern: RegExp): Call[] {
  const code = codeOf(text, 'python')
  const lineOf = lineCounter(text)
  return Array.from(code.bare.matchAll(pattern), (match) => {
    const start = match.index + match[0].length
    const end = code.pair.get(start - 1) ?? start
    const line = lineOf(match.index + match[0].search(/\S/))
    return { names: match.slice(1), args: partsBetween(code, start, end), line, start, end }
  })
}

/** Finds an argument by name (`path|rule`), or else by place. */
export function argumentOf({ args }: Pick<Call, 'args'>, names: string, place?: number): string | undefined {
  const form = new RegExp(`^(?:${names})\\s*=\\s*(?!=)`)
  const named = args.find((each) => form.test(each))
  if (named !== undefined) return named.replace(form, '')
  const placed = place === undefined ? undefined : args[place]
  return placed === undefined || /^\w+\s*=(?!=)/.test(placed) ? undefined : placed
}

const TEXT = /^([frbuFRBU]*)(['"])((?:(?!\2).)*)\2$/
// `r"^orders/" r"(?P<id>\d+)/$"`
const ONE = /\w*(?:"[^"\n]*"|'[^'\n]*')/g
const ADJACENT = new RegExp(`^(?:${ONE.source}\\s*){2,}$`)
const FORMATTED = /^(\w*(['"])(?:(?!\2).)*\2|\w+)\.format\((.*)\)$/s

// `'%s/orders' % PREFIX`
const INSERTED = /^(\w*(['"])(?:(?!\2).)*\2)\s*%\s*\(?([^()]*)\)?$/s

// `app.config['API_PREFIX']`, `settings.get("API_PREFIX")`
const SETTING = /^(?:\w+\.)*(?:config|settings)(?:\[|\.get\()\s*['"](\w+)['"][^()]*\)?$/
// `getattr(settings, 'API_PREFIX', 'api/')`, `os.environ.get('API_PREFIX', 'api/')`, `env('API_PREFIX', default='api/')`
const WITH_DEFAULT =
  /^(?:getattr\(\s*[\w.]+\s*,|[\w.]*\b(?:get|getenv|env|env\.str|config)\()\s*['"]\w+['"]\s*,\s*(?:default\s*=\s*)?(\w*(['"])(?:(?!\2).)*\2)\s*,?\s*\)$/
// `settings.API_PREFIX.strip('/')`, and `API_PREFIX[1:]` without the slash
const STRIPPED = /\.[lr]?strip\((?:(['"])[^'"]*\1)?\)$|\[(?:1:(?:-1)?|:-1)\]$/
// `settings.get_api_path()`
const GETTER = /^((?:\w+\.)+\w+)\(\)$/
// `get_settings().api_prefix`
const OF_RESULT = /^(\w+)\(\)(?=(?:\.\w+)+$)/
// `os.getenv('API_PREFIX') or '/api'`
const OR_DEFAULT = /^[\w.]+(?:\([^()]*\))?\s+or\s+(?=\w*['"])/

/** Evaluates a string that may contain constants. Names from other files are written between bars. */
export function textIn(text: string, written = ''): string | undefined {
  const code = withoutBrackets(written)
  const parts = code.split(/\s*\+\s*(?=[\w'"])/).flatMap((part) => (ADJACENT.test(part) ? part.match(ONE)! : part))
  const pieces = parts.map((each) => {
    const part = each.replace(STRIPPED, '').replace(OF_RESULT, '$1').replace(OR_DEFAULT, '')
    if (/^\d[\d.]*$/.test(part)) return part
    if (/^[\w.]+$/.test(part)) return valueIn(text, part)
    const [, byDefault] = WITH_DEFAULT.exec(part) ?? []
    if (byDefault) return textIn(text, byDefault)
    const [, setting] = SETTING.exec(part) ?? []
    if (setting) return `|config.${setting}|`
    const [, getter] = GETTER.exec(part) ?? []
    if (getter && NAMED_AS_PATH.test(getter) && isFromElsewhere(text, getter)) return `|${getter}|`
    const [, format, , args = ''] = FORMATTED.exec(part) ?? []
    const [, template, , inserted = ''] = INSERTED.exec(part) ?? []
    if (template) return formatted(text, (textIn(text, template) ?? '').replace(/%[sd]/g, '{}'), inserted)
    const [, kind = '', , written = format && valueIn(text, format)] = TEXT.exec(format ?? part) ?? []
    if (written === undefined) return undefined
    if (format) return formatted(text, written, args)
    if (!/f/i.test(kind)) return written
    // In an f-string, `{name}` is code, and two braces stand for one.
    return written
      .replace(/(?<!\{)\{([^{}]+)\}(?!\})/g, (_, value: string) => insertedIn(text, value))
      .replace(/\{\{|\}\}/g, ([brace = '']) => brace)
  })
  return pieces.includes(undefined) ? undefined : pieces.join('')
}

/** Returns `'orders'` for `('orders')`. */
function withoutBrackets(code: string): string {
  const isWhole = code.startsWith('(') && codeOf(code, 'python').pair.get(0) === code.length - 1
  return isWhole ? withoutBrackets(code.slice(1, -1).trim()) : code
}

/** Evaluates `'{}/orders'.format(PREFIX)`. */
function formatted(text: string, written: string, args: string): string {
  const values = args.split(',').map((each) => each.trim())
  let next = 0
  return written.replace(/\{(\w*)\}/g, (_, name: string) => {
    const place = name ? Number(name) : next++
    const named = values.find((each) => each.startsWith(`${name}=`))?.slice(name.length + 1)
    return insertedIn(text, (name && named) || (values[place] ?? name))
  })
}

/** Returns the value of a name in a string. Calls and other unknown values are written like names from other files. */
function insertedIn(text: string, code: string): string {
  if (/^['"]/.test(code)) return textIn(text, code) ?? ''
  const [, converted] = /^(?:int|str)\(([\w.]+)\)$/.exec(code) ?? []
  if (converted) return insertedIn(text, converted).replace(/^(\d+)\.\d+$/, '$1')
  const bare = code.replace(STRIPPED, '')
  if (bare !== code) return insertedIn(text, bare)
  if (GETTER.test(code)) return textIn(text, code) ?? `|${code.slice(0, -2)}|`
  // Without the method in `settings.MEDIA_URL.rstrip(SLASH)`.
  const [name = ''] = /^\w+(?:\.\w+)*?(?=\.\w+\(|[^\w.]|$)/.exec(code) ?? []
  return (name === code ? valueIn(text, name) : undefined) ?? `|${name}|`
}

// `config.URL_PREFIX`, `self.prefix`, `settings.api_path`: a member of an object that isn't imported, but has a path.
const MEMBER = /\.(?:[A-Z][A-Z\d_]*|\w*prefix)$|(?:settings|config)\.\w*(?:path|root|url|v\d+_str)$/

const NAMED_AS_PATH = /(?:path|prefix|root|ur[il])$/i

/** Values by name. */
const constantsIn = ofLastText((_: string) => new Map<string, string | undefined>())

function valueIn(text: string, name: string): string | undefined {
  const known = constantsIn(text)
  if (known.has(name)) return known.get(name)
  // Prevents endless recursion if a constant refers to itself.
  known.set(name, undefined)
  const assigned = `^[ \\t]*${quoted(name)}\\s*(?::\\s*\\w+\\s*)?=\\s*(\\w*(['"]).*\\2|[\\w.'"/ +]+?|[\\w.]+\\([^()\\n]*\\)[^#\\n]*?)[ \\t]*(?:#.*)?$`
  const code = new RegExp(assigned, 'm').exec(text)?.[1]
  known.set(name, textIn(text, code) ?? (MEMBER.test(name) || isFromElsewhere(text, name) ? `|${name}|` : undefined))
  return known.get(name)
}
