/** The hosted AI's model for summaries, walkthroughs and explanations, until the account backend names another. */
export const DEFAULT_MODEL = 'anthropic/claude-haiku-5.5'

/** Its model for the lines about single files: many short answers, written again whenever the code moves. */
export const DEFAULT_FILE_MODEL = 'deepseek/deepseek-v4.1-flash'
