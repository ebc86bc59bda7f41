import type { AgentRule, Convention } from '../../../common/records/atlas.ts'
import { rulesFor } from '../habits/rule-match.ts'
import { variantCounts } from '../habits/variant-counts.ts'
import type { ConfigConcern } from '../rules/config.ts'

// A variant with at least this share of all uses is the convention.
const SETTLED = 0.7
// Makeshifts occur in any code, so fewer files show no habit.
const FEWEST_MAKESHIFTS = 3

/** Returns how the code of a commit handles each concern, with the written rules about it. */
export function conventionsOf(
  repo: string,
  commit: string,
  concerns: readonly ConfigConcern[],
  rules: readonly AgentRule[],
): Convention[] {
  const countsOf = variantCounts(repo, commit, concerns)
  return concerns.flatMap((concern): Convention[] => {
    const variants = countsOf(concern)
      .map(({ total, files }, at) => {
        const { id, label } = concern.variants[at]!
        return { id, label, count: total, files: files.length, examples: files.slice(0, 3).map(({ path }) => path) }
      })
      .filter(({ count }) => count > 0)
      .sort((a, b) => b.count - a.count)
    const [top] = variants
    if (!top || !isHabit(top, concern)) return []
    const { id, label } = concern
    const total = variants.reduce((sum, { count }) => sum + count, 0)
    const isSettled = top.count / total >= SETTLED
    return [
      {
        id,
        label,
        total,
        variants,
        established: isSettled ? top.label : null,
        mixed: !isSettled,
        rules: concern.variants.flatMap((variant) =>
          rulesFor(rules, variant, label).map((match) => ({ ...match, variant: variant.label })),
        ),
      },
    ]
  })
}

/** Whether the variant with the most uses is more than an exception. */
function isHabit({ id, count, files }: Convention['variants'][number], { variants }: ConfigConcern): boolean {
  const isMakeshift = variants.some((variant) => variant.id === id && variant.isMakeshift)
  return count > 1 && (!isMakeshift || files >= FEWEST_MAKESHIFTS)
}
