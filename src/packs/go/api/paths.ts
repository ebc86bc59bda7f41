import { keeping, once } from '../../../../common/once.ts'
import { GIVEN_PATH } from '../../shared/given-paths.ts'
import { joinPath } from '../../shared/http.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { memberName } from '../../shared/member-name.ts'
import { withoutLongTexts } from '../reader.ts'

export const METHOD = 'GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE'
export const VERB = 'ANY|Any|Get|Post|Put|Patch|Delete|Head|Options|Connect|Trace|All'
// `AttachGroup` is an application's own method, but `humaecho.NewWithGroup` takes a router.
export const GROUPS = String.raw`(?!NewWith)\w*Group|PathPrefix|Path|Route|Party|Mount`

const PIECE = String.raw`(?:"[^"\n]*"|[\w.]+(?:\(\))?)`
const PIECES = new RegExp(PIECE, 'g')
const SUM = String.raw`${PIECE}(?:[ \t]*\+[ \t]*${PIECE})*`
const JOINED = String.raw`(?:path\.Join|url\.JoinPath)\([^()\n]*\)`
// `OrderPath = BasePath + "/:" + OrderKey`, `orders := path.Join(base, "orders")`
const CONSTANT = new RegExp(
  String.raw`^[ \t]*(?:const[ \t]+|var[ \t]+)?(\w+)[ \t]*(?:string[ \t]*)?:?=[ \t]*(${JOINED}|${PIECE}(?:[ \t]*\+\s*${PIECE})*)[ \t]*(?://.*)?$`,
  'gm',
)
const JOINS = /^(?:path\.Join|url\.JoinPath)\((.*)\)$/
const MOST_LEVELS = 6
// `r.Get(healthPath, h.Health)`, `r.Get(paths.PathHealth, h.Health)`
const NAMES_PATH = /^(?:\w+\.)*(?:\w+(?:Path|Route|Endpoint)|(?:Path|Route|Endpoint)[A-Z]\w*)$/
// `config.Server.BasePath`, `s.BaseURL`: the analysis looks for the value elsewhere. In a generated server,
// `options.BaseURL` is the path that its caller gives.
const SETTING = /^(?!options\.BaseURL$).*\.\w*[bB]ase(?:Path|U(?:RL|rl))$/
// `http.MethodGet`, `fiber.MethodGet`, `echo.GET`
const NAMED_METHOD = new RegExp(String.raw`\b(?:\w+\.Method(${VERB})|echo\.(${METHOD}))\b`, 'g')
const GIVEN_METHOD = String.raw`"(?:${METHOD})"\s*,\s*`
/** The start of a call that mounts a router. `MountRouter("API", "/api", …)` is an application's own method. */
export const MOUNTS = String.raw`Mount\w*\(\s*(?:"[^"/\n]*"\s*,\s*)?`
const CALL = String.raw`\.\s*(?:${MOUNTS}|(?:${METHOD}|${VERB}|${GROUPS}|Handle|HandleFunc|Static(?:FS|File)?|SetURLPrefix)\(\s*(?:${GIVEN_METHOD})?)`
// Paths with several parts, as in `prefix + "/v1"` or `path.Join(prefix, "v1")`, or with a single name.
const COMPOSED = new RegExp(
  String.raw`(${CALL}|(?<!Request\w*)\(${GIVEN_METHOD})(?:(?:path\.Join|url\.JoinPath)\(([^()\n]*)\)|(${SUM}))(?=\s*,|\))`,
  'g',
)

// The argument names a setting instead of a path: `os.Getenv("BASE_PATH")`, `viper.GetString(baseKey)`.
const READS_SETTING = String.raw`[\w.]*(?:[gG]et\w*|String|Env)\((?!"/)|[\w.]+\("[^/"]`
// `r.Get(base+"/orders", h.List)`: in `r.Get(base, h.Home)`, the name is a path, too.
const ADDS_TO_BASE = new RegExp(String.raw`${CALL}([\w.]+)[ \t]*\+`, 'g')
// Calls that only add to a path: `router.Group(withBase(API))`, `router.GET(withBase("/orders"), list)`.
const ADDED_TO = new RegExp(
  String.raw`(\.(?:${GROUPS}|(?:${METHOD}|${VERB}|Handle|HandleFunc)(?=\([\w.]+\("/))\(\s*)(?!${READS_SETTING})[\w.]+\((${SUM})\)(?=\s*,|\))`,
  'g',
)

// The path of a generated server: `api.HandlerFromMuxWithBaseURL(h, r, base)`, `api.ChiServerOptions{BaseURL: base}`
const BASE_URL = new RegExp(String.raw`((?:WithBaseURL\([^()\n]*,|\bBaseURL:)[ \t]*)(${SUM})(?=[,)}])`, 'g')

// `huma.Operation{Method: http.MethodGet, Path: "/shops/" + name + "/orders"}`
const OPERATION_PATH = new RegExp(
  String.raw`(\bhuma\.Operation\{(?:[^{}]|\{[^{}]*\})*?\bPath:[ \t]*)(${SUM})(?=[ \t]*[,}])`,
  'g',
)

// `router.Group(fmt.Sprintf("%s/orders/%d", base, id))`
const FORMATTED = new RegExp(String.raw`(${CALL})fmt\.Sprintf\("([^"\n]*)"\s*,([^()\n]*)\)`, 'g')
const VERBS = /%[sdvq]/g

// `for _, path := range []string{"/a", "/b"} {`, `for _, path := range paths {`
const LOOP = /\bfor[ \t]+\w+,[ \t]*(\w+)[ \t]*:=[ \t]*range[ \t]+(?:\[\]string\{([^{}]*)\}|(\w+))/g
const listIn = (text: string, name: string) =>
  new RegExp(`\\b${name}\\s*:?=\\s*\\[\\]string\\{([^{}]*)\\}`).exec(text)?.[1]

/** Returns a function for the values of a variable at a position, if it is that of a loop over a list. */
function loopsIn(text: string): (name: string, index: number) => string | undefined {
  const loops = Array.from(text.matchAll(LOOP), ({ 1: name, 2: values, 3: list = '', index }) => ({
    name,
    index,
    values: once(() =>
      Array.from((values ?? listIn(text, list) ?? '').matchAll(/"([^"\n,]*)"/g), ([, value = '']) => value),
    ),
  }))
  return (name, index) => {
    const values = loops.findLast((loop) => loop.name === name && loop.index < index)?.values() ?? []
    return values.length > 0 ? `⟨${values.join()}⟩` : undefined
  }
}

const SIGNATURE = /^func\b([^{}]{0,1000})/gm
// These functions only forward a route.
const TAKES_HANDLER = /\b(?:\w*HandlerFunc|http\.Handler|func\()/
const TEXTS_GIVEN = /\b(\w+)(?=(?:\s*,\s*\w+){0,8}\s+string\b)/g
const NAMES_GIVEN_PATH = /(?:[pP]ath|[pP]refix|[rR]oute|[pP]attern)$/

/** Returns a function for the strings that the function around a position is given: some are paths. */
function givenTexts(text: string): (name: string, index: number) => 'path' | 'other' | undefined {
  const functions = Array.from(text.matchAll(SIGNATURE), ({ 1: signature = '', index }) => ({
    index,
    names: Array.from(signature.matchAll(TEXTS_GIVEN), ([, name]) => name),
    takesPath: !TAKES_HANDLER.test(signature),
  }))
  return (name, index) => {
    const { names, takesPath } = functions.findLast((each) => each.index < index) ?? {}
    if (!names?.includes(name)) return undefined
    return takesPath && NAMES_GIVEN_PATH.test(name) ? 'path' : 'other'
  }
}

const ONE_OF = /⟨([^⟩]*)⟩/

/** Returns a path that stands for several ones. */
export function anyOf(paths: readonly string[]): string {
  const [first = '', ...others] = new Set(paths)
  return others.length > 0 && !/[⟨,]/.test([first, ...others].join('')) ? `⟨${[first, ...others].join()}⟩` : first
}

/** Returns a path for each value of a loop in it. */
export function eachPath(path: string): string[] {
  const [all = '', values] = ONE_OF.exec(path) ?? []
  if (values === undefined) return [path]
  return values.split(',').flatMap((value) => eachPath(path.replace(all, value).replace(/\/{2,}/g, '/')))
}

/** The paths that the names of a text stand for. */
interface Values {
  /** Returns the code of a constant: `"/orders"`, `basePath + "/orders"`. */
  constant(name: string): string | undefined
  isElsewhere(name: string): boolean
  /** Returns the path of a string or a name. `isFirst` is set at the start of a path. */
  pathOf(piece: string, isFirst: boolean): string
}

function valuesIn(text: string): Values {
  const constants = new Map<string, string>()
  for (const [, name = '', sum = ''] of text.matchAll(CONSTANT))
    if (!sum.match(PIECES)?.includes(name)) constants.set(name, sum)
  const isElsewhere = keeping((name) => isFromElsewhere(text, name))
  const constant = keeping((name) => {
    const sum = constants.get(name)
    // The value of a name that is set repeatedly depends on how the program runs.
    // `path = base + path` only adds a configured base path.
    const sets = `\\b${name}\\s*:?=(?!=)(?!\\s*[\\w.]+\\s*\\+\\s*${name}\\s*$)`
    const isFixed = sum && !sum.includes('://') && text.match(new RegExp(sets, 'gm'))?.length === 1
    return isFixed ? sum : undefined
  })
  const pathOf = (piece: string, isFirst: boolean, levels: number): string => {
    if (piece.startsWith('"')) return piece.slice(1, -1)
    const sum = levels > 0 ? constant(piece) : undefined
    if (sum) {
      const [, joined] = JOINS.exec(sum) ?? []
      const pieces = (joined ?? sum).match(PIECES) ?? []
      const paths = pieces.map((each, at) => pathOf(each, isFirst && at === 0, levels - 1))
      return joined === undefined ? paths.join('') : joinPath(...paths)
    }
    // An unknown first part is usually a configured base path.
    return isElsewhere(piece) ? `|${piece}|` : isFirst ? '' : '*'
  }
  return { constant, isElsewhere, pathOf: (piece, isFirst) => pathOf(piece, isFirst, MOST_LEVELS) }
}

const pathOfSum = (sum: string, { pathOf }: Values) =>
  (sum.match(PIECES) ?? []).map((piece, at) => pathOf(piece, at === 0)).join('')

/** Returns the path of `fmt.Sprintf("%s/orders/%d", base, id)`. */
function formatted(format: string, list: string, { constant, isElsewhere, pathOf }: Values): string {
  const values = list.split(',').map((value) => value.trim())
  return format.replace(VERBS, (_verb, at: number) => {
    const value = values.shift() ?? ''
    if (/^[\w.]+$/.test(value) && (at === 0 || constant(value) || isElsewhere(value))) return pathOf(value, at === 0)
    const isParameter = /[{:]$/.test(format.slice(0, at))
    return (isParameter ? '' : ':') + (/\w+(?!.*\.)/.exec(value)?.[0] ?? '')
  })
}

/**
 * Returns the lines of a text in which each path is a single string, with names from other files between bars, and the
 * values of a loop as in `⟨/a,/b⟩`.
 */
export const linesOf = ofLastText((whole): readonly string[] => {
  const text = withoutLongTexts(whole).replace(
    NAMED_METHOD,
    (name) => `"${memberName(name).replace('Method', '').toUpperCase()}"`,
  )
  const values = valuesIn(text)
  const simple = text
    .replace(
      FORMATTED,
      (_, call: string, format: string, list: string) => `${call}"${formatted(format, list, values)}"`,
    )
    .replace(ADDED_TO, '$1$2')
    .replace(BASE_URL, (_, start: string, sum: string) => `${start}"${pathOfSum(sum, values)}"`)
    .replace(OPERATION_PATH, (_, start: string, sum: string) => `${start}"${pathOfSum(sum, values)}"`)
  const valuesAt = loopsIn(simple)
  const givenAt = givenTexts(simple)
  const bases = once(() => new Set(Array.from(simple.matchAll(ADDS_TO_BASE), ([, name = '']) => name)))
  const written = simple.replace(COMPOSED, (code, call: string, joined: string | undefined, sum = '', index = 0) => {
    const pieces: readonly string[] = (joined ?? sum).match(PIECES) ?? []
    const isText = pieces.some((piece) => piece.startsWith('"'))
    const isPath =
      /[A-Z]{3}|Group|HandleFunc|Mount/.test(call) ||
      valuesAt(sum, index) ||
      (givenAt(sum, index)
        ? givenAt(sum, index) === 'path'
        : NAMES_PATH.test(sum) || SETTING.test(sum) || values.constant(sum)?.startsWith('"/'))
    const isBase = pieces.length === 1 && bases().has(sum)
    if (pieces.length === 1 && !isBase && (isText || !isPath)) return code
    const paths = pieces.map((piece, at) => {
      const given = givenAt(piece, index)
      if (given) return at > 0 ? '*' : given === 'path' ? GIVEN_PATH : ''
      return valuesAt(piece, index) ?? values.pathOf(piece, at === 0)
    })
    if (!isText && !isBase && !paths.some((each) => each && each !== '*')) return code
    const path = joined === undefined ? paths.join('') : joinPath(...paths)
    // The configured base path may end with a slash.
    return `${call}"${paths[0] || /^[/|]/.test(path) ? path : `/${path}`}"`
  })
  return written.split('\n')
})

/** Whether a name belongs to another package, or to another file of its own. */
function isFromElsewhere(text: string, name: string): boolean {
  if (SETTING.test(name)) return true
  const [first = '', ...rest] = name.split('.')
  if (rest.length > 0)
    return (
      rest.length === 1 &&
      new RegExp(`^[ \\t]*(?:import\\s+)?(?:${first}\\s+"|"(?:[^"\\n]*/)?${first}(?:/v\\d+)?"\\s*$)`, 'm').test(text)
    )
  return /^\w+$/.test(name) && !new RegExp(`\\b${name}\\b\\s*(?:,[^:=\\n]*)?(?::?=(?!=)|string\\b)`).test(text)
}

/**
 * Converts `{id:[0-9]{2}}`, `:id([0-9]+)`, `:id<int>` and `{rest...}` to `:id` and `:rest`, also if the name is from
 * another file. `{$}` only marks the end of a path.
 */
export const withParameters = (path: string) =>
  path
    .replace(/(?<=.)\/\{\$\}$|\{\$\}$/, '')
    .replace(/\{\*\*\}/g, '*')
    .replace(/(:\w+)<[^<>]*>/g, '$1')
    .replace(/\^?(:\w+)\((?:[^()]|\([^()]*\))*\)\$?/g, '$1')
    .replace(/\{([\w-]+|\|[\w.]+\|)(\??)(?:[:.](?:[^{}]|\{[^{}]*\})*)?\}/g, ':$1$2')
