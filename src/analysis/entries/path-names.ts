import { keeping } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { NAME_IN_PATH } from '../../packs/shared/path-values.ts'
import { roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { READER_GLOBS } from '../text/source-files.ts'

const MOST_FILES = 200
// Only these settings contain paths. Others can be anything, such as middleware: `app.use(auth.required, orders)`.
const SETTING = /(?:prefix|path|base|root|ur[il]|version|v\d+_str|\w\.route)$/i
// `app.config['SHOP']` in Python
const CONFIGURED = /^config\.[A-Z][A-Z\d_]*$/
const BASE = /(?:base|root)(?:path|ur[il])?$|prefix$/i

/**
 * Returns a function that replaces names in a path with their values: `/v1/|routes.orders|` becomes "/v1/orders".
 * `homeOf` returns the file that declares a name. Unknown names become parameters, but are dropped at the start of a
 * path, where they are usually a setting of the running program.
 */
export function explainPaths(run: Run, homeOf: (file: string, name: string) => string) {
  const open = new Set<string>()
  const values = keeping((key): string | undefined => {
    const [file = '', name = ''] = key.split('\0')
    const home = homeOf(file, name)
    if (open.has(key)) return undefined
    open.add(key)
    const own = home === file ? undefined : writtenIn(run.textOf(home), name.split('.'))
    const value = own?.replace(
      NAME_IN_PATH,
      (part, other: string, at: number) =>
        values(`${home}\0${other}`) ?? (at === 0 && part !== own ? '' : `:${lastOf(other)}`),
    )
    const other = home !== file && value === undefined ? memberIn(run.textOf(home), name) : undefined
    const found = value ?? (other && (writtenIn(run.textOf(home), other.split('.')) ?? values(`${home}\0${other}`)))
    open.delete(key)
    return found ?? (SETTING.test(name) || CONFIGURED.test(name) ? settingWritten(run, file, name) : undefined)
  })
  return (file: string, path: string, isPrefix = false): string => {
    if (!path.includes('|')) return path
    /** The end of the names that are dropped at the start. */
    let start = 0
    const explained = path.replace(NAME_IN_PATH, (all, name: string, at: number) => {
      const end = at + all.length
      const isStart = /^[/‹]*$/.test(path.slice(start, at)) && (isPrefix || end < path.length || BASE.test(name))
      const value = values(`${file}\0${name}`)?.replace(PARAMETER, asParameter) ?? (isStart ? '' : `:${lastOf(name)}`)
      if (isStart && !value) start = end
      return value
    })
    return joinPath(explained.replace(/([/:])\1+/g, '$1'))
  }
}

/** Returns `api.version` for `config.api.version` if the text contains `config = { api }`, or `config = { api: api }`. */
function memberIn(text: string, name: string): string | undefined {
  const [, member = '', ...rest] = name.split('.')
  const held = new RegExp(`[{,\\n]\\s*${quoted(member)}\\s*(?::\\s*([\\w$]+)\\s*)?[,}\\n]`).exec(text)
  return held && rest.length > 0 ? [held[1] ?? member, ...rest].join('.') : undefined
}

// Parameters in the syntax of the frameworks: `(?P<id>\\d+)`, `<int:id>`, `{id}`. The first may contain its slash.
const PARAMETER =
  /\(\?P<(\w+)>(?=[(?:]*(\/)?)(?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)|<(?:[^<>:]+:)?(\w+)>|\{(\w+)[^{}]*\}/g

const asParameter = (_: string, group?: string, slash?: string, ...others: readonly string[]): string =>
  `${slash ? '/' : ''}:${group ?? others[0] ?? others[1]}`

const lastOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1)

// The lookbehind for comments comes after the name, so that it is only checked there.
const writing = (name: string): RegExp =>
  new RegExp(`(?<![\\w.])${quoted(name)}(?<!(?:^|\\n)[ \\t]*(?:#|//)[^\\n]*)['"]?\\s*(?::[^=\\n]*=|[:=])([^\\n]*)`, 'g')

// `'/orders'`, `env.PATH || '/orders'`, `z.string().default('/orders')`
const TEXT = /^\s*(?:[\w$.]+\s*(?:\|\||\?\?|or\b)\s*|[\w$.()]+\.default\()?\w*['"`]([^'"`\s]*)['"`]/

// `VERSION = 1.0`
const NUMBER = /^\s*(\d+)(?:\.0)?[\s,;]*(?:$|#|\/\/)/

// `${prefix}/orders`
const PART = /\$\{\s*([\w$.]+)\s*\}/g
const MOST_LEVELS = 3
const LONGEST_PATH = 200

// `"/orders/:" + OrderKey`, `base.Path + "/orders"`
const SUM = /^\s*(?:"[^"\n]*"|'[^'\n]*'|[\w.]+)(?:\s*\+\s*(?:"[^"\n]*"|'[^'\n]*'|[\w.]+))+(?=\s*(?:$|\/\/|[;,}]))/
const PIECES = /"[^"\n]*"|'[^'\n]*'|[\w.]+/g
// `path.Join(base, "orders")`
const JOINED = /^\s*(?:path\.Join|url\.JoinPath)\(([^()\n]*)\)/
const partIn = (piece: string) => (/^['"]/.test(piece) ? piece.slice(1, -1) : `\${${piece}}`)

/**
 * Returns the string that a file assigns to a name, with the values of other names in it. Names from other files are
 * written between bars.
 */
function writtenIn(text: string, names: readonly string[]): string | undefined {
  let value = assignedIn(text, names)
  for (let level = 0; level < MOST_LEVELS && value?.includes('${') && value.length <= LONGEST_PATH; level++)
    value = value.replace(PART, (part, other: string) => {
      const [first = '', ...members] = other.split('.')
      const isHere = members.length === 0 || definitionAt(text, first) !== -1
      return (isHere ? assignedIn(text, [first, ...members]) : undefined) ?? part
    })
  return value?.replace(PART, '|$1|')
}

const definitionAt = (text: string, name: string): number =>
  text.search(new RegExp(`(?<![\\w$.])${quoted(name)}\\b\\s*[:={]`))

/** Returns the string as it is written. For `orders.path`, the one in the object `orders` is preferred. */
function assignedIn(text: string, [...owners]: readonly string[]): string | undefined {
  const name = owners.pop() ?? ''
  const isVersion = /version$/i.test(name)
  const found = Array.from(text.matchAll(writing(name)), ({ 1: code = '', index }) => {
    const joined = JOINED.exec(code)?.[1]
    const sum = (joined ?? SUM.exec(code)?.[0])?.match(PIECES)
    const value = sum
      ? sum.map(partIn).join(joined === undefined ? '' : '/')
      : (TEXT.exec(code) ?? (isVersion ? NUMBER.exec(code) : undefined))?.[1]
    return value === undefined || value.includes('://') ? [] : { value, index }
  }).flat()
  const start = owners.reduce((from, owner) => {
    const at = definitionAt(text.slice(from), owner)
    // `const schema = { urls: { … } }`, then `const config = parse(schema)`
    return at === -1 ? Math.max(definitionAt(text, owner), 0) || from : from + at
  }, 0)
  return (found.find(({ index }) => index >= start) ?? found[0])?.value
}

// Not the name of an environment variable.
const PATH = /['"`](?![A-Z][A-Z\d_]*['"`])(\/?[\w./-]+)['"`]/

// `(str, 'General', '')` names other things, too.
const TUPLE = /^\s*\((?!\s*['"`]\/)/

// `os.path.join('shop', 'static')` is a folder.
const OF_FILES = /\b(?:path\.join|filepath|glob|Path|open)\(/

/** Finds what a function returns: `def api_path(self): return self.get('API_PATH', '/api')`. */
const returning = (name: string): RegExp =>
  new RegExp(
    `\\b(?:def|func(?:tion)?)\\b[^\\n=:]{0,200}(?<!\\w)${quoted(name)}\\([^()]*\\)[^\\n{:]*[{:]\\s*return\\b([^\\n]*)`,
    'g',
  )

const ELSEWHERE = new Set(['ui', 'test'])

/**
 * Returns the path that the programs of a repository assign to a setting of `file`; undefined if there are several. For
 * a constant, the program of the file counts.
 */
function settingWritten(run: Run, file: string, name: string): string | undefined {
  const setting = lastOf(name)
  const owner = lastOf(name.slice(0, -setting.length - 1))
  const search = { patterns: [setting], as: 'words', globs: READER_GLOBS } as const
  const files = mayHold(run, search, MOST_FILES).filter((path) => !ELSEWHERE.has(roleOf(path, run.config, '')))
  const pathsIn = (path: string) =>
    [writing(setting), returning(setting)].flatMap((form) =>
      Array.from(run.textOf(path).matchAll(form), ([, value = '']) =>
        OF_FILES.test(value) || TUPLE.test(value) ? [] : (PATH.exec(value)?.[1] ?? []),
      ).flat(),
    )
  const only = onlyPath(files.flatMap(pathsIn))
  if (only !== undefined) return only
  // `urls: { route: '/go' }, uploads: { route: '/u' }`
  const owned = owner ? files.filter((path) => definitionAt(run.textOf(path), owner) !== -1) : []
  const near = onlyPath(owned.flatMap((path) => assignedIn(run.textOf(path), [owner, setting]) ?? []))
  if (near !== undefined) return near
  if (!/^[A-Z][A-Z\d_]*$/.test(setting)) return undefined
  const [program] = file.split('/')
  return onlyPath(files.filter((path) => path.startsWith(`${program}/`)).flatMap(pathsIn))
}

function onlyPath(values: readonly string[]): string | undefined {
  const paths = new Set(values.filter((value) => value.startsWith('/')))
  const [only, ...others] = paths.size > 0 ? paths : new Set(values)
  return others.length > 0 ? undefined : only
}
