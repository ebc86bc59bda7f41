/** What a note to the makers can be about, in the order in which the page offers them. */
export const FEEDBACK_KINDS = ['bug', 'idea', 'confusing', 'love'] as const
