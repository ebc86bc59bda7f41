import { engineUrl } from '../../../common/engine-api.ts'
import type { CommentRequest } from '../../../common/records/comments.ts'
import { currentChange, defaultAgent } from '../../core/change/changes.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { toast } from '../../kit/toast.ts'
import { withdrawComment } from '../../review/talk/sending/comment-actions.ts'
import { higherLayers } from '../higher-layers.ts'

/** Subjects of requests that aren't on the page yet, so that they aren't sent twice. */
const inProgress = new Set<string>()

const nameOf = (about: string) => `${currentChange()?.id} ${about}`

export const isBeingAsked = (about: string) => inProgress.has(nameOf(about))

/**
 * Sends a request to the most recently seen agent, or saves it for the next one, and offers to undo it. `about` has a
 * key for each subject, which `isBeingAsked` checks.
 */
export async function sendRequest(request: CommentRequest, about: readonly string[], failed: string): Promise<void> {
  const change = currentChange()!
  const names = about.map(nameOf)
  for (const name of names) inProgress.add(name)
  const agent = defaultAgent(change)
  const body = { to: agent?.key, ...request }
  const { ok, id, error } = await postJson(engineUrl('POST /api/comments', openChange()), body, failed)
  if (ok) await higherLayers.refreshComments(change.id)
  for (const name of names) inProgress.delete(name)
  if (!ok) {
    toast(error!)
    return
  }
  const undo = { label: 'Undo', run: () => void withdrawComment(id!) }
  toast(agent ? `Sent to ${agent.name}` : 'Saved for the next agent here', undo)
}
