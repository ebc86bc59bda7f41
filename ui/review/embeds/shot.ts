import type { Comment, CommentTurn, Image } from '../../../common/records/comments.ts'
import { agentName } from '../../core/change/change-words.ts'
import { aroundNow } from '../model/around.ts'
import { agentNameOf } from '../model/thread-state.ts'

/** A picture or recording, with the turn that it came with. */
export interface Shot {
  img: Image
  c: Comment
  t: CommentTurn
}

export const labelOf = ({ caption, name }: Image) => caption || name

/** Who showed it. */
export function shownBy({ c, t }: Shot): string {
  return t.by === 'you' ? 'You' : t.name || agentName() || agentNameOf(c, aroundNow().agents)
}
