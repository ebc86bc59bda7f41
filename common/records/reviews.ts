/** A branch or pull request that was checked out for review. */
export interface ReviewInfo {
  /** The branch or pull request as the user entered it. */
  input: string
  /** "PR #<number>" or the branch's name. */
  label: string
  title?: string
  branch?: string
  pr?: number
  /** The target branch of the pull request. */
  baseRef?: string
}

type ReviewStage = 'fetching' | 'checking out' | 'analyzing'

export interface PendingReview {
  /**
   * The branch or pull request as the user entered it, or the label of the `ReviewInfo` if the review is being updated.
   */
  label: string
  stage: ReviewStage
}

/** The progress of a review checkout. `label` is that of its `PendingReview`. */
export type ReviewEvent =
  | { state: 'progress'; label: string; stage: ReviewStage }
  | { state: 'ready'; label: string; session: string }
  /** `error` is "Cancelled" if the user has canceled it. */
  | { state: 'failed'; label: string; error: string }
