import { addTo } from '../../../common/group-by.ts'
import { oncePer } from '../../../common/once.ts'
import type { Declared } from '../../packs/contract.ts'
import { REGEX, STRING } from '../../packs/shared/code.ts'

/** A function or another declaration, with its end. */
export interface Body extends Declared {
  /** The line after it. */
  end: number
}

// Only generated files declare more, and many lookups go through all declarations.
const MOST_DECLARED = 3000

export const bodiesOf = (lines: readonly string[], declared: readonly Declared[]): Body[] =>
  declared.slice(0, MOST_DECLARED).map((each) => ({ ...each, end: endOfBody(lines, each.line) }))

const LINES_TOGETHER = 64

/** Returns a function that finds the bodies around a line. They are indexed by blocks of lines for speed. */
export const bodiesAround = oncePer((bodies: readonly Body[]) => {
  const near = new Map<number, Body[]>()
  const placeOf = (line: number) => Math.floor(line / LINES_TOGETHER)
  for (const body of bodies)
    for (let place = placeOf(body.line); place <= placeOf(body.end - 1); place++) addTo(near, place, body)
  return (at: number): Body[] => near.get(placeOf(at))?.filter(({ line, end }) => line <= at && at < end) ?? []
})

const indentOf = (line: string): number => line.search(/\S|$/)

const CLOSES = /^\s*[)\]}>]/
const GOES_ON = /[([{:<]\s*$|=>\s*$/
const LONG_STRING = /`|"""|'''/
// In `'`'`, in `/[`]/` and in comments, the quote doesn't begin a string.
const COMMENT = String.raw`(?:^|\s)#\s.*|\/\/.*|^\s*\/?\*.*`
const stringsWith = (character: string) =>
  new RegExp(
    `"""(?:[^"]|"(?!""))*("""|$)|'''(?:[^']|'(?!''))*('''|$)|${'`'}${character}*(${'`'}|$)|${STRING}|${REGEX}|${COMMENT}`,
    'g',
  )
const STRINGS = stringsWith(String.raw`(?:\\.|[^${'`'}\\])`)
// In Go, a backslash doesn't escape a backtick.
const GO_FUNCTION = /^func\b/
const GO_STRINGS = stringsWith('[^`]')

/** Returns the line of the first decorator of a function, or else its own. */
export function startWithDecorators(lines: readonly string[], line: number): number {
  const indent = indentOf(lines[line - 1] ?? '')
  let start = line
  for (let at = line - 1; at > 0; at--) {
    const text = lines[at - 1]!
    const level = indentOf(text)
    if (level === indent && text[indent] === '@') start = at
    else if (level < indent || (level === indent && !CLOSES.test(text))) break
  }
  return start
}

/** Returns the line after the body of a function, based on the indentation. */
export function endOfBody(lines: readonly string[], line: number): number {
  const indent = indentOf(lines[line - 1] ?? '')
  const strings = GO_FUNCTION.test(lines[line - 1] ?? '') ? GO_STRINGS : STRINGS
  // The lines of a multi-line string may have any indentation.
  let quote = quoteAfter(lines[line - 1] ?? '', strings)
  for (let at = line; at < lines.length; at++) {
    const text = lines[at]!
    const isText = quote !== undefined
    quote = quoteAfter(text, strings, quote)
    const level = indentOf(text)
    if (isText || level === text.length || level > indent) continue
    if (level < indent) return at + 1
    // A closing bracket ends the body, unless the line continues: `) {` only ends the parameters.
    if (CLOSES.test(text) && !GOES_ON.test(text)) return at + 2
    if (!CLOSES.test(text) && !/^\s*\{/.test(text)) return at + 1
  }
  // Blank lines at the end of a file don't belong to the body.
  let end = lines.length
  while (end > line && !lines[end - 1]!.trim()) end--
  return end + 1
}

/** Returns the quote of the multi-line string that is open after a line; undefined if there is none. */
function quoteAfter(line: string, strings: RegExp, open?: string): string | undefined {
  if (!LONG_STRING.test(line)) return open
  // The line ends the string that began before it.
  const text = open ? `${open}${line}` : line
  const last = [...text.matchAll(strings)].at(-1)
  const isOpen = last?.slice(1).includes('')
  return isOpen ? LONG_STRING.exec(last![0])?.[0] : undefined
}
