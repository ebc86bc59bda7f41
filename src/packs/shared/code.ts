import { keeping } from '../../../common/once.ts'
import type { Syntax } from '../contract.ts'

/** Positions in `bare` are the same as in `text`. */
export interface Code {
  text: string
  /** The text with spaces instead of comments, and with "~" instead of the contents of strings and patterns. */
  bare: string
  /** Matching brackets, by position. */
  pair: ReadonlyMap<number, number>
}

/** A string on one line. */
export const STRING = String.raw`"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'`
// The lookahead comes first, because looking back from every blank takes quadratic time.
// At the start of a line, it follows a comment. `/>` ends a JSX element.
export const REGEX = String.raw`(?=\/[^*/>])(?<=(?:^|[\n=(,:[!&|?{};])\s*)\/(?:\\.|\[(?:\\.|[^\]\\\n]){0,300}\]|[^/\\\n[])+\/`

// The expressions of a template string may contain others: `/orders${id ? `/${id}` : ''}`.
const template = (levels = 3): string =>
  String.raw`\x60(?:\\[\s\S]|[^\x60\\$]|\$(?!\{)|\$\{${expression(levels - 1)}\})*\x60`
const expression = (levels: number): string => {
  const nested = levels > 0 ? String.raw`|\{${expression(levels - 1)}\}|${template(levels)}` : ''
  return String.raw`(?:[^{}'"\x60/]|${REGEX}|(?!${REGEX})\/|${STRING}${nested})*`
}
// Unusual ones end at the next backtick.
const TEMPLATE = String.raw`${template()}|\x60(?:\\[\s\S]|[^\x60\\])*\x60`

/** Comments, strings and regular expressions. */
export const NO_CODE: Readonly<Record<Syntax, RegExp>> = {
  script: new RegExp(String.raw`\/\/.*|\/\*[\s\S]*?\*\/|${STRING}|${TEMPLATE}|${REGEX}`, 'g'),
  python: new RegExp(String.raw`#.*|"""[\s\S]*?"""|'''[\s\S]*?'''|${STRING}`, 'g'),
}

const LONGEST_REPEATED = 500
// Cutting a string takes less memory than repeating a character.
const repeated = keeping((character) => character.repeat(LONGEST_REPEATED))

const repeat = (character: string, length: number): string =>
  length > LONGEST_REPEATED ? character.repeat(length) : repeated(character).slice(0, length)

/** Replaces everything except line breaks, so that positions stay the same. */
export const filled = (text: string, character: string): string =>
  text.includes('\n')
    ? text.replace(/[^\n]+/g, ({ length }) => repeat(character, length))
    : repeat(character, text.length)

const blank = (part: string) => {
  const [quote = ''] = /^(?:"""|'''|["'`]|\/(?![/*]))/.exec(part) ?? []
  if (!quote) return filled(part, ' ')
  return quote + filled(part.slice(quote.length, part.length - quote.length), '~') + quote
}

/** The type arguments of a call: `<Order[]>`, `<Map<string, { id: string }>>`. */
export const TYPE_ARGUMENTS = '<(?:[^<>()]|<(?:[^<>()]|<[^<>()]{0,99}>){0,200}>){0,500}>'

// Longer texts are bundles, and not read.
const LONGEST = 500_000

let last: (Code & { kind: Syntax }) | undefined

/** "script" is JavaScript. */
export function codeOf(text: string, kind: Syntax): Code {
  // Several packs read the same text one after the other.
  if (last?.text === text && last.kind === kind) return last
  if (text.length > LONGEST) return codeOf('', kind)
  const bare = text.replace(NO_CODE[kind], blank)
  const pair = new Map<number, number>()
  const open: { index: number; closes: string }[] = []
  const unclosed: Record<string, number> = { ')': 0, ']': 0, '}': 0 }
  for (const { 0: bracket, index } of bare.matchAll(/[()[\]{}]/g)) {
    const closes = { '(': ')', '[': ']', '{': '}' }[bracket]
    if (closes) {
      open.push({ index, closes })
      unclosed[closes]!++
      continue
    }
    // A bracket that is never closed, or that isn't code after all, mustn't break the pairs around it.
    if (unclosed[bracket] === 0) continue
    let start: (typeof open)[number]
    do {
      start = open.pop()!
      unclosed[start.closes]!--
    } while (start.closes !== bracket)
    pair.set(start.index, index).set(index, start.index)
  }
  last = { kind, text, bare, pair }
  return last
}

const LONGEST_TYPE = 500

/** Returns where type arguments like `<string, Order[]>` end. Comparisons have a space before the character. */
function endOfTypes({ bare, pair }: Code, start: number): number | undefined {
  if (!/[\w$]/.test(bare[start - 1] ?? '')) return undefined
  let depth = 0
  for (let at = start; at < Math.min(bare.length, start + LONGEST_TYPE); at++) {
    const char = bare[at]!
    if ('([{'.includes(char)) at = pair.get(at) ?? at
    else if (char === '<') depth++
    else if (char === '>' && bare[at - 1] !== '=' && --depth === 0) return at
    else if (')]};'.includes(char)) return undefined
  }
  return undefined
}

/** Splits the text at its commas, and removes the comments before each part. */
export function partsBetween(code: Code, start: number, end: number): string[] {
  const { text, bare, pair } = code
  const parts: string[] = []
  const part = (from: number, to: number) =>
    text.slice(Math.min(to, from + bare.slice(from, to).search(/\S|$/)), to).trim()
  let from = start
  for (let at = start; at < end; at++) {
    if ('([{'.includes(bare[at] ?? '')) at = pair.get(at) ?? at
    else if (bare[at] === '<') at = endOfTypes(code, at) ?? at
    else if (bare[at] === ',') {
      parts.push(part(from, at))
      from = at + 1
    }
  }
  return [...parts, part(from, end)].filter(Boolean)
}
