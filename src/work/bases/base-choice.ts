import type { ReviewInfo } from '../../../common/records/reviews.ts'
import type { PrInfo } from '../../../common/records/work.ts'
import { plainName } from './base-finder.ts'

/** What a worktree is compared with, before git is asked where the two parted. */
export interface BaseChoice {
  /** Branches it may have left, the first of equals counts; none on the main branch, where only edits are work. */
  targets: readonly string[]
  /** Whether an unmerged branch that it sits on may be nearer. */
  refine: boolean
  /** The branch that a person or a pull request named. */
  named?: string
  /** Whether the work is shown as built on the branch named. */
  isParent?: boolean
}

export interface BaseSources {
  /** The person's own choice, which counts before everything else. */
  picked?: string
  review?: ReviewInfo
  pr: PrInfo | null
  onMain: boolean
  main: string
  /** Whether there is such a branch here. */
  exists(ref: string): boolean
}

/**
 * Chooses what a worktree is compared with, by whom we trust most. A branch that was deleted, or never fetched, counts for
 * nothing: compared with it, committed work would drop out of the list.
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

/** The branches shown for a choice; `parent` is the unmerged branch that the work was found to sit on. */
export function shownBranches({ named, isParent }: BaseChoice, main: string, parent?: string) {
  const name = named && plainName(named)
  return {
    stackedOn: parent ?? (isParent && name !== main ? name : undefined),
    target: parent ?? name ?? main,
  }
}
