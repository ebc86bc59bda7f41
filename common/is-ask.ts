import type { AskSource, Comment } from './records/comments.ts'

/** An agent's question to the user, which is stored as a comment. */
export type Ask = Comment & { source: AskSource }

export const isAsk = (comment: Comment): comment is Ask => comment.source?.kind === 'ask'
