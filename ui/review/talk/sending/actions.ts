import type { AddedComment, Comment, CommentRequest, CommentTurn } from '../../../../common/records/comments.ts'
import { pageComments, sessionQuery } from '../../../core/engine/page-api.ts'
import { type PostReply, postJson, sendDelete } from '../../../core/engine/requests.ts'
import { redraw, redrawPane } from '../../../core/state/redraw.ts'
import { commentById, exportedPage, layoutState, pageState } from '../../../core/state/state.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { toast } from '../../../kit/toast.ts'
import { codeFileOf, selectedNode } from '../../model/selection.ts'
import { agentNameOf, isAsk } from '../../model/thread-state.ts'
import { upstairs } from '../../upstairs.ts'
import {
  agentByKey,
  newConversationToast,
  newKind,
  type Recipients,
  recipients,
  type StartKind,
  sendToNow,
} from './agents.ts'
import { questionAnswers } from './answers.ts'
import { confirmSendNow } from './confirm.ts'
import { composerBox, draftIn, dropSent, replyBox } from './drafts.ts'
import { begunAnswers, choice, keepAnswers, openParts, threadsState, underWay } from './state.ts'

interface Wish<T> {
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
async function ask<T extends object>(path: string, wish: Wish<T>): Promise<PostReply<T>> {
  const { body, failed, saved, done, change = pageState.cur } = wish
  const address = `/api/comments${path}?s=${encodeURIComponent(change!)}`
  const reply = exportedPage ? keepHere<T>(saved) : await postJson<T>(address, body, failed)
  if (reply.ok) done?.(reply, pageState.cur === change)
  else toast(reply.error!)
  await reload(change!)
  return reply
}

function keepHere<T>(change: Wish<T>['saved']): PostReply<T> {
  if (change) pageComments.save(change(structuredClone(pageState.comments)))
  return { ok: true, status: 200 } as PostReply<T>
}

async function reload(change: string): Promise<void> {
  // It draws all that shows comments, if these are others now.
  await upstairs.refreshComments(change)
  if (pageState.cur === change) redrawPane()
}

/** Keeps a box's text from being sent twice while the engine has it. */
async function once(box: string, send: () => Promise<unknown>): Promise<void> {
  if (underWay.boxes.has(box)) return
  underWay.boxes.add(box)
  await send()
  underWay.boxes.delete(box)
  redrawPane()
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
  if (!text) return
  const own = choice()
  const target = composerTarget()
  const to = addressOf(own.sendTo, recipients())
  const body: CommentRequest = { text, target, ...to, urgent: first || undefined }
  const wish: Wish<Pick<AddedComment, 'queued'>> = {
    body,
    failed: "Couldn't send it",
    saved: (comments) => [...comments, newComment(text, target)],
    done({ queued }, isOpen) {
      if (to.start) own.sendTo = ''
      const isSent = dropSent(box, text)
      if (!isOpen) return
      if (isSent && composerBox() === box) closeComposer()
      if (to.start) toast(newConversationToast(to.start, queued === true))
      else toast(first ? 'Sent · do this first' : 'Sent to the agent')
    },
  }
  await once(box, () => ask('', wish))
}

/** A new conversation is started for the comment, an agent gets it, or whoever comes. */
function addressOf(chosen: string, who: Recipients): Pick<CommentRequest, 'to' | 'start'> {
  const to = sendToNow(chosen, who)
  const start = newKind(to, who)
  return start ? { start } : { to: to || undefined }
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
  if (!text) return
  const turn: CommentTurn = { by: 'you', text, at: new Date().toISOString(), kind: 'message' }
  const wish: Wish<object> = {
    body: { text },
    failed: "Couldn't send the reply",
    saved: one(replying, (comment) => {
      comment.turns = [...(comment.turns ?? []), turn]
      comment.status = 'open'
      delete comment.delivered
    }),
    done() {
      if (dropSent(box, text) && threadsState.replying === replying) threadsState.replying = null
    },
  }
  await once(box, () => ask(`/${replying}/reply`, wish))
}

/** A message about the whole change. Gives whether the engine has it. */
export async function postAgentMessage(text: string, to: Pick<CommentRequest, 'to' | 'start'>): Promise<boolean> {
  const own = choice()
  const body: CommentRequest = { text, target: { label: 'This change' }, ...to, source: { kind: 'message' } }
  const wish: Wish<Pick<AddedComment, 'queued'>> = {
    body,
    failed: "Couldn't send the message",
    done({ queued }, isOpen) {
      if (!to.start) return
      own.agentTabTo = ''
      if (isOpen) toast(newConversationToast(to.start, queued === true))
    },
  }
  return (await ask('', wish)).ok
}

/** Resolves a comment, or opens it again. An agent's question is neither: opened, it would go to the agent itself. */
export async function setCommentStatus(id: string, status: Comment['status']): Promise<void> {
  const comment = commentById(id)
  if (!comment || isAsk(comment)) return
  const saved = one(id, (own) => {
    own.status = status
  })
  await ask(`/${id}`, { body: { status, seen: status === 'resolved' }, saved })
}

export async function deleteComment(id: string): Promise<void> {
  const { cur } = pageState
  if (exportedPage) keepHere((comments) => comments.filter((comment) => comment.id !== id))
  else await sendDelete(`/api/comments/${id}${sessionQuery()}`)
  await reload(cur!)
}

/** Takes back a comment just sent, unless an agent has it by now. */
export async function withdrawComment(id: string): Promise<void> {
  const comment = commentById(id)
  if (comment?.delivered) toast(`${comment.delivered.name} already has it`)
  else if (comment) await deleteComment(id)
}

/** Has the agent do it before all else, or in turn again. */
export async function toggleUrgent(id: string): Promise<void> {
  const comment = commentById(id)
  if (!comment) return
  const urgent = !comment.urgent
  const name = agentNameOf(comment, recipients().agents)
  const done = () => toast(urgent ? `Sent first · ${name} gets it before other comments` : 'No longer sent first')
  await ask(`/${id}`, { body: { urgent }, done })
}

/** The person has seen these answers. They stay unfolded, since they are being read. */
export async function markCommentsSeen(ids: readonly string[]): Promise<void> {
  const { cur } = pageState
  if (ids.length === 0 || exportedPage || cur === null) return
  for (const id of ids) openParts.threads.add(id)
  // Nobody asked for it, so nobody is told when it fails.
  await postJson(`/api/comments/seen${sessionQuery()}`, { ids })
  await upstairs.refreshComments(cur)
}

/** Answers an agent's question with what the person has chosen and written. */
export async function sendAnswer(id: string): Promise<void> {
  const comment = commentById(id)
  if (!comment || !isAsk(comment) || !reachesAgents()) return
  const answers = questionAnswers(comment.source, begunAnswers(id))
  if (!answers.every(Boolean)) return
  await once(id, async () => {
    const { cur } = pageState
    const { ok, status } = await postJson(`/api/comments/${id}/answer${sessionQuery()}`, { answers })
    if (ok) keepAnswers(id, undefined)
    else toast(status === 409 ? 'Already answered' : "Couldn't send the answer")
    await reload(cur!)
  })
}

/** The agent waits for its answer at the engine, which a saved page doesn't have. */
function reachesAgents(): boolean {
  if (exportedPage) toast('Answering a question needs the live app (quillmap up)')
  return !exportedPage
}

/** Puts a question away, or brings it back. */
export async function dismissQuestion(id: string, on: boolean, change = pageState.cur): Promise<void> {
  if (!reachesAgents()) return
  const done = (_: unknown, isOpen: boolean) => {
    keepAnswers(id, undefined)
    const undo = { label: 'Undo', run: () => void dismissQuestion(id, false, change) }
    if (on && isOpen) toast('Question dismissed', undo)
  }
  const failed = on ? "Couldn't dismiss the question" : "Couldn't bring the question back"
  await ask(`/${id}/dismiss`, { body: { on }, failed, done, change })
}

/** Has an agent begin a new conversation with what is waiting. */
export async function startNewConversation(kind: StartKind): Promise<void> {
  const { cur } = pageState
  const { error } = await postJson(`/api/agent/start${sessionQuery()}`, { kind }, "Couldn't start it")
  toast(error ?? newConversationToast(kind, false))
  await reload(cur!)
}

/** Sends an agent what waits for it, once the person has confirmed. */
export async function sendWaitingNow(key: string): Promise<void> {
  const agent = agentByKey(key, recipients())
  const { cur } = pageState
  if (!agent || underWay.sendingTo || !(await confirmSendNow(agent))) return
  underWay.sendingTo = key
  drawSending()
  const address = `/api/comments/send?s=${encodeURIComponent(cur!)}&to=${encodeURIComponent(key)}`
  const { error, count = 0 } = await postJson<{ count: number }>(address)
  underWay.sendingTo = ''
  toast(error ?? `Sent ${plural(count, 'comment')} to ${agent.name}`)
  drawSending()
  await reload(cur!)
}

/** The change's menu shows it too. */
function drawSending(): void {
  redrawPane()
  redraw('header')
}
