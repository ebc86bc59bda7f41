import type { Comment, CommentTurn } from './records/comments.ts'

/** What an agent last said in a conversation. */
export function lastAgentTurn({ turns }: Comment): CommentTurn | undefined {
  return turns?.findLast((turn) => turn.by === 'agent')
}
