import type { AddedComment, CommentRequest } from '../../../common/records/comments.ts'
import { currentChange, latestAgent } from '../../core/change/changes.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { toast } from '../../kit/toast.ts'
import { withdrawComment } from '../../review/talk/sending/comment-actions.ts'
import { upstairs } from '../upstairs.ts'

/** What the agent is being asked about: until the conversation is on the page it would be asked again. */
const underWay = new Set<string>()

const nameOf = (about: string) => `${currentChange()?.id} ${about}`

export const isBeingAsked = (about: string) => underWay.has(nameOf(about))

/**
 * Sends a prepared request to the agent that was seen last, else to whoever comes, and offers to take it back. `about`
 * names each thing that it asks for.
 */
export async function sendRequest(request: CommentRequest, about: readonly string[], failed: string): Promise<void> {
  const change = currentChange()!
  const names = about.map(nameOf)
  for (const name of names) underWay.add(name)
  const agent = latestAgent(change)
  const { ok, id } = await postJson<AddedComment>(`/api/comments${sessionQuery()}`, { to: agent?.key, ...request })
  if (ok) await upstairs.refreshComments(change.id)
  for (const name of names) underWay.delete(name)
  if (!ok) {
    toast(failed)
    return
  }
  const undo = { label: 'Undo', run: () => void withdrawComment(id!) }
  toast(agent ? `Sent to ${agent.name}` : 'Saved for the next agent here', undo)
}
