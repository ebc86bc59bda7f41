import type { Comment, CommentTurn } from './records/comments.ts'

export function lastAgentTurn({ turns }: Comment): CommentTurn | undefined {
  return turns?.findLast((turn) => turn.by === 'agent')
}
