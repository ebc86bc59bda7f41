import { oncePer } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment, CommentTarget } from '../../../common/records/comments.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { perAnalysis } from '../state/per-analysis.ts'
import { pageState } from '../state/state.ts'
import { filesByPath } from './change-index.ts'
import { type Moved, movedLines } from './moved-lines.ts'

/** Maps positions in one analysis to positions in a later one. All methods take the old path of a file. */
export interface Moves {
  /** Returns the new path, which differs for renamed files. */
  path(file: string): string
  /** Returns the new line number, or undefined if the line was deleted. */
  find(file: string, line: number): number | undefined
  /** Like `find`, but returns the nearest position for a deleted line. */
  follow(file: string, line: number): number
  /** Maps the first and last line of a range. The result is never reversed. */
  range(file: string, from: number, to: number): [from: number, to: number]
  /** Maps indexes of hunks. */
  hunks(file: string, hunks: readonly number[]): number[]
  /** Maps the target of a comment. Also finds code that was deleted and restored. */
  place(target: CommentTarget): CommentTarget
}

const moves = perAnalysis((before) => perAnalysis((after) => movesBetween(before, after)))

/** Maps positions between two analyses of the same change. */
export const movesSince = (before: Analysis, after: Analysis): Moves => moves(before)(after)

const NONE: readonly DiffHunk[] = []

const hunksIn = (analysis: Analysis, file: string) => filesByPath(analysis).get(file)?.hunks ?? NONE

const linesOf = oncePer((hunks: readonly DiffHunk[]): readonly DiffLine[] => hunks.flatMap(({ lines }) => lines))

const linesIn = (analysis: Analysis, file: string) => linesOf(hunksIn(analysis, file))

/** New paths of renamed files, by old path. */
const renamed = perAnalysis(({ files }) => {
  return new Map(
    files.flatMap(({ path, oldPath, status }) => (status === 'renamed' && oldPath ? [[oldPath, path]] : [])),
  )
})

/** Follows a rename, unless the path still exists. */
const pathNow = (analysis: Analysis, file: string) =>
  filesByPath(analysis).has(file) ? file : (renamed(analysis).get(file) ?? file)

/** Indexes of hunks by line number, for each side of the diff. */
const hunkPlaces = oncePer((hunks: readonly DiffHunk[]) => {
  const bySide = (side: 'newNo' | 'oldNo') =>
    new Map(hunks.flatMap(({ lines }, at) => lines.map((line) => [line[side], at] as const)))
  return { newNo: bySide('newNo'), oldNo: bySide('oldNo') }
})

function movesBetween(before: Analysis, after: Analysis): Moves {
  function path(file: string): string {
    const now = pathNow(after, file)
    const old = filesByPath(before).get(file)?.oldPath
    return old && !filesByPath(after).has(now) ? pathNow(after, old) : now
  }
  const files = new Map<string, Moved>()
  function find(file: string, line: number): number | undefined {
    const moved = files.get(file) ?? movedLines(hunksIn(before, file), hunksIn(after, path(file)))
    files.set(file, moved)
    return moved(line)
  }
  function follow(file: string, line: number): number {
    const now = find(file, line)
    if (now) return now
    let [above, below] = [line - 1, line + 1]
    while (above > 0 && !find(file, above)) above--
    // The loop terminates, because lines after the last edit always exist.
    while (!find(file, below)) below++
    const top = above > 0 ? find(file, above)! : 0
    return Math.max(1, Math.min(top + line - above, find(file, below)! - 1))
  }
  function range(file: string, from: number, to: number): [from: number, to: number] {
    const [first, last] = [follow(file, from), follow(file, to)]
    return [first, last < first ? first + to - from : last]
  }
  function hunks(file: string, positions: readonly number[]): number[] {
    const now = hunkPlaces(hunksIn(after, path(file)))
    const lines = positions.flatMap((at) => hunksIn(before, file)[at]?.lines ?? [])
    const found = lines.flatMap(({ t, newNo, oldNo }) => {
      if (t === ' ') return []
      return (t === '+' ? now.newNo.get(follow(file, newNo!)) : now.oldNo.get(oldNo)) ?? []
    })
    return [...new Set(found)].sort((a, b) => a - b)
  }
  function place(target: CommentTarget): CommentTarget {
    const { file, line, code } = target
    if (!file || !line) return target
    const there = { ...target, file: path(file) }
    const now = readsSo(before, target) ? find(file, line) : undefined
    if (now) return atLine(there, now)
    // Skip lines that had the same text before the edit. They are unrelated to this place.
    const isNew = ({ newNo }: DiffLine) => newNo !== undefined && !movesSince(after, before).find(there.file, newNo)
    const near = follow(file, line)
    return atLine(there, nearestLine(linesIn(after, there.file).filter(isNew), code, near) ?? near)
  }
  return { path, find, follow, range, hunks, place }
}

/** Returns a file's lines after an edit. The diffs have the changed lines, `lines` has the others. */
export function editedLines(file: string, lines: readonly string[], before: Analysis, after: Analysis): string[] {
  const known = new Map(hunksIn(after, file).flatMap((hunk) => hunk.lines.map(({ newNo, text }) => [newNo, text])))
  const { find } = movesSince(after, before)
  const count = movesSince(before, after).follow(file, lines.length)
  return Array.from({ length: count }, (_, at) => known.get(at + 1) ?? lines[(find(file, at + 1) ?? 0) - 1] ?? '')
}

const followers: ((moves: Moves) => void)[] = []

/**
 * Registers a function that moves positions in the open change after an edit. It runs before the page is redrawn, so other
 * code never sees outdated line numbers.
 */
export function followLines(run: (moves: Moves) => void): void {
  followers.push(run)
}

/** Ids of comments whose line was edited while the page was open. */
const edited = new Set<string>()

/** Whether the commented code was edited away. Another line with the same text doesn't count. */
export const wasEdited = ({ id }: Comment) => edited.has(id)

/** Moves all positions to a new analysis. Call this before drawing it. */
export function takeEdit(before: Analysis, after: Analysis): void {
  if (before === after) return
  const moves = movesSince(before, after)
  pageState.comments = pageState.comments.map((comment) => {
    const target = moves.place(comment.target)
    if (readsSo(after, target)) edited.delete(comment.id)
    else edited.add(comment.id)
    return { ...comment, target }
  })
  for (const run of followers) run(moves)
}

/** Moves a target to another first line and keeps its length. */
function atLine(target: CommentTarget, line: number): CommentTarget {
  const { line: before = line, endLine } = target
  return { ...target, line, ...(endLine && { endLine: endLine + line - before }) }
}

/** Moves a comment to a line. Without a line, the comment stays where it is. */
export const onLine = (comment: Comment, line: number | undefined): Comment =>
  !line || comment.target.line === line ? comment : { ...comment, target: atLine(comment.target, line) }

/** Whether a line still has the commented code. True for lines outside of the diff. */
function readsSo(analysis: Analysis, { file = '', line, code }: CommentTarget): boolean {
  const there = linesIn(analysis, file).find(({ newNo }) => newNo === line)
  return !code || !there || there.text.trim() === code.trim()
}

/**
 * Moves comments from the lines where they were written to where their code is now. Comments that are already on the page
 * keep their tracked position.
 */
export function commentsNow(comments: readonly Comment[], analysis: Analysis): Comment[] {
  const shown = new Map(pageState.comments.map(({ id, target }) => [id, target]))
  return comments.map((each) => {
    const { file, line } = each.target
    if (!file) return each
    const comment = { ...each, target: { ...each.target, file: pathNow(analysis, file) } }
    const known = shown.get(each.id)?.line
    if (!line || known) return onLine(comment, known)
    const lines = linesIn(analysis, comment.target.file)
    // A line outside of all hunks may be unchanged. Then only lines that the change has added can hold the code.
    const isUnknown = !lines.some(({ newNo }) => newNo === line)
    return onLine(comment, likelyLine(comment, isUnknown ? lines.filter(({ t }) => t === '+') : lines))
  })
}

/** Finds the current line of a target that isn't tracked. */
export function placeNow(target: CommentTarget): CommentTarget {
  const { file, line, code } = target
  const now = pageState.analysis && file && line && nearestLine(linesIn(pageState.analysis, file), code, line)
  return now ? atLine(target, now) : target
}

/** Picks the line that a comment is about after an edit. Undefined if its code is gone. */
export function likelyLine(comment: Comment, lines: readonly DiffLine[]): number | undefined {
  const { target, turns = [] } = comment
  const { file, line = 0, code } = target
  const nearest = wasEdited(comment) ? undefined : nearestLine(lines, code, line)
  const isAnswered = turns.some(({ changes = [] }) => changes.some((change) => change.file === file))
  if (!nearest || nearest === line || !isAnswered) return nearest
  // If several lines have the same text, the agent's answer may have changed the one that was meant.
  const isUnique = lines.filter(({ newNo, text }) => newNo && text.trim() === code!.trim()).length === 1
  return isUnique ? nearest : undefined
}

/** Returns the line with the given code that is nearest to `near`. */
function nearestLine(lines: readonly DiffLine[], code: string | undefined, near: number): number | undefined {
  const wanted = code?.trim()
  if (!wanted) return undefined
  let found: number | undefined
  const away = (line: number) => Math.abs(line - near)
  for (const { newNo, text } of lines) {
    if (newNo && text.trim() === wanted && !(found && away(found) <= away(newNo))) found = newNo
  }
  return found
}
