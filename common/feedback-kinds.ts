/** What a note to the makers can be about, in the order in which the page offers them. */
export const FEEDBACK_KINDS = ['bug', 'idea', 'confusing', 'love'] as const

/** How long a note may be. */
export const MAX_FEEDBACK = 10_000
