import type { Comment } from '../../../common/records/comments.ts'
import { deliveryPrompt, pickupIntro } from '../../comments/agent-texts.ts'
import { readdress } from '../../comments/comments.ts'
import { AGENT_NAMES } from '../../work/agent-sessions.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { agentEnvironment, newConversationCommand } from '../runs/agent-commands.ts'
import { RunLog, reasonOf } from '../runs/agent-run.ts'
import { tellComments } from '../runs/bridge-host.ts'
import type { RunnableKind } from '../runs/delivery-state.ts'
import { type Bridge, nameOf, runIn, tellEnded } from '../runs/worktree-run.ts'
import { latestSession } from '../transcripts/transcripts.ts'
import { takeBack, takeWaiting } from './hand-over.ts'
import { BUSY, type Sent } from './sends.ts'

/** The clock of a transcript's file may lag behind ours. */
const CLOCK_MS = 1000

interface StartNeeds extends Bridge {
  sendSoon(): void
}

interface Start {
  session: WorktreeSession
  kind: RunnableKind
  claimed: readonly Comment[]
}

/** Gives what waits in a worktree to a new conversation. The answer comes once it has started, the outcome as events. */
export function createStartNew({ host, state, sendSoon }: StartNeeds) {
  const { ws, usage } = host

  async function startNew(session: WorktreeSession, kind: RunnableKind): Promise<Sent> {
    if (state.runs.has(session.id)) return { error: BUSY }
    const recipient = { key: `new:${kind}`, name: AGENT_NAMES[kind], asksAlone: false }
    state.starting.set(session.id, kind)
    const { claimed, error } = await takeWaiting(state, session, recipient, 'sent now')
    const count = claimed.length
    if (count === 0) {
      state.starting.delete(session.id)
      return { error: error ?? 'Nothing is waiting to send.' }
    }
    run({ session, kind, claimed }).catch((error) =>
      ws.emit('log', `the new ${AGENT_NAMES[kind]} conversation for ${nameOf(session)} went wrong: ${error}`),
    )
    usage.capture('agent started', { agent: kind })
    const comments = count === 1 ? 'comment' : 'comments'
    ws.emit('log', `started a new ${AGENT_NAMES[kind]} conversation for ${nameOf(session)} with ${count} ${comments}`)
    tellComments(host, session.id)
    return { count }
  }

  async function run({ session, kind, claimed }: Start): Promise<void> {
    const startedAt = Date.now()
    const known = new Set(ws.agentsIn(session.id).map(({ key }) => key))
    const { program, args } = newConversationCommand(kind, deliveryPrompt(claimed, { pickup: introOf(session) }))
    const log = new RunLog(`$ ${program} ${args[0]} … (new conversation)\n`)
    const end = await runIn({ host, state }, session, log, { program, args, env: agentEnvironment() })
    state.starting.delete(session.id)
    const failure = reasonOf(end, log.tail)
    const name = AGENT_NAMES[kind]
    const outcome = failure ? `failed: ${failure}` : 'done'
    ws.emit('log', `new ${name} conversation for ${nameOf(session)} ${outcome}`)
    if (failure) {
      const own = ws.agentsIn(session.id).filter((agent) => agent.kind === kind && !known.has(agent.key))
      takeBack(host, claimed, [`new:${kind}`, ...own.map(({ key }) => key)])
      return tellEnded(host, session, log, { state: 'failed', code: end.code, error: failure })
    }
    adopt(session, kind, startedAt)
    // Written for it while it ran: they go on with that conversation.
    if (readdress(session.path, (address) => address === `new:${kind}`) > 0) sendSoon()
    tellEnded(host, session, log, { state: 'done', code: 0, note: `${name} answered in a new conversation` })
  }

  /** Attaches the conversation that the run made, unless its hooks have told of it. */
  function adopt({ id, path }: WorktreeSession, kind: RunnableKind, startedAt: number): void {
    const made = latestSession(path)
    if (made?.kind !== kind || made.at < startedAt - CLOCK_MS) return
    if (!ws.agentsIn(id).some(({ key }) => key === `${kind}:${made.sessionId}`)) ws.recall(id, made)
  }

  function introOf({ id, branch, target }: WorktreeSession): string {
    const work = ws.list().find((item) => item.id === id)
    return pickupIntro({ review: work?.review, branch, base: target, url: work?.pr?.url })
  }

  return startNew
}
