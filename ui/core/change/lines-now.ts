import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment, CommentTarget } from '../../../common/records/comments.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { perAnalysis, perRecord } from '../state/per-analysis.ts'
import { pageState } from '../state/state.ts'
import { filesByPath } from './change-index.ts'
import { type Moved, movedLines } from './moved-lines.ts'

/** What edits did to the lines of a change's files. */
export interface Moves {
  /** Where a file is now, which may have been renamed. The others take its path from before. */
  path(file: string): string
  /** Where a line is now; undefined for one that has gone. */
  find(file: string, line: number): number | undefined
  /** The same, and for a line that has gone the place where it was. */
  follow(file: string, line: number): number
  /** Where the first and the last of some lines are now, still in this order. */
  range(file: string, from: number, to: number): [from: number, to: number]
  /** Where hunks are now, by their positions in the file's list. */
  hunks(file: string, hunks: readonly number[]): number[]
  /** A place with its code, which may have come back since it had gone. */
  place(target: CommentTarget): CommentTarget
}

const moves = perAnalysis((before) => perAnalysis((after) => movesBetween(before, after)))

/** What became of the lines of one analysis in another one of the same change. */
export const movesSince = (before: Analysis, after: Analysis): Moves => moves(before)(after)

const NONE: readonly DiffHunk[] = []

const hunksIn = (analysis: Analysis, file: string) => filesByPath(analysis).get(file)?.hunks ?? NONE

const linesOf = perRecord((hunks: readonly DiffHunk[]): readonly DiffLine[] => hunks.flatMap(({ lines }) => lines))

const linesIn = (analysis: Analysis, file: string) => linesOf(hunksIn(analysis, file))

/** The paths of renamed files, by those that they had. */
const renamed = perAnalysis(({ files }) => {
  return new Map(
    files.flatMap(({ path, oldPath, status }) => (status === 'renamed' && oldPath ? [[oldPath, path]] : [])),
  )
})

/** The path of a file that had this one when the change began, or when somebody spoke of it. */
const pathNow = (analysis: Analysis, file: string) =>
  filesByPath(analysis).has(file) ? file : (renamed(analysis).get(file) ?? file)

/** The position of the hunk that each line of a file is in, by the line's number on one side. */
const hunkPlaces = perRecord((hunks: readonly DiffHunk[]) => {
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
    // Below the last line that an edit touched all are there.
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
    // Other lines that read the same were there before.
    const isNew = ({ newNo }: DiffLine) => newNo !== undefined && !movesSince(after, before).find(there.file, newNo)
    const near = follow(file, line)
    return atLine(there, nearestLine(linesIn(after, there.file).filter(isNew), code, near) ?? near)
  }
  return { path, find, follow, range, hunks, place }
}

/** A file's lines after an edit, as the diffs and its lines before that tell them. */
export function editedLines(file: string, lines: readonly string[], before: Analysis, after: Analysis): string[] {
  const known = new Map(hunksIn(after, file).flatMap((hunk) => hunk.lines.map(({ newNo, text }) => [newNo, text])))
  const { find } = movesSince(after, before)
  const count = movesSince(before, after).follow(file, lines.length)
  return Array.from({ length: count }, (_, at) => known.get(at + 1) ?? lines[(find(file, at + 1) ?? 0) - 1] ?? '')
}

const followers: ((moves: Moves) => void)[] = []

/**
 * Has what stands at lines of the open change stay at them: `run` takes it to where they are after an edit, before that is
 * drawn. Nobody else needs to think of edits.
 */
export function followLines(run: (moves: Moves) => void): void {
  followers.push(run)
}

/** Comments whose line was edited before the person's eyes, by their ids. */
const edited = new Set<string>()

/** Its code has gone, whatever else reads the same. */
export const wasEdited = ({ id }: Comment) => edited.has(id)

/** The open change was edited, and is about to be shown anew. */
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

/** A place that begins at another line than before. */
function atLine(target: CommentTarget, line: number): CommentTarget {
  const { line: before = line, endLine } = target
  return { ...target, line, ...(endLine && { endLine: endLine + line - before }) }
}

/** A comment that says of itself that it is on this line; without one it stays. */
export const onLine = (comment: Comment, line: number | undefined): Comment =>
  !line || comment.target.line === line ? comment : { ...comment, target: atLine(comment.target, line) }

/** The line has the code of the place, as far as the diff tells. */
function readsSo(analysis: Analysis, { file = '', line, code }: CommentTarget): boolean {
  const there = linesIn(analysis, file).find(({ newNo }) => newNo === line)
  return !code || !there || there.text.trim() === code.trim()
}

/**
 * The open change's comments at the lines where their code is now: the engine tells where it was when they were made.
 * Those on screen were followed since.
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
    // What no hunk has may read as it did. Code that came with the change is in one.
    const isUnknown = !lines.some(({ newNo }) => newNo === line)
    return onLine(comment, likelyLine(comment, isUnknown ? lines.filter(({ t }) => t === '+') : lines))
  })
}

/** Where the code of a place is now in the open change, for a place that nobody has followed. */
export function placeNow(target: CommentTarget): CommentTarget {
  const { file, line, code } = target
  const now = pageState.A && file && line && nearestLine(linesIn(pageState.A, file), code, line)
  return now ? atLine(target, now) : target
}

/** Which of some lines a comment is about that was made on others; undefined when its code has gone. */
export function likelyLine(comment: Comment, lines: readonly DiffLine[]): number | undefined {
  const { target, turns = [] } = comment
  const { file, line = 0, code } = target
  const nearest = wasEdited(comment) ? undefined : nearestLine(lines, code, line)
  const isAnswered = turns.some(({ changes = [] }) => changes.some((change) => change.file === file))
  if (!nearest || nearest === line || !isAnswered) return nearest
  // Of several lines that read the same, the answer may have changed the one that was meant.
  const isUnique = lines.filter(({ newNo, text }) => newNo && text.trim() === code!.trim()).length === 1
  return isUnique ? nearest : undefined
}

/** Which of some lines has this code, as near as may be to another one. */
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
