import { addTo } from '../../../common/group-by.ts'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { likelyLine, onLine, wasEdited } from '../../core/change/lines-now.ts'
import { grouped, plural } from '../../kit/pieces/text.ts'
import { guessStartState, type LineState, lineCount, lineStartStates } from '../../text/highlight.ts'
import type { Language } from '../../text/languages.ts'
import type { BarButton, BarPart, DiffPart } from './records.ts'

/** Maximum number of hidden lines that one button shows. */
export const MORE_LINES_STEP = 1000
const FEW_LINES = 20
/** Up to this many hidden lines get a single button. */
const ONE_BUTTON = 40
/** Lines of a deleted file that are shown at first. */
const DELETED_LINES = 20

/** Which lines of a file a diff shows. */
export interface Shown {
  /** Whether hidden lines can be opened. */
  expandable: boolean
  /** The file's current lines once they are loaded, and the numbers of those that the user has opened. */
  source?: readonly string[]
  opened: ReadonlySet<number>
  /** Whether to show all lines of a deleted file. */
  deletedWhole: boolean
}

/** Returns `l:` and the new line number, or `o:` and the old one for a removed line. */
export function rowKey(line: DiffLine): string {
  return line.t === '-' ? `o:${line.oldNo}` : `l:${line.newNo}`
}

/** Returns the key of the first changed row, where the cursor starts. */
export function firstChange(hunks: readonly DiffHunk[]): string | undefined {
  for (const { lines } of hunks) {
    const changed = lines.find((line) => line.t !== ' ')
    if (changed) return rowKey(changed)
  }
  return undefined
}

/**
 * Splits a file's diff into parts from top to bottom: its hunks, and between them opened lines and bars for hidden
 * ones.
 */
export function diffParts(file: Pick<AnalysisFile, 'status' | 'removed' | 'hunks'>, language: Language, shown: Shown) {
  const { status, hunks } = file
  const parts: DiffPart[] = []
  let drawn = 0
  for (const [at, hunk] of hunks.entries()) {
    const [first, last] = newLines(hunk)
    const gap = gapParts(drawn + 1, first - 1, language, shown)
    parts.push(...gap)
    const joined = gap.at(-1)?.kind === 'lines'
    const isWholeFile = status === 'added' && hunks.length === 1
    if (!joined && !isWholeFile) parts.push({ kind: 'header', hunk: at, text: hunk.header })
    const state = startState(hunk, language, shown)
    if (status === 'deleted' && !shown.deletedWhole && hunk.lines.length > DELETED_LINES) {
      parts.push({ kind: 'lines', lines: hunk.lines.slice(0, DELETED_LINES), state, hunk: at })
      parts.push({ kind: 'bar', key: 'x:del', buttons: [{ label: `Show all ${file.removed} deleted lines` }] })
      return parts
    }
    parts.push({ kind: 'lines', lines: hunk.lines, state, hunk: at })
    drawn = Math.max(drawn, last)
  }
  parts.push(...gapParts(drawn + 1, Number.POSITIVE_INFINITY, language, shown))
  return parts
}

/**
 * Returns the first and the last new line number of a hunk. The last is one less than the first if all lines were
 * removed.
 */
function newLines({ newStart, lines }: DiffHunk): [first: number, last: number] {
  const first = lines.find((line) => line.newNo)?.newNo ?? newStart
  return [first, lines.findLast((line) => line.newNo)?.newNo ?? first - 1]
}

function startState(hunk: DiffHunk, language: Language, { source }: Shown): LineState {
  const [first] = newLines(hunk)
  if (first <= 1) return null
  if (source) return lineStartStates(source, language)[first - 1] ?? null
  const now = hunk.lines.flatMap(({ t, text }) => (t === '-' ? [] : text))
  return guessStartState(now, language)
}

function gapParts(from: number, to: number, language: Language, { expandable, source, opened }: Shown): DiffPart[] {
  if (!expandable) return []
  if (!source) return from <= to ? [hiddenBar(from, to)] : []
  const parts: DiffPart[] = []
  const end = Math.min(to, lineCount(source))
  for (let at = from; at <= end; ) {
    const start = at
    const isOpen = opened.has(at)
    while (at <= end && opened.has(at) === isOpen) at++
    if (isOpen) {
      const state = lineStartStates(source, language)[start - 1]!
      const lines = source.slice(start - 1, at - 1).map((text, i): DiffLine => ({ t: ' ', text, newNo: start + i }))
      parts.push({ kind: 'lines', lines, state, hunk: -1 })
    } else parts.push(hiddenBar(start, at - 1))
  }
  return parts
}

/** `last` is infinite until the file's lines are loaded. */
function hiddenBar(first: number, last: number): BarPart {
  return { kind: 'bar', key: `x:${first}`, buttons: barButtons(first, last) }
}

export function barButtons(first: number, last: number): BarButton[] {
  const count = last - first + 1
  if (count <= ONE_BUTTON) {
    return [{ label: `Show ${plural(count, 'hidden line')}`, title: 'Show all of them', lines: [first, last] }]
  }
  const buttons: BarButton[] = []
  if (first > 1) {
    const lines = [first, first + FEW_LINES - 1] as const
    buttons.push({ label: `↓ Next ${FEW_LINES}`, title: 'Continue from the code above', lines })
  }
  if (last < Number.POSITIVE_INFINITY) {
    const lines = [last - FEW_LINES + 1, last] as const
    buttons.push({ label: `↑ Previous ${FEW_LINES}`, title: 'Lines just before the code below', lines })
  }
  const most = grouped(MORE_LINES_STEP)
  const [label, title] =
    count <= MORE_LINES_STEP
      ? [`Show all ${count}`, 'Show every hidden line here']
      : [`Show ${most} more`, `Show the next ${most} hidden lines`]
  return [...buttons, { label, title, lines: [first, Math.min(last, first + MORE_LINES_STEP - 1)] }]
}

/**
 * Adds the lines with cards (`numbers`) to the hunks since the user viewed a file, even if they haven't changed since.
 * `whole` has the hunks of the whole change.
 */
export function withLines(
  since: readonly DiffHunk[],
  numbers: ReadonlySet<number | undefined>,
  whole: readonly DiffHunk[],
): DiffHunk[] {
  const shown = new Set(since.flatMap(({ lines }) => lines.map(({ newNo }) => newNo)))
  const asked = whole.flatMap(({ lines }) => lines.filter(({ newNo }) => numbers.has(newNo) && !shown.has(newNo)))
  const own = asked.flatMap(({ newNo, text }): DiffHunk[] => {
    if (!newNo) return []
    const line: DiffLine = { t: ' ', text, oldNo: newNo, newNo }
    return [{ header: 'Unchanged since you viewed', oldStart: newNo, newStart: newNo, lines: [line] }]
  })
  return [...since, ...own].sort((a, b) => a.newStart - b.newStart)
}

/** Returns the last line of a range that the diff shows. */
export function lastShown(parts: readonly DiffPart[], { from, to }: { from: number; to: number }): number | undefined {
  const isMeant = ({ newNo = 0 }: DiffLine) => newNo >= from && newNo <= to
  for (const part of parts.toReversed()) {
    const line = part.kind === 'lines' && part.lines.findLast(isMeant)
    if (line) return line.newNo
  }
  return undefined
}

export interface PlacedComments {
  /** Comments below a line, by its number. */
  under: ReadonlyMap<number, readonly Comment[]>
  /** Open comments whose code is gone. */
  outdated: readonly Comment[]
  /** Comments on the whole file or on a hidden line, and resolved ones whose code has changed. */
  loose: readonly Comment[]
}

/** `source` has the file's current lines once they are loaded. They may contain code that the diff doesn't show. */
export function placeComments(
  comments: readonly Comment[],
  parts: readonly DiffPart[],
  source?: readonly string[],
): PlacedComments {
  const under = new Map<number, Comment[]>()
  const outdated: Comment[] = []
  const loose: Comment[] = []
  if (comments.length === 0) return { under, outdated, loose }
  const lines = parts.flatMap((part) => (part.kind === 'lines' ? part.lines : []))
  const texts = textsOf(new Set(comments.map((comment) => comment.target.line)), lines)
  for (const comment of comments) {
    const { line = 0 } = comment.target
    const code = comment.target.code?.trim()
    const text = texts.get(line)
    const near = code && code !== text ? likelyLine(comment, lines) : line
    const isHidden = text === undefined && (!code || (source ? source[line - 1]?.trim() === code : !near))
    const at = !isHidden && near
    const isGone = !isHidden && (wasEdited(comment) || !source?.some((each) => each.trim() === code))
    if (at) addTo(under, at, onLine(comment, at))
    else if (isGone && comment.status === 'open') outdated.push(comment)
    else loose.push(comment)
  }
  return { under, outdated, loose }
}

function textsOf(numbers: ReadonlySet<number | undefined>, lines: readonly DiffLine[]): ReadonlyMap<number, string> {
  return new Map(lines.flatMap(({ newNo, text }) => (newNo && numbers.has(newNo) ? [[newNo, text.trim()]] : [])))
}
