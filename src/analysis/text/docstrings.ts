import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { languageOf } from '../../packs/registry.ts'
import { type Code, codeOf } from '../../packs/shared/code.ts'
import { lineCounter } from '../../packs/shared/line-counter.ts'

const OWN_STATEMENT = /(?<!\\\n)^[ \t]*[rRuU]?(["'])(?:\1\1)?[~\n]*\1+[ \t]*$/gm

// Django REST framework: `@extend_schema(summary="Lists orders")`
const DOCUMENTS = /^[ \t]*@(?:\w+\.)*(?:extend_schema\w*|swagger_auto_schema)\(/gm

/** Returns the lines of strings that are statements of their own, and of decorators that only describe an API. */
export function documentationLines(text: string): ReadonlySet<number> {
  const lines = new Set<number>()
  const code = codeOf(text, 'python')
  const brackets = outerBrackets(code)
  const lineOf = lineCounter(text)
  let next = 0
  for (const { 0: found, index } of code.bare.matchAll(OWN_STATEMENT)) {
    while (next < brackets.length && brackets[next]!.end < index) next++
    // Within brackets, a string is an argument or part of a list.
    if (next < brackets.length && brackets[next]!.start < index) continue
    const first = lineOf(index)
    for (let line = first; line < first + found.split('\n').length; line++) lines.add(line)
  }
  const endOf = lineCounter(text)
  for (const { 0: found, index } of code.bare.matchAll(DOCUMENTS)) {
    const end = code.pair.get(index + found.length - 1) ?? index
    for (let line = endOf(index); line <= endOf(end); line++) lines.add(line)
  }
  return lines
}

/** Returns the lines of Python code that continue a statement within brackets. */
export function linesInBrackets(text: string): ReadonlySet<number> {
  const lineOf = lineCounter(text)
  return new Set(
    outerBrackets(codeOf(text, 'python')).flatMap(({ start, end }) => {
      const first = lineOf(start)
      return Array.from({ length: lineOf(end) - first }, (_, at) => first + at + 1)
    }),
  )
}

function outerBrackets({ bare, pair }: Code): { start: number; end: number }[] {
  const found: { start: number; end: number }[] = []
  const opening = /[([{]/g
  for (let match = opening.exec(bare); match; match = opening.exec(bare)) {
    const end = pair.get(match.index)
    if (end === undefined) continue
    found.push({ start: match.index, end })
    opening.lastIndex = end
  }
  return found
}

/** Returns the text of a file before a change. */
export function textBefore(text: string, hunks: readonly DiffHunk[]): string {
  const before = text.split('\n')
  for (const { newStart, lines } of hunks.toReversed()) {
    const now = lines.filter(({ t }) => t !== '-').length
    const was = lines.flatMap((line) => (line.t === '+' ? [] : line.text))
    // A hunk without lines starts after the line with its number.
    before.splice(now > 0 ? newStart - 1 : newStart, now, ...was)
  }
  return before.join('\n')
}

/** Returns the diff of a file with the given text, with the documentation of Python code as unchanged lines. */
export function withoutDocstrings(path: string, text: string, hunks: readonly DiffHunk[]): readonly DiffHunk[] {
  if (languageOf(path).syntax !== 'python') return hunks
  const [now, before] = [documentationLines(text), documentationLines(textBefore(text, hunks))]
  const withoutDocs = (line: DiffLine): DiffLine[] => {
    if (line.t === '+' && now.has(line.newNo ?? 0)) return [{ ...line, t: ' ' }]
    return line.t === '-' && before.has(line.oldNo ?? 0) ? [] : [line]
  }
  return hunks.map((hunk) => ({ ...hunk, lines: hunk.lines.flatMap(withoutDocs) }))
}
