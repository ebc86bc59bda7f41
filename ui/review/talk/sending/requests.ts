import { type Address, type BodyOf, type EngineUrl, engineUrl, type ReplyOf } from '../../../../common/engine-api.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import { pageComments } from '../../../core/engine/page-api.ts'
import { type PostReply, postJson } from '../../../core/engine/requests.ts'
import { redrawPane } from '../../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../../core/state/state.ts'
import { toast } from '../../../kit/toast.ts'
import { higherLayers } from '../../higher-layers.ts'
import { inProgress } from './state.ts'

type CommentAddress = Extract<Address, `POST /api/comments${'' | '/:id'}${string}`>

/** A request that changes the comments of a change. */
export interface Wish<A extends Address> {
  /** The comment that the address names. */
  id?: string
  body: BodyOf<A>
  /** The error message if the engine doesn't return one. */
  failed?: string
  /** Does the same in an exported page, which has no engine. Without it, nothing happens there. */
  saved?(comments: Comment[]): Comment[]
  /** Called after a success, before the page is redrawn. `isOpen` is whether the user still has the change open. */
  done?(reply: PostReply<ReplyOf<A>>, isOpen: boolean): void
  /** The change's id, if it isn't the open one. */
  change?: string | null
}

/**
 * Sends a request about comments, and shows its error. In any case, the comments are reloaded instead of being changed
 * on the page.
 */
export async function askEngine<A extends CommentAddress>(address: A, wish: Wish<A>): Promise<PostReply<ReplyOf<A>>> {
  const { id, body, failed, saved, done, change = pageState.openId } = wish
  const url = engineUrl(address as 'POST /api/comments/:id', { s: change!, id: id ?? '' }) as string as EngineUrl<A>
  const reply = exportedPage ? keepHere<ReplyOf<A>>(saved) : await postJson(url, body, failed)
  if (reply.ok) done?.(reply, pageState.openId === change)
  else toast(reply.error!)
  const reloaded = reloadComments(change!)
  // After an error, the user can send the text again immediately.
  if (reply.ok) await reloaded
  return reply
}

/** Changes the comments of an exported page. */
export function keepHere<T>(change: Wish<Address>['saved']): PostReply<T> {
  if (change) pageComments.save(change(structuredClone(pageState.comments)))
  return { ok: true, status: 200 } as PostReply<T>
}

export async function reloadComments(changeId: string): Promise<void> {
  // Redraws everything that shows comments, but only if they have changed.
  await higherLayers.refreshComments(changeId)
  if (pageState.openId === changeId) redrawPane()
}

/** Prevents a text from being sent twice while the request is running. */
export async function sendOnce(box: string, send: () => Promise<unknown>): Promise<void> {
  if (inProgress.boxes.has(box)) return
  inProgress.boxes.add(box)
  // Disables the button.
  redrawPane()
  await send()
  inProgress.boxes.delete(box)
  redrawPane()
}

/** Changes one comment of an exported page. */
export const changeOne = (id: string, change: (comment: Comment) => void) => (comments: Comment[]) => {
  for (const comment of comments) if (comment.id === id) change(comment)
  return comments
}
