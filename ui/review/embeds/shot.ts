import type { Comment, CommentTurn, Image } from '../../../common/records/comments.ts'
import { agentName } from '../../core/change/change-words.ts'
import { aroundNow } from '../model/around.ts'
import { agentNameOf } from '../model/thread-state.ts'

/** A picture or video, with the reply that it belongs to. */
export interface Shot {
  img: Image
  c: Comment
  t: CommentTurn
}

export const labelOf = ({ caption, name }: Image) => caption || name

export function shownBy({ c, t }: Shot): string {
  return t.by === 'you' ? 'You' : t.name || agentName() || agentNameOf(c, aroundNow().agents)
}
