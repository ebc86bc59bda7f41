/** The categories of feedback, in the order in which the page lists them. */
export const FEEDBACK_KINDS = ['bug', 'idea', 'confusing', 'love'] as const

/** The maximum length in characters. */
export const MAX_FEEDBACK = 10_000
