import type { DiffHunk } from '../../../common/records/diff.ts'
import type { Syntax } from '../../packs/contract.ts'
import { NO_CODE } from '../../packs/shared/code.ts'
import { lineCounter } from '../../packs/shared/line-counter.ts'
import { endOfBody } from '../text/bodies.ts'
import { LONGEST_LINE } from '../text/lines.ts'

/** A multi-line statement with an edited line, or a multi-line string with one. */
export interface EditedStatement {
  /** The whole statement, joined into one line. */
  text: string
  /** Whether the statement existed before the change. */
  wasThere: boolean
  /** The first edited line: its number now and before, and its text now and before. */
  line: number
  oldLine: number
  code: string
  oldCode: string
}

interface Span {
  start: number
  /** The line after it. */
  end: number
  text: string
}

const MOST_LINES = 60
const COMMENT = /^\s*(?:\/\/|#)/
// Matches a line that opens an object, which belongs to the statement, unlike a block.
const OPENS_VALUE = /(?:[(=:[,?]\s*|\breturn\s*|[\w\]])\{\s*$/
// `await Promise.all([`, `prisma.$transaction([`, `asyncio.gather(`: the calls in the list are statements of their own.
const OPENS_CALLS = /\b(?:Promise\.\w+|transaction|batch)\(\s*\[\s*$|\bgather\(\s*$/
// `context = {`, `return {`, `queries = [`: so are the entries of an object or a list, unless a call gets it.
const OPENS_ENTRIES = /^[^(]*(?:=|\breturn)\s*[{[]\s*$/
const TRAILING_COMMENT = /\s(?:#|\/\/)[^'"`]*$/

function opensBlock(whole: string): boolean {
  const line = whole.replace(TRAILING_COMMENT, '')
  return OPENS_CALLS.test(line) || OPENS_ENTRIES.test(line) || (/[{:]\s*$|=>\s*$/.test(line) && !OPENS_VALUE.test(line))
}

/** Returns each edited statement once, sorted by line. */
export function editedStatements(content: string, hunks: readonly DiffHunk[], syntax: Syntax): EditedStatement[] {
  const lines = content.split('\n')
  const statementAt = statementsIn(lines, longStrings(content, syntax))
  const added = new Set(
    hunks.flatMap((hunk) => hunk.lines.flatMap(({ t, newNo }) => (t === '+' && newNo ? newNo : []))),
  )
  const found = new Map<number, EditedStatement>()
  for (const hunk of hunks) {
    let [line, oldLine] = [hunk.newStart, hunk.oldStart]
    let replaced: Pick<EditedStatement, 'oldLine' | 'oldCode'> | undefined
    for (const { t, text } of hunk.lines) {
      if (t !== '+') replaced = t === '-' ? { oldLine, oldCode: text } : undefined
      const span = t === ' ' || !text.trim() || COMMENT.test(text) ? undefined : statementAt(line)
      // A line that was removed before the first one wasn't part of the statement.
      const isWithin = span && (t === '+' || span.start < line)
      if (isWithin && span.end - span.start > 1 && !found.has(span.start)) {
        // Removed code may have been above a comment.
        const shown = COMMENT.test(lines[line - 1] ?? '') ? span.start : line
        const code = lines[shown - 1] ?? ''
        // Its first line may be edited: `await this.db` becomes `await db`.
        const wasThere = span.text.split('\n').some((each, at) => /\w/.test(each) && !added.has(span.start + at))
        // An added line wasn't there before, but the start of the statement was.
        const before = ((t === '-' || added.has(span.start)) && replaced) || {
          oldLine: oldLine - (line - span.start),
          oldCode: lines[span.start - 1] ?? '',
        }
        found.set(span.start, { text: joined(span.text), wasThere, line: shown, code, ...before })
      }
      if (t !== '-') line++
      if (t !== '+') oldLine++
    }
  }
  return [...found.values()]
}

/** Returns a function that finds the multi-line string around a line, or else its statement, by the indentation. */
function statementsIn(lines: readonly string[], strings: readonly Span[]): (line: number) => Span | undefined {
  const indents = lines.map((line) => line.search(/\S|$/))
  const indentOf = (line: number) => indents[line - 1] ?? 0
  const texts = new Map<number, Span>()
  for (const text of strings) for (let line = text.start; line < text.end; line++) texts.set(line, text)

  // Cached, because all lines of a statement without a block have the same result.
  let last: Span | undefined

  return (line) => {
    const text = texts.get(line)
    if (text) return text
    if (last && last.start <= line && line < last.end) return last
    let start = line
    for (let at = line - 1; at > 0 && line - at < MOST_LINES && indentOf(start) > 0; at--) {
      // Skip multi-line strings, because their indentation has no meaning.
      at = texts.get(at)?.start ?? at
      if (indentOf(at) >= indentOf(start) || !lines[at - 1]!.trim()) continue
      if (opensBlock(lines[at - 1]!)) break
      start = at
    }
    const end = start - 1 + endOfBody(lines.slice(start - 1, start + MOST_LINES), 1)
    const own = lines.slice(start - 1, end - 1).map((line) => (COMMENT.test(line) ? '' : line))
    // Leave out the body of a callback, because it runs at another time.
    const block = own.findIndex(opensBlock)
    if (end <= line || own.length > MOST_LINES || block === 0) return undefined
    if (block !== -1) return { start, end, text: own.slice(0, block + 1).join('\n') }
    last = { start, end, text: own.join('\n') }
    return last
  }
}

/** Returns the strings that have several lines. */
function longStrings(content: string, syntax: Syntax): Span[] {
  const lineOf = lineCounter(content)
  return Array.from(content.matchAll(NO_CODE[syntax]), ({ 0: text, index }): Span[] => {
    if (!text.includes('\n') || !/^["'`]/.test(text)) return []
    const start = lineOf(index)
    return [{ start, end: start + text.split('\n').length, text }]
  }).flat()
}

const joined = (text: string): string =>
  text
    .replace(/\s+/g, ' ')
    .replace(/ (?=\.)|(?<=[(`]) /g, '')
    .slice(0, LONGEST_LINE)
