import { AGENT_KINDS, canBeWoken } from '../../../common/agent-kinds.ts'
import type { Address } from '../../../common/engine-api.ts'
import { isAsk } from '../../../common/is-ask.ts'
import { asList, asObject, asText, objectOrNone, textOrNone, trimmed } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { AddedComment, Comment, CommentRequest, CommentTarget } from '../../../common/records/comments.ts'
import { RISK_KINDS } from '../../../common/risk-kinds.ts'
import { notifyComments } from '../../agents/runs/agents-host.ts'
import { Refused } from '../../base/refused.ts'
import { toPrompt } from '../../comments/agent-texts.ts'
import { readComments, whenWritten } from '../../comments/comment-file.ts'
import { targetKind } from '../../comments/comment-rules.ts'
import * as store from '../../comments/comments.ts'
import { withNamedVideos } from '../../comments/named-files.ts'
import { answerText } from '../../comments/question-rules.ts'
import type { AnalyzedSession } from '../../work/change/worktree-session.ts'
import { oneOf } from '../requests/http.ts'
import { type ChangeCall, type ChangeRoutes, DONE, SENT, type Sent } from '../requests/route.ts'

const MAX_CHECKS = 20
/** The agents that Quillo can start a conversation with. */
const WAKEABLE = AGENT_KINDS.filter(canBeWoken)

type Asked<A extends Address> = ChangeCall & Sent<A>

/** Comments, and the agents that get them. */
export const commentsRoutes = {
  'GET /api/comments': async (call) => forPage(call, await withNamedVideos(readComments(call.change.path))),

  'GET /api/prompt'({ response, change }) {
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end(toPrompt(readComments(change.path)))
    return SENT
  },

  ...afterWrites({
    'POST /api/comments': add,

    'POST /api/comments/seen'({ engine, change, body: { ids } }) {
      const seen = store.markSeen(change.path, Array.isArray(ids) ? ids : [])
      if (seen > 0) notifyComments(engine, change.id)
      return { seen }
    },

    'POST /api/comments/send': sendNow,

    'POST /api/comments/:id'(call) {
      const { engine, change, query, body } = call
      const { status, seen, urgent } = body
      const comment = store.update(change.path, query.id!, {
        status: status === 'open' || status === 'resolved' ? status : undefined,
        seen: seen === true,
        urgent: typeof urgent === 'boolean' ? urgent : undefined,
      })
      if (urgent === true) engine.agents.interrupt(change.id)
      return marked(call, comment)
    },

    'DELETE /api/comments/:id'({ engine, change, query }) {
      store.remove(change.path, query.id!)
      notifyComments(engine, change.id)
      return DONE
    },

    /** Dismisses or restores a question. The user may have answered it in the agent, which Quillo can't detect. */
    'POST /api/comments/:id/dismiss'(call) {
      const { engine, change, query, body } = call
      findAsk(change, query.id)
      const comment = store.dismissAsk(change.path, query.id!, body.on !== false)
      notifyComments(engine, change.id)
      return marked(call, comment)
    },

    'POST /api/comments/:id/answer'(call) {
      const { engine, change, query, body } = call
      const { source, turns } = findAsk(change, query.id)
      if (source.answered || turns?.some(({ by }) => by === 'you')) throw new Refused('Already answered.', 409)
      const answers = asList(body.answers).map(asText)
      if (!answerText(source.questions, answers)) throw new Refused('Pick an answer first.')
      const comment = store.answer(change.path, query.id!, answers)
      engine.agents.sendSoon()
      return marked(call, comment)
    },

    'POST /api/comments/:id/reply'(call) {
      const { engine, change, query, body } = call
      const text = trimmed(body.text)
      if (!text) throw new Refused('Write a reply first.')
      const comment = store.reply(change.path, query.id!, { by: 'you', text })
      engine.agents.sendSoon()
      return marked(call, comment)
    },

    /** Starts a conversation with the comments that are waiting. */
    async 'POST /api/agent/start'({ engine, change, body }) {
      const kind = oneOf(WAKEABLE, body.kind)
      if (!kind) throw new Refused(`Expected { kind: ${WAKEABLE.map((known) => `"${known}"`).join(' | ')} }.`)
      const sent = await engine.agents.startConversation(change, kind)
      if ('error' in sent) throw new Refused(sent.error, engine.agents.isBusy(change.id) ? 409 : 400)
      return { ...DONE, ...sent }
    },

    /** Runs the user's own agent command, for agents without hooks. */
    'POST /api/dispatch'({ engine, change }) {
      const command = engine.agentCommand ?? change.written.agentCommand
      if (!command) {
        throw new Refused(
          'No agent command configured. Start with --agent "claude -p" or set agentCommand in .quillmap.json.',
        )
      }
      if (engine.agents.isBusy(change.id)) throw new Refused('The agent is already working on this session.', 409)
      engine.agents.runOwnCommand(change, command)
      return DONE
    },
  }),
} satisfies ChangeRoutes

/** Makes handlers wait until earlier changes of the comment file are written. */
function afterWrites<A extends Address>(routes: Required<Pick<ChangeRoutes, A>>): Required<Pick<ChangeRoutes, A>> {
  const handlers = Object.entries(routes).map(([address, handler]) => {
    const answer = async (call: Asked<A>) => {
      await whenWritten(call.change.path)
      return (handler as (call: Asked<A>) => unknown)(call)
    }
    return [address, answer]
  })
  return Object.fromEntries(handlers)
}

async function add(call: Asked<'POST /api/comments'>): Promise<AddedComment> {
  const { engine, change, body: input } = call
  const { id, path } = change
  const kind = oneOf(WAKEABLE, input.start)
  const isQueued = !!kind && engine.agents.startedIn(id) === kind
  if (kind && !isQueued && engine.agents.isBusy(id)) {
    throw new Refused('An agent is already running for this worktree. Send it when it finishes.', 409)
  }
  const comment = store.add(path, {
    text: asText(input.text),
    target: targetOf(input.target),
    to: kind ? `new:${kind}` : textOrNone(input.to),
    source: sourceOf(input.source),
    urgent: input.urgent === true || undefined,
  })
  engine.usage.capture('comment sent', { from: 'code', on: targetKind(comment), comments: 1 })
  if (isQueued) {
    notifyComments(engine, id)
    return { ...comment, queued: true }
  }
  if (kind) {
    const sent = await engine.agents.startConversation(change, kind)
    if ('error' in sent) throw new Refused(sent.error)
    return marked(call, find(path, comment.id) ?? comment)
  }
  if (comment.urgent) engine.agents.interrupt(id)
  engine.agents.sendSoon()
  return comment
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

async function sendNow(call: Asked<'POST /api/comments/send'>) {
  const { engine, change, query } = call
  const target = agentToWake(call, query.to)
  if (!target) throw new Refused('That agent session is no longer attached to this worktree.', 404)
  const { name } = target
  if (!canBeWoken(target.kind)) {
    throw new Refused(`${name} can't be resumed from outside; it gets the comments when it finishes its next step.`)
  }
  if (target.state === 'working') {
    throw new Refused(`${name} is working; it gets the comments as soon as it finishes this step.`, 409)
  }
  if (engine.agents.isBusy(change.id)) throw new Refused('An agent is already running for this worktree.', 409)
  const sent = await engine.agents.wake(change, target, 'sent now')
  if ('error' in sent) throw new Refused(sent.error)
  engine.agents.releaseSends(change.id)
  return { ...DONE, ...sent }
}

/** Returns the requested agent or, if it's no longer listed, the best one in the worktree. */
function agentToWake({ engine, change }: ChangeCall, to: string | undefined): AgentSession | undefined {
  const asked = engine.tracker.agents.in(change.id).find(({ key }) => key === to)
  if (asked && engine.agents.isListed(asked)) return asked
  engine.agents.readdressGone(change)
  return engine.agents.bestRecipient(change) ?? asked
}

const marked = (call: ChangeCall, comment: Comment): Comment => forPage(call, [comment])[0]!

/** Omits `baseline`, which can be megabytes large. */
const forPage = ({ engine }: ChangeCall, comments: readonly Comment[]): Comment[] =>
  engine.agents.withUnseen(comments).map((comment) => ({ ...comment, baseline: undefined }))

const find = (path: string, id: string) => readComments(path).find((comment) => comment.id === id)

function findAsk({ path }: AnalyzedSession, id: string | undefined) {
  const ask = readComments(path)
    .filter(isAsk)
    .find((each) => each.id === id)
  if (!ask) throw new Refused('No such question.', 404)
  return ask
}
