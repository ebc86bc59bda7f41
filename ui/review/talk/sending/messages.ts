import type { Comment, CommentRequest, CommentTurn } from '../../../../common/records/comments.ts'
import { layoutState, pageState } from '../../../core/state/state.ts'
import { toast } from '../../../kit/toast.ts'
import { codeFileOf, selectedNode } from '../../model/selection.ts'
import { newConversationToast, newKind, type Recipients, recipients, sendToNow, sentToast } from './agents.ts'
import { composerBox, draftIn, dropSent, replyBox } from './drafts.ts'
import { askEngine, changeOne, sendOnce, type Wish } from './requests.ts'
import { choice, threadsState } from './state.ts'

/** Sends the composer's text. With `first`, the agent gets it before all other comments. */
export async function addComment(first: boolean): Promise<void> {
  const box = composerBox()
  const text = draftIn(box).trim()
  if (!text) return
  const own = choice()
  const target = composerTarget()
  const who = recipients()
  const to = addressOf(own.sendTo, who)
  const body: CommentRequest = { text, target, ...to, urgent: first || undefined }
  const wish: Wish<'POST /api/comments'> = {
    body,
    failed: "Couldn't send it",
    saved: (comments) => [...comments, newComment(text, target)],
    done({ queued }, isOpen) {
      if (to.start) own.sendTo = ''
      const isSent = dropSent(box, text)
      if (!isOpen) return
      if (isSent && composerBox() === box) closeComposer()
      if (to.start) toast(newConversationToast(to.start, queued === true))
      else toast(sentToast(who, first))
    },
  }
  await sendOnce(box, () => askEngine('POST /api/comments', wish))
}

/** Returns the agent to start or to send to, or neither if the next agent may get the comment. */
function addressOf(chosen: string, who: Recipients): Pick<CommentRequest, 'to' | 'start'> {
  const to = sendToNow(chosen, who)
  const start = newKind(to, who)
  return start ? { start } : { to: to || undefined }
}

/** Closes the composer without redrawing the pane. Its text is kept. */
export function closeComposer(): void {
  layoutState.composing = false
  pageState.target = null
}

/** Returns what the comment is about: a line, a file, a box of the map or the change. */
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

export async function sendReply(): Promise<void> {
  const { replying } = threadsState
  if (!replying) return
  const box = replyBox(replying)
  const text = draftIn(box).trim()
  if (!text) return
  const turn: CommentTurn = { by: 'you', text, at: new Date().toISOString(), kind: 'message' }
  const wish: Wish<'POST /api/comments/:id/reply'> = {
    id: replying,
    body: { text },
    failed: "Couldn't send the reply",
    saved: changeOne(replying, (comment) => {
      comment.turns = [...(comment.turns ?? []), turn]
      comment.status = 'open'
      delete comment.delivered
    }),
    done() {
      if (dropSent(box, text) && threadsState.replying === replying) threadsState.replying = null
    },
  }
  await sendOnce(box, () => askEngine('POST /api/comments/:id/reply', wish))
}

/** Sends a message about the whole change. Returns whether the engine has accepted it. */
export async function postAgentMessage(text: string, to: Pick<CommentRequest, 'to' | 'start'>): Promise<boolean> {
  const own = choice()
  const body: CommentRequest = { text, target: { label: 'This change' }, ...to, source: { kind: 'message' } }
  const wish: Wish<'POST /api/comments'> = {
    body,
    failed: "Couldn't send the message",
    done({ queued }, isOpen) {
      if (!to.start) return
      own.agentTabTo = ''
      if (isOpen) toast(newConversationToast(to.start, queued === true))
    },
  }
  return (await askEngine('POST /api/comments', wish)).ok
}
