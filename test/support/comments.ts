import type { Comment, Delivery } from '../../common/records/comments.ts'
import { newComment } from '../../src/comments/comment-rules.ts'
import { newAsk } from '../../src/comments/question-rules.ts'

/** Returns the time this many seconds after the comments were written. */
export const at = (second: number) => new Date(Date.UTC(2024, 0, 1, 0, 0, second)).toISOString()
export const delivered = (to: string, second = 1): Delivery => ({
  to,
  name: 'Claude Code',
  at: at(second),
  via: 'sent now',
})
export const comment = (id: string, more: Partial<Comment> = {}): Comment => ({
  ...newComment(id, { text: id }, at(0)),
  ...more,
})

/** Creates a question that Codex asked with its own tool. */
export const codexAsk = (id: string) =>
  newAsk(id, { questions: [{ text: 'Which?', options: [] }], via: 'codex', callId: `call-${id}`, to: 'codex:1' }, at(0))
