import type { Moves } from '../../core/change/lines-now.ts'
import { diffState } from '../model/state.ts'

/** Keeps the cursor of each diff, and the lines that were opened in it, where they are in their file. */
export function followDiff({ follow }: Moves): void {
  const { diffCursors, shownLines, asked } = diffState
  for (const [file, key] of diffCursors) {
    const [side, no] = key.split(':') as [string, string]
    // Lines that are gone go by their numbers in the base.
    if (side !== 'o' && Number(no)) diffCursors.set(file, `${side}:${follow(file, Number(no))}`)
  }
  for (const [file, lines] of shownLines) shownLines.set(file, new Set([...lines].map((line) => follow(file, line))))
  if (asked) diffState.asked = { ...asked, line: follow(asked.path, asked.line) }
}
