import { asList, asObject, asObjects, trimmed } from '../../../common/json-values.ts'
import type { WalkStep, Walkthrough } from '../../../common/records/walkthrough.ts'
import { isGrounded, withoutInvented } from '../checks/grounding.ts'
import { type Area, areaNumber } from '../prompts/sent.ts'

const MOST_ASKS = 2
const ASK_CHARS = 40

/** The diffs that a model was shown. */
export interface ShownDiffs {
  /** In the order of the walkthrough. */
  order: readonly string[]
  areas: readonly Area[]
  text: string
}

/** Puts each area into one step. If the answer is `whole`, omitted areas get steps without a text. */
export function shapeWalk(
  answer: unknown,
  shown: ShownDiffs,
  { model, whole }: { model: string; whole: boolean },
): Walkthrough {
  const { intro, steps, outro } = asObject(answer)
  let leftOut = 0
  const clean = (value: unknown): string => {
    const text = trimmed(value)
    if (isGrounded(text, shown.text)) return text
    leftOut++
    return withoutInvented(text, shown.text)
  }

  const begin = clean(intro)
  const covered = new Set<number>()
  const shaped: WalkStep[] = []
  for (const step of asObjects(steps)) {
    const [file, own] = areasOfStep(step, shown, covered)
    if (own.length === 0) continue
    for (const id of own) covered.add(id)
    const asks = asksIn(step.asks)
    const hunks = own.map((id) => shown.areas[id]!.hunk)
    shaped.push({ file: file!, hunks, text: clean(step.text), ...(asks.length > 0 && { asks }) })
  }
  if (whole) addPassedOver(shaped, shown, covered)
  const end = clean(outro)
  return { intro: begin, steps: shaped, ...(end && { outro: end }), leftOut, model, at: Date.now() }
}

/** Returns the file of a step, and the numbers of its areas in that file that no earlier step has. */
function areasOfStep(
  { file, hunks }: Record<string, unknown>,
  { order, areas }: ShownDiffs,
  covered: ReadonlySet<number>,
): [file: string | undefined, ids: number[]] {
  const named = asList(hunks).flatMap((mark) => areaNumber(mark) ?? [])
  const free = [...new Set(named)].filter((id) => areas[id] && !covered.has(id))
  const own = typeof file === 'string' && order.includes(file) ? file : areas[free[0] ?? -1]?.file
  return [own, free.filter((id) => areas[id]!.file === own)]
}

const asksIn = (asks: unknown): string[] =>
  asList(asks)
    .flatMap((ask) => (typeof ask === 'string' ? ask.trim() : []))
    .filter((ask) => ask !== '' && ask.length <= ASK_CHARS)
    .slice(0, MOST_ASKS)

/** Adds steps for omitted areas: after the other steps of their file, or else in the order of the files. */
function addPassedOver(steps: WalkStep[], { order, areas }: ShownDiffs, covered: ReadonlySet<number>): void {
  const placeOf = new Map(order.map((file, at) => [file, at]))
  for (const [id, { file, hunk }] of areas.entries()) {
    if (covered.has(id)) continue
    const last = steps.findLastIndex((step) => step.file === file)
    if (steps[last]?.extra) {
      steps[last].hunks.push(hunk)
      continue
    }
    const later = steps.findIndex((step) => placeOf.get(step.file)! > placeOf.get(file)!)
    const at = last >= 0 ? last + 1 : later >= 0 ? later : steps.length
    steps.splice(at, 0, { file, hunks: [hunk], text: '', extra: true })
  }
}
