import { keeping } from '../../../../common/once.ts'
import { joinPath } from '../../shared/http.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { GROUPS } from './routers.ts'

export const METHOD = 'GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE'
export const VERB = 'Any|Get|Post|Put|Patch|Delete|Head|Options|Connect|Trace|All'

const PIECE = String.raw`(?:"[^"\n]*"|[\w.]+(?:\(\))?)`
const PIECES = new RegExp(PIECE, 'g')
const SUM = String.raw`${PIECE}(?:[ \t]*\+[ \t]*${PIECE})*`
// `OrderPath = BasePath + "/:" + OrderKey`
const CONSTANT = new RegExp(
  String.raw`^[ \t]*(?:const[ \t]+|var[ \t]+)?(\w+)[ \t]*(?:string[ \t]*)?=[ \t]*(${PIECE}(?:[ \t]*\+\s*${PIECE})*)[ \t]*(?://.*)?$`,
  'gm',
)
const MOST_LEVELS = 6
// `http.MethodGet, `
const GIVEN_METHOD = String.raw`(?:http\.Method\w+|"(?:${METHOD})")\s*,\s*`
const CALL = String.raw`\.(?:${METHOD}|${VERB}|${GROUPS}|Handle|HandleFunc|Mount)\(\s*(?:${GIVEN_METHOD})?`
// Paths with several parts, as in `prefix + "/v1"` or `path.Join(prefix, "v1")`, or with a single name.
const COMPOSED = new RegExp(
  String.raw`(${CALL}|(?<!Request\w*)\(${GIVEN_METHOD})(?:(?:path\.Join|url\.JoinPath)\(([^()\n]*)\)|(${SUM}))(?=\s*,|\))`,
  'g',
)

// The argument names a setting instead of a path: `os.Getenv("BASE_PATH")`, `viper.GetString(baseKey)`.
const READS_SETTING = String.raw`[\w.]*(?:[gG]et\w*|String|Env)\((?!"/)|[\w.]+\("[^/"]`
// Calls that only add to a path: `router.Group(withBase(API))`, `router.GET(withBase("/orders"), list)`.
const ADDED_TO = new RegExp(
  String.raw`(\.(?:${GROUPS}|(?:${METHOD}|${VERB})(?=\([\w.]+\("/))\(\s*)(?!${READS_SETTING})[\w.]+\((${SUM})\)(?=\s*,|\))`,
  'g',
)

// `router.Group(fmt.Sprintf("%s/orders/%d", base, id))`
const FORMATTED = new RegExp(String.raw`(${CALL})fmt\.Sprintf\("([^"\n]*)"\s*,([^()\n]*)\)`, 'g')
const VERBS = /%[sdvq]/g

/** Returns the lines of a text in which each path is a single string, with names from other files between bars. */
export const linesOf = ofLastText((text): readonly string[] => {
  const constants = new Map(Array.from(text.matchAll(CONSTANT), ([, name = '', sum = '']) => [name, sum]))
  const isElsewhere = keeping((name) => isFromElsewhere(text, name))
  const constantFor = keeping((name) => {
    const sum = constants.get(name)
    // The value of a name that is set repeatedly depends on how the program runs.
    const isFixed = sum && !sum.includes('://') && text.match(new RegExp(`\\b${name}\\s*:?=(?!=)`, 'g'))?.length === 1
    return isFixed ? sum : undefined
  })
  const pathOf = (piece: string, isFirst: boolean, levels = MOST_LEVELS): string => {
    if (piece.startsWith('"')) return piece.slice(1, -1)
    const sum = levels > 0 ? constantFor(piece) : undefined
    if (sum) return (sum.match(PIECES) ?? []).map((each, at) => pathOf(each, isFirst && at === 0, levels - 1)).join('')
    // An unknown first part is usually a configured base path.
    return isElsewhere(piece) ? `|${piece}|` : isFirst ? '' : '*'
  }
  const formatted = (_: string, call: string, format: string, list: string) => {
    const values = list.split(',').map((value) => value.trim())
    const valueAt = (_verb: string, at: number) => {
      const value = values.shift() ?? ''
      const isParameter = /[{:]$/.test(format.slice(0, at))
      if (/^[\w.]+$/.test(value) && (at === 0 || constantFor(value) || isElsewhere(value)))
        return pathOf(value, at === 0)
      return (isParameter ? '' : ':') + (/\w+(?!.*\.)/.exec(value)?.[0] ?? '')
    }
    return `${call}"${format.replace(VERBS, valueAt)}"`
  }
  const written = text
    .replace(FORMATTED, formatted)
    .replace(ADDED_TO, '$1$2')
    .replace(COMPOSED, (code, call: string, joined?: string, sum = '') => {
      const pieces: readonly string[] = (joined ?? sum).match(PIECES) ?? []
      const isText = pieces.some((piece) => piece.startsWith('"'))
      if (pieces.length === 1 && (isText || !/[A-Z]{3}|Group|http\.Method/.test(call))) return code
      const paths = pieces.map((piece, at) => pathOf(piece, at === 0))
      return isText || paths.some(Boolean)
        ? `${call}"${joined === undefined ? paths.join('') : joinPath(...paths)}"`
        : code
    })
  return written.split('\n')
})

/** Whether a name belongs to another package, or to another file of its own. */
function isFromElsewhere(text: string, name: string): boolean {
  const [first = '', ...rest] = name.split('.')
  if (rest.length > 0)
    return (
      rest.length === 1 &&
      new RegExp(`^[ \\t]*(?:import\\s+)?(?:${first}\\s+"|"(?:[^"\\n]*/)?${first}(?:/v\\d+)?"\\s*$)`, 'm').test(text)
    )
  return /^\w+$/.test(name) && !new RegExp(`\\b${name}\\b\\s*(?:,[^:=\\n]*)?(?::?=(?!=)|string\\b)`).test(text)
}
