import type { AddedComment, CommentRequest } from '../../../common/records/comments.ts'
import { currentChange, latestAgent } from '../../core/change/changes.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { toast } from '../../kit/toast.ts'
import { withdrawComment } from '../../review/talk/sending/comment-actions.ts'
import { upstairs } from '../upstairs.ts'

/** Subjects of requests that aren't on the page yet, so that they aren't sent twice. */
const underWay = new Set<string>()

const nameOf = (about: string) => `${currentChange()?.id} ${about}`

export const isBeingAsked = (about: string) => underWay.has(nameOf(about))

/**
 * Sends a request to the most recently seen agent, or saves it for the next one, and offers to undo it. `about` has a
 * key for each subject, which `isBeingAsked` checks.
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
