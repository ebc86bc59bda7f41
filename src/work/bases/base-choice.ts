import type { ReviewInfo } from '../../../common/records/reviews.ts'
import type { PrInfo } from '../../../common/records/work.ts'
import { plainName } from './base-finder.ts'

/** The branches to compare a worktree with. Git then finds the merge base. */
export interface BaseChoice {
  /** If several are equally close, the first one wins. Empty on the main branch, where only uncommitted edits count. */
  targets: readonly string[]
  /** Whether an unmerged parent branch may be a closer base. */
  refine: boolean
  /** The ref named by the user or by a pull request. */
  named?: string
  /** Whether the change is shown as stacked on `named`. */
  isParent?: boolean
}

export interface BaseSources {
  /** The user's own choice, which overrides all others. */
  picked?: string
  review?: ReviewInfo
  pr: PrInfo | null
  onMain: boolean
  main: string
  exists(ref: string): boolean
}

/**
 * Chooses the branches to compare a worktree with. Ignores branches that were deleted or never fetched: without a merge
 * base, committed work would disappear from the list.
 */
export function chooseBase({ picked, review, pr, onMain, main, exists }: BaseSources): BaseChoice {
  if (picked && exists(picked)) return { targets: [picked], refine: false, named: picked, isParent: true }
  if (onMain) return { targets: [], refine: false }
  if (review?.baseRef && exists(`origin/${review.baseRef}`)) {
    const named = `origin/${review.baseRef}`
    return { targets: [named], refine: false, named }
  }
  if (pr?.state === 'OPEN' && pr.base && pr.base !== main && exists(`origin/${pr.base}`)) {
    const named = `origin/${pr.base}`
    return { targets: [named], refine: false, named, isParent: true }
  }
  return { targets: [main, `origin/${main}`], refine: true }
}

/** Returns the branches to show. `parent` is the unmerged branch that the change was found to be stacked on. */
export function shownBranches({ named, isParent }: BaseChoice, main: string, parent?: string) {
  const name = named && plainName(named)
  return {
    stackedOn: parent ?? (isParent && name !== main ? name : undefined),
    target: parent ?? name ?? main,
  }
}
