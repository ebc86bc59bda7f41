import { oncePer } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'

const WITHIN = /^(?:\s|[)\]}]|$)/
const TYPE = String.raw`\s*(?::[^=]+|\s[\w.[\]]+)?\s*`
// A value like `Router()` is registered somewhere, and its users don't depend on its options.
const PLAIN = String.raw`=\s*(?:[[{'"\x60\d-]|(?:true|false|null|nil|None|True|False)\b)`
// `const limit = 5`, `RATES = Decimal("0.2")`
const CONSTANT = new RegExp(
  String.raw`^(?:export\s+)?(?:(?:const|let|var)\s+)?(?:([A-Z][A-Z\d_]+)${TYPE}=(?!=)|([\w$]+)${TYPE}${PLAIN})`,
)
const GROUP = /^(?:const|var) \($/
// `private readonly limit = 5`, `page_size = 20`
const MEMBER = new RegExp(
  String.raw`^(?!.*,$)\s+(?:(?:private|protected|public|override|readonly|static)\s+)*([\w$]+)${TYPE}${PLAIN}`,
)
// Each release edits it: `softwareVersion = "1.4.2"`
const OWN_VERSION = /ver(?:sion)?['"]?\s*[:=]\s*['"`]v?\d+\.\d+\.\d+/i
const CLASS = /^(?:export\s+)?(?:default\s+)?(?:abstract\s+)?class\b/

/** Returns the index of the last top-level line up to each line; -1 if there is none. */
const startsIn = oncePer((text: readonly string[]) => {
  let start = -1
  return text.map((line, at) => {
    if (!WITHIN.test(line)) start = at
    return start
  })
})

// An entry of a list or object, or its end
const INNER = /^(?:\s+\S|[)\]}])/

/**
 * Returns the lines of a file that read the constant to which a line outside of functions belongs. With `isCut`, code
 * above this line was removed, which may have been another constant.
 */
export function readersOf(text: readonly string[], line: number, isCut: boolean): number[] {
  const own = text[line - 1] ?? ''
  const starts = startsIn(text)
  const start = starts[line - 1] ?? starts.at(-1)!
  const first = text[start] ?? ''
  const isMember = CLASS.test(first)
  if (isCut && (isMember || !INNER.test(own))) return []
  const found = isMember ? MEMBER.exec(own) : CONSTANT.exec(GROUP.test(first) ? own.trim() : first)
  const name = found?.slice(1).find(Boolean)
  if (!name || OWN_VERSION.test(own)) return []
  const reads = new RegExp(
    `(?<![\\w$'"\`/${isMember ? '' : '.'}-])${isMember ? '\\w+\\.' : ''}${quoted(name)}(?![\\w$'"\`/-])`,
  )
  // `includes` quickly excludes most lines.
  const isRead = (each: string) => each.includes(name) && reads.test(each) && !COMMENT_LINE.test(each)
  return text.flatMap((each, at) => (at !== start && at !== line - 1 && isRead(each) ? at + 1 : []))
}
