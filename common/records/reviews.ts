/** Someone else's branch or pull request, checked out for review: what a work item tells of it. */
export interface ReviewInfo {
  /** The reference as the reviewer gave it. */
  input: string
  /** "PR #<number>" or the branch's name. */
  label: string
  title?: string
  branch?: string
  pr?: number
  /** The branch the pull request merges into. */
  baseRef?: string
}

type ReviewStage = 'fetching' | 'checking out' | 'analyzing'

/** A review checkout under way. */
export interface PendingReview {
  /** The reference as the reviewer gave it; while a review is refreshed, the label of its `ReviewInfo`. */
  label: string
  stage: ReviewStage
}

/** How a review checkout goes on; `label` is that of its `PendingReview`. */
export type ReviewEvent =
  | { state: 'progress'; label: string; stage: ReviewStage }
  | { state: 'ready'; label: string; session: string }
  /** `error` is "Cancelled" after a cancel. */
  | { state: 'failed'; label: string; error: string }
