/** A text as code: every place stands where it does in the text. */
export interface Code {
  text: string
  /** The text with blanks for its comments, and with "~" for what its strings hold. */
  bare: string
  /** Where the other bracket of a pair stands. */
  pair: ReadonlyMap<number, number>
}

const STRING = String.raw`"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'`
const REGEX = String.raw`(?<=[=(,:[!&|?{};]\s*)\/(?![*/])(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/\\\n[])+\/`
/** Comments, strings and regular expressions. */
export const NO_CODE = {
  script: new RegExp(String.raw`\/\/.*|\/\*[\s\S]*?\*\/|${STRING}|${'`'}(?:\\[\s\S]|[^${'`'}\\])*${'`'}|${REGEX}`, 'g'),
  python: new RegExp(String.raw`#.*|"""[\s\S]*?"""|'''[\s\S]*?'''|${STRING}`, 'g'),
}

const blank = (part: string) => {
  const [quote = ''] = /^(?:"""|'''|["'`])/.exec(part) ?? []
  if (!quote) return part.replace(/[^\n]/g, ' ')
  return quote + part.slice(quote.length, part.length - quote.length).replace(/[^\n]/g, '~') + quote
}

// Longer texts are the work of a bundler.
const LONGEST = 500_000

type Kind = keyof typeof NO_CODE

let last: (Code & { kind: Kind }) | undefined

/** Reads a text as JavaScript ("script") or Python. */
export function codeOf(text: string, kind: Kind): Code {
  // Several packs look at the same text, one after the other.
  if (last?.text === text && last.kind === kind) return last
  if (text.length > LONGEST) return codeOf('', kind)
  const bare = text.replace(NO_CODE[kind], blank)
  const pair = new Map<number, number>()
  const open: { index: number; closes: string }[] = []
  for (const { 0: bracket, index } of bare.matchAll(/[()[\]{}]/g)) {
    const closes = { '(': ')', '[': ']', '{': '}' }[bracket]
    if (closes) {
      open.push({ index, closes })
      continue
    }
    // A bracket that was never closed, or wasn't code after all, mustn't spoil the pairs around it.
    const at = open.findLastIndex((each) => each.closes === bracket)
    if (at === -1) continue
    const start = open[at]!.index
    open.length = at
    pair.set(start, index).set(index, start)
  }
  last = { kind, text, bare, pair }
  return last
}

/** The pieces of a text between two places that commas part, without the comments before them. */
export function partsBetween({ text, bare, pair }: Code, start: number, end: number): string[] {
  const parts: string[] = []
  const part = (from: number, to: number) =>
    text.slice(Math.min(to, from + bare.slice(from, to).search(/\S|$/)), to).trim()
  let from = start
  for (let at = start; at < end; at++) {
    if ('([{'.includes(bare[at] ?? '')) at = pair.get(at) ?? at
    else if (bare[at] === ',') {
      parts.push(part(from, at))
      from = at + 1
    }
  }
  return [...parts, part(from, end)].filter(Boolean)
}
