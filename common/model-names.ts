/** The hosted AI's default model for summaries, walkthroughs and explanations. The account backend can override it. */
export const DEFAULT_MODEL = 'anthropic/claude-haiku-5.5'

/** The default model for lines about single files: a small one, since there are many, and each edit outdates some. */
export const DEFAULT_FILE_MODEL = 'deepseek/deepseek-v4.1-flash'

/** Whether feedback may contain this name. Local servers may name a model by its path or address, which are private. */
export const isPublicModelName = (name: string): boolean =>
  /^(?!https?:|localhost\b|\d{1,3}\.\d{1,3}\.)[\w.:@-]{1,60}(?:\/[\w.:@-]{1,60})?$/i.test(name)
