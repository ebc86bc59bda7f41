import { AGENT_KINDS, canBeWoken } from '../../../common/agent-kinds.ts'
import { asList, asObject, asText, objectOrNone, textOrNone } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { AddedComment, Comment, CommentRequest, CommentTarget } from '../../../common/records/comments.ts'
import { RISK_KINDS } from '../../../common/risk-kinds.ts'
import { notifyComments } from '../../agents/runs/agents-host.ts'
import { toPrompt } from '../../comments/agent-texts.ts'
import { readComments, whenWritten } from '../../comments/comment-file.ts'
import { targetKind } from '../../comments/comment-rules.ts'
import * as store from '../../comments/comments.ts'
import { withNamedVideos } from '../../comments/named-files.ts'
import { answerText, isAsk } from '../../comments/question-rules.ts'
import type { AnalyzedSession } from '../../work/change/worktree-session.ts'
import { type Body, body, json, oneOf } from '../requests/http.ts'
import { type ChangeCall, type ChangeRouteGroup, NEXT } from '../requests/route.ts'

type Reply = readonly [data: unknown, status?: number]

const MAX_CHECKS = 20
/** The agents that Quillo can start a conversation with. */
const WAKEABLE = AGENT_KINDS.filter(canBeWoken)

const ROUTES = new Map<string, (call: ChangeCall, body: Body) => Reply | Promise<Reply>>([
  ['/api/comments', add],
  ['/api/comments/seen', markSeen],
  ['/api/comments/send', sendNow],
  ['/api/agent/start', start],
  ['/api/dispatch', dispatch],
])

/** Actions on a single comment, by the last part of the path. */
const ON_A_COMMENT: Record<string, (call: ChangeCall, id: string, body: Body) => Reply> = {
  dismiss,
  answer,
  reply,
}

/** Comments, and the agents that get them: `/api/comments`, `/api/agent/start`, `/api/prompt`, `/api/dispatch`. */
export const commentsRoutes: ChangeRouteGroup = async (call) => {
  const { request, response, url, change } = call
  const { pathname } = url
  const { method } = request
  const answerWith = ([data, status]: Reply) => json(response, data, status)
  if (pathname === '/api/prompt') {
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end(toPrompt(readComments(change.path)))
    return
  }
  if (pathname === '/api/comments' && method === 'GET') {
    return json(response, forPage(call, await withNamedVideos(readComments(change.path))))
  }
  const readInput = async () => {
    const read = await body(request)
    await whenWritten(change.path)
    return read
  }
  const route = ROUTES.get(pathname)
  if (route && method === 'POST') return answerWith(await route(call, await readInput()))
  const [, id, action] = /^\/api\/comments\/(\w+)(?:\/(dismiss|answer|reply))?$/.exec(pathname) ?? []
  if (id && (method === 'DELETE' || method === 'POST')) {
    const act = method === 'DELETE' ? remove : (ON_A_COMMENT[action ?? ''] ?? update)
    return answerWith(act(call, id, await readInput()))
  }
  return NEXT
}

const refuse = (error: string, status = 400): Reply => [{ error }, status]

const OK = { ok: true }

async function add(call: ChangeCall, input: Body): Promise<Reply> {
  const { context, change } = call
  const { id, path } = change
  const kind = oneOf(WAKEABLE, input.start)
  const isQueued = !!kind && context.startedIn(id) === kind
  if (kind && !isQueued && context.isBusy(id)) {
    return refuse('An agent is already running for this worktree. Send it when it finishes.', 409)
  }
  const comment = store.add(path, {
    text: asText(input.text),
    target: targetOf(input.target),
    to: kind ? `new:${kind}` : textOrNone(input.to),
    source: sourceOf(input.source),
    urgent: input.urgent === true || undefined,
  })
  context.usage.capture('comment sent', { from: 'code', on: targetKind(comment), comments: 1 })
  if (isQueued) {
    notifyComments(context, id)
    return [{ ...comment, queued: true } satisfies AddedComment]
  }
  if (kind) {
    const sent = await context.startConversation(change, kind)
    return 'error' in sent ? refuse(sent.error) : marked(call, find(path, comment.id) ?? comment)
  }
  if (comment.urgent) context.interrupt(id)
  context.sendSoon()
  return [comment]
}

/** In characters. Agents get the code with the comment, so of the lines of minified files, only the number is kept. */
const LONGEST_CODE = 2000

function targetOf(value: unknown): CommentTarget | undefined {
  const target = objectOrNone(value) as CommentTarget | undefined
  return target?.code && target.code.length > LONGEST_CODE ? { ...target, code: undefined } : target
}

/** Returns the valid members of a comment's source, or undefined for a plain comment or an invalid source. */
export function sourceOf(value: unknown): CommentRequest['source'] {
  const { kind, file, checks, key, headline, about } = asObject(value)
  if (kind === 'message') return { kind }
  if (kind === 'explain' && Array.isArray(checks)) {
    const texts = checks.filter((check) => typeof check === 'string')
    return { kind, file: textOrNone(file) ?? null, checks: texts.slice(0, MAX_CHECKS) }
  }
  const risk = oneOf(RISK_KINDS, about)
  if (kind === 'risk' && textOrNone(key) && risk) {
    const title = asText(headline).slice(0, 120)
    return { kind, key: String(key).slice(0, 64), headline: title, about: risk }
  }
  return undefined
}

function markSeen({ context, change }: ChangeCall, { ids }: Body): Reply {
  const seen = store.markSeen(change.path, Array.isArray(ids) ? ids : [])
  if (seen > 0) notifyComments(context, change.id)
  return [{ seen }]
}

/** Starts a conversation with the comments that are waiting. */
async function start({ context, change }: ChangeCall, input: Body): Promise<Reply> {
  const kind = oneOf(WAKEABLE, input.kind)
  if (!kind) return refuse(`Expected { kind: ${WAKEABLE.map((known) => `"${known}"`).join(' | ')} }.`)
  const sent = await context.startConversation(change, kind)
  if ('error' in sent) return refuse(sent.error, context.isBusy(change.id) ? 409 : 400)
  return [{ ...OK, ...sent }]
}

async function sendNow(call: ChangeCall): Promise<Reply> {
  const { context, change } = call
  const target = recipientOf(call)
  if (!target) return refuse('That agent session is no longer attached to this worktree.', 404)
  if (!canBeWoken(target.kind)) {
    return refuse(`${target.name} can't be resumed from outside; it gets the comments when it finishes its next step.`)
  }
  if (target.state === 'working') {
    return refuse(`${target.name} is working; it gets the comments as soon as it finishes this step.`, 409)
  }
  if (context.isBusy(change.id)) return refuse('An agent is already running for this worktree.', 409)
  const sent = await context.wake(change, target, 'sent now')
  if ('error' in sent) return refuse(sent.error)
  context.releaseSends(change.id)
  return [{ ...OK, ...sent }]
}

/** Returns the requested agent or, if it's no longer listed, the best one in the worktree. */
function recipientOf({ context, change, url }: ChangeCall): AgentSession | undefined {
  const asked = context.tracker.agentsIn(change.id).find(({ key }) => key === url.searchParams.get('to'))
  if (asked && context.isListed(asked)) return asked
  context.readdressGone(change)
  return context.bestRecipient(change) ?? asked
}

/** Runs the user's own agent command, for agents without hooks. */
function dispatch({ context, change }: ChangeCall): Reply {
  const command = context.agentCommand ?? change.written.agentCommand
  if (!command) {
    return refuse('No agent command configured. Start with --agent "claude -p" or set agentCommand in .quillmap.json.')
  }
  if (context.isBusy(change.id)) return refuse('The agent is already working on this session.', 409)
  context.runOwnCommand(change, command)
  return [OK]
}

/** Dismisses or restores a question. The user may have answered it in the agent, which Quillo can't detect. */
function dismiss(call: ChangeCall, id: string, { on }: Body): Reply {
  const { context, change } = call
  if (!findAsk(change, id)) return refuse('No such question.', 404)
  const comment = store.dismissAsk(change.path, id, on !== false)
  notifyComments(context, change.id)
  return marked(call, comment)
}

function answer(call: ChangeCall, id: string, input: Body): Reply {
  const { context, change } = call
  const ask = findAsk(change, id)
  if (!ask) return refuse('No such question.', 404)
  if (ask.source.answered || ask.turns?.some(({ by }) => by === 'you')) return refuse('Already answered.', 409)
  const answers = asList(input.answers).map(asText)
  if (!answerText(ask.source.questions, answers)) return refuse('Pick an answer first.')
  const comment = store.answer(change.path, id, answers)
  context.sendSoon()
  return marked(call, comment)
}

function reply(call: ChangeCall, id: string, input: Body): Reply {
  const text = textOrNone(input.text)?.trim()
  if (!text) return refuse('Write a reply first.')
  const comment = store.reply(call.change.path, id, { by: 'you', text })
  call.context.sendSoon()
  return marked(call, comment)
}

function remove({ context, change }: ChangeCall, id: string): Reply {
  store.remove(change.path, id)
  notifyComments(context, change.id)
  return [OK]
}

function update(call: ChangeCall, id: string, { status, seen, urgent }: Body): Reply {
  const { context, change } = call
  const comment = store.update(change.path, id, {
    status: status === 'open' || status === 'resolved' ? status : undefined,
    seen: seen === true,
    urgent: typeof urgent === 'boolean' ? urgent : undefined,
  })
  if (urgent === true) context.interrupt(change.id)
  return marked(call, comment)
}

const marked = (call: ChangeCall, comment: Comment): Reply => [forPage(call, [comment])[0]]

/** Omits `baseline`, which can be megabytes large. */
const forPage = ({ context }: ChangeCall, comments: readonly Comment[]): Comment[] =>
  context.withUnseen(comments).map((comment) => ({ ...comment, baseline: undefined }))

const find = (path: string, id: string) => readComments(path).find((comment) => comment.id === id)

const findAsk = ({ path }: AnalyzedSession, id: string) =>
  readComments(path)
    .filter(isAsk)
    .find((ask) => ask.id === id)
