import { engineUrl } from '../../../../common/engine-api.ts'
import { isAsk } from '../../../../common/is-ask.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import { openChange } from '../../../core/engine/page-api.ts'
import { sendDelete } from '../../../core/engine/requests.ts'
import { saveMarks } from '../../../core/engine/save-marks.ts'
import { commentById, exportedPage, pageState } from '../../../core/state/state.ts'
import { toast } from '../../../kit/toast.ts'
import { higherLayers } from '../../higher-layers.ts'
import { agentNameOf } from '../../model/thread-state.ts'
import { recipients } from './agents.ts'
import { askEngine, changeOne, keepHere, reloadComments } from './requests.ts'
import { openParts } from './state.ts'

/**
 * Resolves or reopens a comment. Ignores questions of agents, because reopening one would send it to the agent itself.
 */
export async function setCommentStatus(id: string, status: Comment['status']): Promise<void> {
  const comment = commentById(id)
  if (!comment || isAsk(comment)) return
  const saved = changeOne(id, (own) => {
    own.status = status
  })
  await askEngine('POST /api/comments/:id', { id, body: { status, seen: status === 'resolved' }, saved })
}

export async function deleteComment(id: string): Promise<void> {
  const { openId } = pageState
  if (exportedPage) keepHere((comments) => comments.filter((comment) => comment.id !== id))
  else {
    const { error } = await sendDelete(
      engineUrl('DELETE /api/comments/:id', { ...openChange(), id }),
      "Couldn't delete the comment",
    )
    if (error) toast(error)
  }
  await reloadComments(openId!)
}

/** Deletes a comment that was just sent, unless an agent already has it. */
export async function withdrawComment(id: string): Promise<void> {
  const comment = commentById(id)
  if (comment?.delivered) toast(`${comment.delivered.name} already has it`)
  else if (comment) await deleteComment(id)
}

/** Makes the agent get a comment before all others, or in turn again. */
export async function toggleUrgent(id: string): Promise<void> {
  const comment = commentById(id)
  if (!comment) return
  const urgent = !comment.urgent
  const name = agentNameOf(comment, recipients().agents)
  const done = () => toast(urgent ? `Sent first · ${name} gets it before other comments` : 'No longer sent first')
  await askEngine('POST /api/comments/:id', { id, body: { urgent }, done })
}

/** Marks answers as read. Their comments stay open, because the user is reading them. */
export async function markCommentsSeen(ids: readonly string[]): Promise<void> {
  const { openId } = pageState
  if (ids.length === 0 || exportedPage || openId === null) return
  for (const id of ids) openParts.threads.add(id)
  await saveMarks(engineUrl('POST /api/comments/seen', openChange()), { ids }, { changeId: openId })
  await higherLayers.refreshComments(openId)
}
