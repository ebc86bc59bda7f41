import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { COMMENT_LINE } from './comment-lines.ts'

// `export` in front, blanks and quotes, and a comma before a bracket that closes
const FORM = /^[ \t]*export\s+(?:default\s+)?|[\s;'"`]+|,(?=\s*[)\]}])/gm

/** Code without what only gives it its form. */
export const codeWithoutForm = (lines: readonly string[]): string =>
  lines
    .filter((line) => !COMMENT_LINE.test(line))
    .join('\n')
    .replace(FORM, '')

export const linesOn = (lines: readonly DiffLine[], side: DiffLine['t']): string[] =>
  lines.flatMap(({ t, text }) => (t === side ? text : []))

/** Lines that were taken away, with those that took their place, and the code that they are. */
interface Edit {
  lines: readonly DiffLine[]
  before: string
  after: string
}

export function editsIn({ lines }: DiffHunk): Edit[] {
  // Where much got another form, a line that stayed by chance stands between what was there and what it became.
  const sideOf = (side: DiffLine['t']) =>
    codeWithoutForm(lines.flatMap(({ t, text }) => (t === side || t === ' ' ? text : [])))
  const [was, is] = [sideOf('-'), sideOf('+')]
  if (was === is) return [{ lines, before: was, after: is }]
  const edits: Edit[] = []
  for (let start = 0; start < lines.length; start++) {
    let end = start
    while (end < lines.length && lines[end]!.t !== ' ') end++
    const edit = lines.slice(start, end)
    const before = codeWithoutForm(linesOn(edit, '-'))
    if (before) edits.push({ lines: edit, before, after: codeWithoutForm(linesOn(edit, '+')) })
    start = end
  }
  return edits
}

const DECLARES = /^(?:async)?(?:def|function)\w+\(/
const DEFAULT = /=[^,()=>]*(?=[,)])/g

/** Whether code has only another form, or a parameter got a default: those who called it before notice nothing. */
const doesTheSame = ({ before, after }: Edit): boolean =>
  before === after || (DECLARES.test(after) && before === after.replace(DEFAULT, ''))

/** A diff in which code that only got another form stands as if it had always had that. */
export function withoutForm(hunks: readonly DiffHunk[]): DiffHunk[] {
  return hunks.map((hunk) => {
    const same = new Set(editsIn(hunk).flatMap((edit) => (doesTheSame(edit) ? edit.lines : [])))
    if (same.size === 0) return hunk
    const lines = hunk.lines.flatMap((line): DiffLine[] => {
      if (!same.has(line)) return [line]
      return line.t === '-' ? [] : [{ ...line, t: ' ' }]
    })
    return { ...hunk, lines }
  })
}
