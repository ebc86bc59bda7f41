import type { Moves } from '../../core/change/lines-now.ts'
import { diffState } from '../model/state.ts'

/** Keeps cursors and opened lines at the same code after an edit. */
export function followDiff({ path, follow }: Moves): void {
  const { diffCursors, shownLines, asked } = diffState
  const cursors = [...diffCursors].map(([file, key]): [string, string] => {
    const [side, no] = key.split(':') as [string, string]
    // Removed lines have numbers of the base, which don't move.
    return [path(file), side !== 'o' && Number(no) ? `${side}:${follow(file, Number(no))}` : key]
  })
  const opened = [...shownLines].map(([file, lines]): [string, Set<number>] => {
    return [path(file), new Set([...lines].map((line) => follow(file, line)))]
  })
  diffState.diffCursors = new Map(cursors)
  diffState.shownLines = new Map(opened)
  if (asked) diffState.asked = { path: path(asked.path), line: follow(asked.path, asked.line) }
}
