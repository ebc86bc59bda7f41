import type { AddedComment, Comment, CommentRequest, CommentTurn } from '../../../common/records/comments.ts'
import { pageComments, sessionQuery } from '../../core/page-api.ts'
import { ports } from '../../core/ports.ts'
import { renderAll } from '../../core/redraw.ts'
import { postJson, sendDelete } from '../../core/requests.ts'
import { exportedPage, layoutState, pageState } from '../../core/state.ts'
import { toast } from '../../kit/toast.ts'
import { codeFileOf, selectedNode } from '../model/selection.ts'
import { newConversationToast, newKind, recipients, sendToNow } from './agents.ts'
import { composerBox, draftIn, dropSent, replyBox } from './drafts.ts'
import { choice, threadsState, underWay } from './state.ts'

/**
 * What the person wants of the open change's comments. The engine does it; in a saved page it is done here. Either way
 * the comments are loaded again: nobody changes those on screen by hand.
 */
async function ask<T extends object>(
  path: string,
  body: object,
  { failed, saved }: { failed?: string; saved?: (comments: Comment[]) => Comment[] },
) {
  const { cur } = pageState
  const address = `/api/comments${path}${sessionQuery()}`
  const reply = exportedPage ? keepHere<T>(saved) : await postJson<T>(address, body, failed)
  if (reply.ok) await ports.shell.refreshComments(cur!)
  return { ...reply, isOpen: pageState.cur === cur }
}

function keepHere<T>(change?: (comments: Comment[]) => Comment[]) {
  if (change) pageComments.save(change(structuredClone(pageState.comments)))
  return { ok: true, status: 200 } as Awaited<ReturnType<typeof postJson<T>>>
}

/** Changes one comment of a saved page. */
const one = (id: string, change: (comment: Comment) => void) => (comments: Comment[]) => {
  for (const comment of comments) if (comment.id === id) change(comment)
  return comments
}

/** Sends what is in the composer. `first`: the agent is to do it before all else. */
export async function addComment(first: boolean): Promise<void> {
  const box = composerBox()
  const text = draftIn(box).trim()
  if (!text || underWay.boxes.has(box)) return
  const who = recipients()
  const own = choice()
  const to = sendToNow(own.sendTo, who)
  const start = newKind(to, who)
  const target = composerTarget()
  const wish: CommentRequest = {
    text,
    target,
    to: start ? undefined : to || undefined,
    start,
    urgent: first || undefined,
  }
  underWay.boxes.add(box)
  const reply = await ask<Pick<AddedComment, 'queued'>>('', wish, {
    failed: "Couldn't send it",
    saved: (all) => [...all, newComment(text, target)],
  })
  underWay.boxes.delete(box)
  if (!reply.ok) {
    toast(reply.error!)
    return
  }
  if (start) own.sendTo = ''
  const isSent = dropSent(box, text)
  if (!reply.isOpen) return
  if (isSent && composerBox() === box) closeComposer()
  renderAll()
  if (start) toast(newConversationToast(start, reply.queued === true))
  else toast(first ? 'Sent · do this first' : 'Sent to the agent')
}

/** Takes the composer away. What was written in it stays in its box. */
export function closeComposer(): void {
  layoutState.composing = false
  pageState.target = null
}

/** The place that the composer is on: a line, a file, a box of the map or the change. */
function composerTarget(): Comment['target'] {
  const node = selectedNode()
  const { target } = pageState
  return {
    nodeId: node?.id,
    label: node ? [node.sub, node.label].filter(Boolean).join(' · ') : 'This change',
    file: target?.file ?? (node && codeFileOf(node)),
    line: target?.line,
    endLine: target?.endLine,
    code: target?.code,
  }
}

function newComment(text: string, target: Comment['target']): Comment {
  const id = [...crypto.getRandomValues(new Uint8Array(3))].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  return { id, text, target, status: 'open', createdAt: new Date().toISOString() }
}

/** Sends the reply that the person has written. */
export async function sendReply(): Promise<void> {
  const { replying } = threadsState
  if (!replying) return
  const box = replyBox(replying)
  const text = draftIn(box).trim()
  if (!text || underWay.boxes.has(box)) return
  underWay.boxes.add(box)
  const turn: CommentTurn = { by: 'you', text, at: new Date().toISOString(), kind: 'message' }
  const reply = await ask(
    `/${replying}/reply`,
    { text },
    {
      failed: "Couldn't send the reply",
      saved: one(replying, (comment) => {
        comment.turns = [...(comment.turns ?? []), turn]
        comment.status = 'open'
        delete comment.delivered
      }),
    },
  )
  underWay.boxes.delete(box)
  if (!reply.ok) {
    toast(reply.error!)
    return
  }
  if (dropSent(box, text) && threadsState.replying === replying) threadsState.replying = null
  if (reply.isOpen) renderAll()
}

/** Resolves a comment, or opens it again. */
export async function setCommentStatus(id: string, status: Comment['status']): Promise<void> {
  const saved = one(id, (comment) => (comment.status = status))
  const { isOpen } = await ask(`/${id}`, { status, seen: status === 'resolved' }, { saved })
  if (isOpen) renderAll()
}

export async function deleteComment(id: string): Promise<void> {
  const { cur } = pageState
  if (exportedPage) keepHere((all) => all.filter((comment) => comment.id !== id))
  else await sendDelete(`/api/comments/${id}${sessionQuery()}`)
  await ports.shell.refreshComments(cur!)
  if (pageState.cur === cur) renderAll()
}
