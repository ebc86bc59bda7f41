import type { ReviewInfo } from '../../common/records/reviews.ts'

/** What a worktree is a review of; nothing when it is no review checkout. */
export function readReview(_worktree: string): ReviewInfo | undefined {
  return undefined
}
