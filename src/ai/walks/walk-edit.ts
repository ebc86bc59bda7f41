import { asList, asObject, trimmed, type Unchecked } from '../../../common/json-values.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { WalkEdit, WalkStep, Walkthrough } from '../../../common/records/walkthrough.ts'

const TEXT_CHARS = 600

/** Returns a function that applies a user's edit to a walkthrough. Invalid edits change nothing. */
export function walkEdit(request: unknown, analysis: Analysis): (walk: Walkthrough) => Walkthrough {
  const { op, index, step }: Unchecked<WalkEdit> = asObject(request)
  const at = Number.isInteger(index) ? (index as number) : -1
  const { file, hunks, text: said, lines } = asObject(step)
  const text = trimmed(said).slice(0, TEXT_CHARS)
  const changed = analysis.files.find(({ path }) => path === file)
  const own = asList(hunks).filter((hunk): hunk is number => Number.isInteger(hunk) && !!changed?.hunks[hunk as number])
  const added: WalkStep | undefined = changed && {
    file: changed.path,
    hunks: own.length > 0 ? own : [0],
    text,
    user: true,
    ...(isRange(lines) && { lines }),
  }

  return (walk) => {
    const { steps } = walk
    const there = steps[at]
    if (op === 'add' && added && text && at >= 0 && at <= steps.length) {
      return { ...walk, steps: steps.toSpliced(at, 0, added) }
    }
    if (op === 'remove' && there?.user) return { ...walk, steps: steps.toSpliced(at, 1) }
    if (op === 'narrate' && there && text) {
      const { extra: _, ...rest } = there
      return { ...walk, steps: steps.with(at, { ...rest, text, user: true }) }
    }
    return walk
  }
}

const isRange = (lines: unknown): lines is [number, number] =>
  Array.isArray(lines) && lines.length === 2 && lines.every((line) => typeof line === 'number' && line > 0)
