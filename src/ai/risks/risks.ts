import { once } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Risk, RiskSet } from '../../../common/records/risks.ts'
import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { notShipped } from '../files/shipped.ts'
import type { ModelSettings } from '../models/model-settings.ts'
import { walkPlan } from '../walks/walk-plan.ts'
import { searchCode } from './code/code-search.ts'
import { type RiskOptions, riskModelOf, walkRisks } from './walk-risks.ts'

const PARTS_AT_ONCE = 3

/** Returns the risks of all parts of a change, or null while the plan or the risks of a part are missing. */
export async function changeRisks(options: RiskOptions): Promise<RiskSet | null> {
  const { worktree, analysis, settings } = options
  // The parts share the context and the cached code.
  const shared = { ...options, context: once(options.context) }
  const code = searchCode(worktree)
  const plan = await walkPlan(shared)
  if (!plan) return null
  if (plan === 'small') {
    const whole = await walkRisks(shared, code)
    return whole && setOf([whole], whole.risks, settings)
  }
  const parts = heaviestFirst(
    analysis,
    plan.parts.map((part, nth) => ({ part, nth })).filter(({ part }) => !part.files.every(notShipped)),
  )
  const written: { nth: number; set: RiskSet }[] = []
  for (let at = 0; at < parts.length; at += PARTS_AT_ONCE) {
    const review = async ({ part, nth }: (typeof parts)[number]) => ({
      nth,
      set: await walkRisks({ ...shared, part }, code),
    })
    for (const { nth, set } of await Promise.all(parts.slice(at, at + PARTS_AT_ONCE).map(review))) {
      if (!set) return null
      written.push({ nth, set })
    }
  }
  written.sort((a, b) => a.nth - b.nth)
  const risks = written.flatMap(({ nth, set }) => set.risks.map((risk) => ({ ...risk, part: nth })))
  return setOf(
    written.map(({ set }) => set),
    risks,
    settings,
  )
}

/** Sorts parts by their entry points, writes, and unchanged files that break. */
function heaviestFirst<P extends { part: WalkPart }>({ entries, ops, impacted }: Analysis, parts: readonly P[]): P[] {
  const weigh = ({ part: { files } }: P) => {
    const own = new Set(files)
    const writes = ops.filter(({ kind, file }) => kind !== 'read' && own.has(file))
    const broken = impacted.filter(({ uses, impact }) => impact.kind === 'breaks' && own.has(uses))
    return 3 * entries.filter(({ file }) => own.has(file)).length + 2 * writes.length + 3 * broken.length
  }
  const weights = new Map(parts.map((part) => [part, weigh(part)]))
  return parts.toSorted((a, b) => weights.get(b)! - weights.get(a)!)
}

function setOf(sets: readonly RiskSet[], risks: readonly Risk[], settings: ModelSettings): RiskSet {
  const merged = withoutRepeats(risks)
  return {
    risks: [...merged.filter(({ tier }) => tier === 'must'), ...merged.filter(({ tier }) => tier === 'check')],
    model: sets[0]?.model ?? riskModelOf(settings),
    at: Math.max(0, ...sets.map(({ at }) => at)),
    ...(sets.some(({ unsettled }) => unsettled) && { unsettled: true as const }),
  }
}

/** Removes duplicates. A "must" with the same headline as one in another part becomes a further place of that one. */
function withoutRepeats(risks: readonly Risk[]): Risk[] {
  const kept = new Map<string, Risk>()
  const headline = (risk: Risk) => risk.headline.replaceAll('`', '').trim().toLowerCase()
  for (const risk of risks) {
    if (kept.has(risk.key)) continue
    const { tier, kind, file, hunks, state } = risk
    const same =
      tier === 'must' &&
      [...kept.values()].find(
        (earlier) =>
          earlier.tier === 'must' &&
          earlier.kind === kind &&
          // An open risk must not be hidden behind a fixed one.
          (earlier.state === 'fixed') === (state === 'fixed') &&
          headline(earlier) === headline(risk) &&
          // In the same place, two risks are different even if they have the same headline.
          ![earlier, ...(earlier.also ?? [])].some(
            (place) => place.file === file && place.hunks.join() === hunks.join(),
          ),
      )
    if (same) same.also = [...(same.also ?? []), { file, hunks }]
    else kept.set(risk.key, { ...risk })
  }
  return [...kept.values()]
}
