import { joinPath } from '../../shared/http.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { GROUPS } from './routers.ts'

export const METHOD = 'GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE'
export const VERB = 'Any|Get|Post|Put|Patch|Delete|Head|Options|Connect|Trace|All'

const CONSTANT = /^[ \t]*(?:const\s+|var\s+)?(\w+)\s*(?:string\s*)?=\s*"(\/[^"\s]*)"\s*$/gm
const PIECE = String.raw`(?:"[^"\n]*"|[\w.]+(?:\(\))?)`
const PIECES = new RegExp(PIECE, 'g')
// Paths with several parts, as in `prefix + "/v1"` or `path.Join(prefix, "v1")`, or with a single name.
const COMPOSED = new RegExp(
  String.raw`(\.(?:${METHOD}|${VERB}|${GROUPS}|Handle|HandleFunc|Mount)\(\s*)(?:(?:path\.Join|url\.JoinPath)\(([^()\n]*)\)|(${PIECE}(?:[ \t]*\+[ \t]*${PIECE})*))(?=\s*,|\))`,
  'g',
)

// The argument names a setting instead of a path: `os.Getenv("BASE_PATH")`, `viper.GetString(baseKey)`.
const READS_SETTING = String.raw`[\w.]*(?:[gG]et\w*|String|Env)\((?!"/)|[\w.]+\("[^/"]`
// Calls that only add to a path: `router.Group(withBase(API))`, `router.GET(withBase("/orders"), list)`.
const ADDED_TO = new RegExp(
  String.raw`(\.(?:${GROUPS}|(?:${METHOD}|${VERB})(?=\([\w.]+\("/))\(\s*)(?!${READS_SETTING})[\w.]+\((${PIECE}(?:[ \t]*\+[ \t]*${PIECE})*)\)(?=\s*,|\))`,
  'g',
)

/** Returns the lines of a text in which each path is a single string, with names from other files between bars. */
export const linesOf = ofLastText((text): readonly string[] => {
  const constants = new Map(
    Array.from(text.matchAll(CONSTANT), ([, name = '', path = '']): [string, string] => [name, path]).filter(
      // The value of a name that is set repeatedly depends on how the program runs.
      ([name]) => text.match(new RegExp(`\\b${name}\\s*:?=(?!=)`, 'g'))?.length === 1,
    ),
  )
  const pathOf = (piece: string, isFirst: boolean) => {
    if (piece.startsWith('"')) return piece.slice(1, -1)
    // An unknown first part is usually a configured base path.
    return constants.get(piece) ?? (isFromElsewhere(text, piece) ? `|${piece}|` : isFirst ? '' : '*')
  }
  const written = text.replace(ADDED_TO, '$1$2').replace(COMPOSED, (code, call: string, joined?: string, sum = '') => {
    const pieces: readonly string[] = (joined ?? sum).match(PIECES) ?? []
    const isText = pieces.some((piece) => piece.startsWith('"'))
    if (pieces.length === 1 && (isText || !/[A-Z]{3}|Group/.test(call))) return code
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
      new RegExp(`^\\s*(?:import\\s+)?(?:${first}\\s+"|"(?:[^"\\n]*/)?${first}(?:/v\\d+)?"\\s*$)`, 'm').test(text)
    )
  return /^\w+$/.test(name) && !new RegExp(`\\b${name}\\b\\s*(?:,[^:=\\n]*)?(?::?=(?!=)|string\\b)`).test(text)
}
