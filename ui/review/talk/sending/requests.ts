import type { Comment } from '../../../../common/records/comments.ts'
import { pageComments } from '../../../core/engine/page-api.ts'
import { type PostReply, postJson } from '../../../core/engine/requests.ts'
import { redrawPane } from '../../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../../core/state/state.ts'
import { toast } from '../../../kit/toast.ts'
import { upstairs } from '../../upstairs.ts'
import { underWay } from './state.ts'

/** Something that the engine is to do about a change's comments. */
export interface Wish<T> {
  body: object
  /** What the person is told where the engine doesn't say what is wrong. */
  failed?: string
  /** The same in a saved page, which has no engine. Without it nothing happens there. */
  saved?(comments: Comment[]): Comment[]
  /** It is done, and not drawn yet. `isOpen`: the person still looks at the change that it was about. */
  done?(reply: PostReply<T>, isOpen: boolean): void
  /** The change that it is about, if not the open one. */
  change?: string | null
}

/**
 * Asks the engine for something about a change's comments, and tells the person when that fails. Either way they are
 * loaded again: nobody changes those on screen by hand.
 */
export async function askEngine<T extends object>(path: string, wish: Wish<T>): Promise<PostReply<T>> {
  const { body, failed, saved, done, change = pageState.openId } = wish
  const address = `/api/comments${path}?s=${encodeURIComponent(change!)}`
  const reply = exportedPage ? keepHere<T>(saved) : await postJson<T>(address, body, failed)
  if (reply.ok) done?.(reply, pageState.openId === change)
  else toast(reply.error!)
  await reloadComments(change!)
  return reply
}

/** Changes the comments of a saved page. */
export function keepHere<T>(change: Wish<T>['saved']): PostReply<T> {
  if (change) pageComments.save(change(structuredClone(pageState.comments)))
  return { ok: true, status: 200 } as PostReply<T>
}

/** Shows a change's comments as the engine has them now. */
export async function reloadComments(changeId: string): Promise<void> {
  // It draws all that shows comments, if these are others now.
  await upstairs.refreshComments(changeId)
  if (pageState.openId === changeId) redrawPane()
}

/** Keeps a box's text from being sent twice while the engine has it. */
export async function sendOnce(box: string, send: () => Promise<unknown>): Promise<void> {
  if (underWay.boxes.has(box)) return
  underWay.boxes.add(box)
  await send()
  underWay.boxes.delete(box)
  redrawPane()
}

/** Changes one comment of a saved page. */
export const changeOne = (id: string, change: (comment: Comment) => void) => (comments: Comment[]) => {
  for (const comment of comments) if (comment.id === id) change(comment)
  return comments
}
