import { AGENT_KINDS, canBeWoken } from '../../../common/agent-kinds.ts'
import { asList, asObject, asText, objectOrNone, textOrNone } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { AddedComment, Comment, CommentRequest, CommentTarget } from '../../../common/records/comments.ts'
import { RISK_KINDS } from '../../../common/risk-kinds.ts'
import { tellComments } from '../../agents/runs/agents-host.ts'
import { toPrompt } from '../../comments/agent-texts.ts'
import { readComments, whenWritten } from '../../comments/comment-file.ts'
import { placeOf } from '../../comments/comment-rules.ts'
import * as store from '../../comments/comments.ts'
import { withNamedVideos } from '../../comments/named-files.ts'
import { answerText, isAsk } from '../../comments/question-rules.ts'
import type { AnalyzedSession } from '../../work/session/worktree-session.ts'
import { type Body, body, json, oneOf } from '../requests/http.ts'
import { type ChangeCall, type ChangeRouteGroup, NEXT } from '../requests/route.ts'

/** The answer's data with its status. */
type Reply = readonly [data: unknown, status?: number]

const MAX_CHECKS = 20
/** Those that a conversation can be started with. */
const WAKEABLE = AGENT_KINDS.filter(canBeWoken)

const ROUTES = new Map<string, (call: ChangeCall, body: Body) => Reply | Promise<Reply>>([
  ['/api/comments', add],
  ['/api/comments/seen', markSeen],
  ['/api/comments/send', sendNow],
  ['/api/agent/start', start],
  ['/api/dispatch', dispatch],
])

/** What is done to one comment, by the end of its address. */
const ON_A_COMMENT: Record<string, (call: ChangeCall, id: string, body: Body) => Reply> = {
  dismiss,
  answer,
  reply,
}

/** Review comments, and the agents that get them: `/api/comments`, `/api/agent/start`, `/api/prompt`, `/api/dispatch`. */
export const commentsRoutes: ChangeRouteGroup = async (call) => {
  const { request, response, url, session } = call
  const { pathname } = url
  const { method } = request
  const answerWith = ([data, status]: Reply) => json(response, data, status)
  if (pathname === '/api/prompt') {
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end(toPrompt(readComments(session.path)))
    return
  }
  if (pathname === '/api/comments' && method === 'GET') {
    return json(response, forPage(call, await withNamedVideos(readComments(session.path))))
  }
  const wish = async () => {
    const read = await body(request)
    await whenWritten(session.path)
    return read
  }
  const route = ROUTES.get(pathname)
  if (route && method === 'POST') return answerWith(await route(call, await wish()))
  const [, id, action] = /^\/api\/comments\/(\w+)(?:\/(dismiss|answer|reply))?$/.exec(pathname) ?? []
  if (id && (method === 'DELETE' || method === 'POST')) {
    const act = method === 'DELETE' ? remove : (ON_A_COMMENT[action ?? ''] ?? update)
    return answerWith(act(call, id, await wish()))
  }
  return NEXT
}

const refuse = (error: string, status = 400): Reply => [{ error }, status]

const OK = { ok: true }

async function add(call: ChangeCall, wish: Body): Promise<Reply> {
  const { context, session } = call
  const { id, path } = session
  const kind = oneOf(WAKEABLE, wish.start)
  const isQueued = !!kind && context.startedIn(id) === kind
  if (kind && !isQueued && context.isOccupied(id)) {
    return refuse('An agent is already running for this worktree. Send it when it finishes.', 409)
  }
  const comment = store.add(path, {
    text: asText(wish.text),
    target: objectOrNone(wish.target) as CommentTarget | undefined,
    to: kind ? `new:${kind}` : textOrNone(wish.to),
    source: sourceOf(wish.source),
    urgent: wish.urgent === true || undefined,
  })
  context.usage.capture('comment sent', { from: 'code', on: placeOf(comment), comments: 1 })
  if (isQueued) {
    tellComments(context, id)
    return [{ ...comment, queued: true } satisfies AddedComment]
  }
  if (kind) {
    const sent = await context.startNew(session, kind)
    return 'error' in sent ? refuse(sent.error) : marked(call, find(path, comment.id) ?? comment)
  }
  if (comment.urgent) context.hurry(id)
  context.sendSoon()
  return [comment]
}

/** Where a comment came from; undefined for a plain one, and for what the page wouldn't send. */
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

function markSeen({ context, session }: ChangeCall, { ids }: Body): Reply {
  const seen = store.markSeen(session.path, Array.isArray(ids) ? ids : [])
  if (seen > 0) tellComments(context, session.id)
  return [{ seen }]
}

/** For what waits already. */
async function start({ context, session }: ChangeCall, wish: Body): Promise<Reply> {
  const kind = oneOf(WAKEABLE, wish.kind)
  if (!kind) return refuse(`Expected { kind: ${WAKEABLE.map((known) => `"${known}"`).join(' | ')} }.`)
  const sent = await context.startNew(session, kind)
  if ('error' in sent) return refuse(sent.error, context.isOccupied(session.id) ? 409 : 400)
  return [{ ...OK, ...sent }]
}

async function sendNow(call: ChangeCall): Promise<Reply> {
  const { context, session } = call
  const target = recipientOf(call)
  if (!target) return refuse('That agent session is no longer attached to this worktree.', 404)
  if (!canBeWoken(target.kind)) {
    return refuse(`${target.name} can't be resumed from outside; it gets the comments when it finishes its next step.`)
  }
  if (target.state === 'working') {
    return refuse(`${target.name} is working; it gets the comments as soon as it finishes this step.`, 409)
  }
  if (context.isOccupied(session.id)) return refuse('An agent is already running for this worktree.', 409)
  const sent = await context.wake(session, target, 'sent now')
  if ('error' in sent) return refuse(sent.error)
  context.releaseSends(session.id)
  return [{ ...OK, ...sent }]
}

/** The conversation asked for, or the worktree's best one in place of one that is no longer offered. */
function recipientOf({ context, session, url }: ChangeCall): AgentSession | undefined {
  const asked = context.ws.agentsIn(session.id).find(({ key }) => key === url.searchParams.get('to'))
  if (asked && context.shown(asked)) return asked
  context.readdressGone(session)
  return context.bestTarget(session) ?? asked
}

/** Runs the person's own agent command, for agents without hooks. */
function dispatch({ context, session }: ChangeCall): Reply {
  const command = context.agentCommand ?? session.written.agentCommand
  if (!command) {
    return refuse('No agent command configured. Start with --agent "claude -p" or set agentCommand in .quillmap.json.')
  }
  if (context.isOccupied(session.id)) return refuse('The agent is already working on this session.', 409)
  context.dispatch(session, command)
  return [OK]
}

/** Puts a question away, or back: it may be answered where that can't be seen from here. */
function dismiss(call: ChangeCall, id: string, { on }: Body): Reply {
  const { context, session } = call
  if (!findAsk(session, id)) return refuse('No such question.', 404)
  const comment = store.dismissAsk(session.path, id, on !== false)
  tellComments(context, session.id)
  return marked(call, comment)
}

function answer(call: ChangeCall, id: string, wish: Body): Reply {
  const { context, session } = call
  const ask = findAsk(session, id)
  if (!ask) return refuse('No such question.', 404)
  if (ask.source.answered || ask.turns?.some(({ by }) => by === 'you')) return refuse('Already answered.', 409)
  const answers = asList(wish.answers).map(asText)
  if (!answerText(ask.source.questions, answers)) return refuse('Pick an answer first.')
  const comment = store.answer(session.path, id, answers)
  context.sendSoon()
  return marked(call, comment)
}

function reply(call: ChangeCall, id: string, wish: Body): Reply {
  const text = textOrNone(wish.text)?.trim()
  if (!text) return refuse('Write a reply first.')
  const comment = store.reply(call.session.path, id, { by: 'you', text })
  call.context.sendSoon()
  return marked(call, comment)
}

function remove({ context, session }: ChangeCall, id: string): Reply {
  store.remove(session.path, id)
  tellComments(context, session.id)
  return [OK]
}

function update(call: ChangeCall, id: string, { status, seen, urgent }: Body): Reply {
  const { context, session } = call
  const comment = store.update(session.path, id, {
    status: status === 'open' || status === 'resolved' ? status : undefined,
    seen: seen === true,
    urgent: typeof urgent === 'boolean' ? urgent : undefined,
  })
  if (urgent === true) context.hurry(session.id)
  return marked(call, comment)
}

const marked = (call: ChangeCall, comment: Comment): Reply => [forPage(call, [comment])[0]]

/** Without the state of all files when they were claimed, which can be megabytes. */
const forPage = ({ context }: ChangeCall, comments: readonly Comment[]): Comment[] =>
  context.withUnseen(comments).map((comment) => ({ ...comment, baseline: undefined }))

const find = (path: string, id: string) => readComments(path).find((comment) => comment.id === id)

const findAsk = ({ path }: AnalyzedSession, id: string) =>
  readComments(path)
    .filter(isAsk)
    .find((ask) => ask.id === id)
