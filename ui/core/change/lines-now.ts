import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment, CommentTarget } from '../../../common/records/comments.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import { perAnalysis } from '../state/per-analysis.ts'
import { pageState } from '../state/state.ts'
import { filesByPath } from './change-index.ts'
import { movedLines } from './moved-lines.ts'

/** What edits did to the lines of a change's files. */
export interface Moves {
  /** Where a line is now; undefined for one that has gone. */
  find(file: string, line: number): number | undefined
  /** The same, and for a line that has gone the place where it was. */
  follow(file: string, line: number): number
  /** Where hunks are now, by their positions in the file's list. */
  hunks(file: string, hunks: readonly number[]): number[]
  /** A place with its code, which may have come back since it had gone. */
  place(target: CommentTarget): CommentTarget
}

const moves = perAnalysis((before) => perAnalysis((after) => movesBetween(before, after)))

/** What became of the lines of one analysis in another one of the same change. */
export const movesSince = (before: Analysis, after: Analysis): Moves => moves(before)(after)

function movesBetween(before: Analysis, after: Analysis): Moves {
  const hunksIn = (analysis: Analysis, file: string) => filesByPath(analysis).get(file)?.hunks ?? []
  const files = new Map<string, Moves['find']>()
  const find: Moves['find'] = (file, line) => {
    const known = files.get(file)
    if (known) return known(file, line)
    const [was, is] = [hunksIn(before, file), hunksIn(after, file)]
    const moved = was === is ? (no: number) => no : movedLines(was, is)
    files.set(file, (_, no) => moved(no))
    return moved(line)
  }
  const follow: Moves['follow'] = (file, line) => {
    const now = find(file, line)
    if (now) return now
    let [above, below] = [line - 1, line + 1]
    while (above > 0 && !find(file, above)) above--
    // Below the last line that an edit touched all are there.
    while (!find(file, below)) below++
    const top = above > 0 ? find(file, above)! : 0
    return Math.max(1, Math.min(top + line - above, find(file, below)! - 1))
  }
  const place: Moves['place'] = (target) => {
    const { file, line } = target
    return file && line ? targetNow(target, after, follow(file, line)) : target
  }
  const hunks: Moves['hunks'] = (file, positions) => {
    const is = hunksIn(after, file)
    const numbered = (side: 'newNo' | 'oldNo') =>
      new Map(is.flatMap(({ lines }, at) => lines.map((line) => [line[side], at] as const)))
    const [byNew, byOld] = [numbered('newNo'), numbered('oldNo')]
    const found = positions.flatMap((at) =>
      hunksIn(before, file)[at]?.lines.map(({ t, newNo, oldNo }) => {
        if (t === '+') return byNew.get(follow(file, newNo!))
        return t === '-' ? byOld.get(oldNo) : undefined
      }),
    )
    return [...new Set(found)].filter((at) => at !== undefined).sort((a, b) => a - b)
  }
  return { find, follow, hunks, place }
}

/** A file's lines after an edit, as the diffs and its lines before that tell them. */
export function editedLines(file: string, lines: readonly string[], before: Analysis, after: Analysis): string[] {
  const hunks = filesByPath(after).get(file)?.hunks ?? []
  const known = new Map(hunks.flatMap((hunk) => hunk.lines.map(({ newNo, text }) => [newNo, text])))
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

/** The open change was edited, and is about to be shown anew. */
export function takeEdit(before: Analysis, after: Analysis): void {
  if (before === after) return
  const moves = movesSince(before, after)
  pageState.comments = pageState.comments.map((comment) => ({ ...comment, target: moves.place(comment.target) }))
  for (const run of followers) run(moves)
}

/** A place that begins at another line than before. */
function atLine(target: CommentTarget, line: number): CommentTarget {
  const { line: before = line, endLine } = target
  return { ...target, line, ...(endLine && { endLine: endLine + line - before }) }
}

/**
 * The open change's comments at the lines where their code is now: the engine tells where it was when they were made.
 * Those on screen were followed since.
 */
export function commentsNow(comments: readonly Comment[], analysis: Analysis | null): Comment[] {
  const shown = new Map(pageState.comments.map(({ id, target }) => [id, target]))
  return comments.map((comment) => {
    const target = analysis && targetNow(comment.target, analysis, shown.get(comment.id)?.line)
    return target ? { ...comment, target } : comment
  })
}

/** A place where its code is now. `followed` is where its line has been followed to. */
function targetNow(target: CommentTarget, analysis: Analysis, followed?: number): CommentTarget {
  const { file, line, code } = target
  if (!file || !line) return target
  const near = followed ?? line
  const lines =
    filesByPath(analysis)
      .get(file)
      ?.hunks.flatMap((hunk) => hunk.lines) ?? []
  // A line that no hunk has is as it was.
  const isKept = followed !== undefined && !lines.some(({ newNo }) => newNo === near)
  return atLine(target, (!isKept && nearestLine(lines, code, near)) || near)
}

/** Which of some lines has this code, as near as may be to another one. */
export function nearestLine(
  lines: Iterable<Pick<DiffLine, 'newNo' | 'text'>>,
  code: string | undefined,
  near: number,
): number | undefined {
  const wanted = code?.trim()
  if (!wanted) return undefined
  let found: number | undefined
  const away = (line: number) => Math.abs(line - near)
  for (const { newNo, text } of lines) {
    if (newNo && text.trim() === wanted && !(found && away(found) <= away(newNo))) found = newNo
  }
  return found
}
