import { setImmediate as turn } from 'node:timers/promises'
import { readAhead } from '../../../base/read-ahead.ts'
import type { LinesSent } from '../../prompts/sent.ts'
import { aroundEdits, calledFunctions, registrations, siblingEntries } from './around-change.ts'
import type { Lines } from './code-search.ts'
import { clamped, type Lead, type ReviewedChange, showExcerpt, withoutShown } from './excerpts.ts'
import { droppedColumns, importers, removedFunctions } from './users-of-change.ts'
import { otherWriters, tableDefinitions } from './written-tables.ts'

// How much is shown of an excerpt that is too long.
const FIRST_LINES = 3
// Length of the shortest possible excerpt.
const LEAST = '[C1]  · a:1-1\n    1  '.length
const AHEAD = 4

/** Code around the change in its new state, with line numbers. */
export interface ContextPack {
  text: string
  sent: LinesSent
  /** The `citeKey` of each line that uses what the change has altered. */
  callers: ReadonlySet<string>
}

/** Collects the code that a reviewer would look up, most relevant first, without lines that are already `shown`. */
export async function riskPack(
  change: ReviewedChange,
  budget: number,
  shown: LinesSent = new Map(),
): Promise<ContextPack> {
  const { code } = change
  const pack: ContextPack & { callers: Set<string> } = { text: '', sent: new Map(), callers: new Set() }
  if (!code.worktree) return pack
  const texts: string[] = []
  const whole: Lines[] = []
  let left = budget
  const follow = async ({ label, find }: Lead) => {
    await turn()
    return label.length + LEAST <= left ? find() : []
  }
  for await (const [{ label, isCaller }, found] of readAhead(await leadsOf(change), AHEAD, follow)) {
    for (const place of found) {
      const lines = code.linesOf(place.file)
      const found = clamped({ label, ...place }, lines)
      if (!found || whole.some((earlier) => covers(earlier, found))) continue
      if (!found.only) whole.push(found)
      const excerpt = withoutShown(found, lines, shown)
      if (!excerpt) continue
      const mark = `[C${texts.length + 1}]`
      const piece = showExcerpt(mark, excerpt, lines, left) ?? showExcerpt(mark, excerpt, lines, left, FIRST_LINES)
      if (!piece) continue
      texts.push(piece.text)
      left -= piece.length + '\n\n'.length
      for (const [cite, text] of piece.sent) {
        pack.sent.set(cite, text)
        if (isCaller) pack.callers.add(cite)
      }
    }
  }
  return { ...pack, text: texts.join('\n\n') }
}

const covers = (a: Lines, b: Lines) => a.file === b.file && a.from <= b.from && b.to <= a.to

/** Most important first, since the budget may not be enough for all. */
async function leadsOf(change: ReviewedChange): Promise<Lead[]> {
  return [
    ...importers(change, 'breaks'),
    ...(await droppedColumns(change)),
    ...(await removedFunctions(change)),
    ...aroundEdits(change),
    ...tableDefinitions(change),
    ...registrations(change),
    ...calledFunctions(change),
    ...importers(change, 'affected'),
    ...otherWriters(change),
    ...siblingEntries(change),
  ]
}
