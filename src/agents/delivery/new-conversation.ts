import { AGENT_NAMES, type WakeableKind } from '../../../common/agent-kinds.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { deliveryPrompt, pickupIntro } from '../../comments/agent-texts.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { agentEnvironment, newConversationCommand } from '../runs/agent-commands.ts'
import { RunLog } from '../runs/agent-run.ts'
import type { AgentsHost } from '../runs/agents-host.ts'
import { type Ending, nameOf, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { latestSession } from '../transcripts/transcripts.ts'
import type { Claims, Sent } from './claims.ts'

/** Tolerance for file timestamps that lag behind the system clock. */
const CLOCK_MS = 1000

export interface NewConversations {
  /** Starts a new conversation with the waiting comments. Resolves once they are claimed; the result follows as an event. */
  startNew(session: WorktreeSession, kind: WakeableKind): Promise<Sent>
  /** Returns the kind of agent that is being started for a change. */
  startedIn(id: string): WakeableKind | undefined
}

interface StartNeeds {
  host: AgentsHost
  runs: WorktreeRuns
  claims: Claims
  sendSoon(): void
}

export function createNewConversations({ host, runs, claims, sendSoon }: StartNeeds): NewConversations {
  const { ws, usage } = host
  /** Running new conversations, by change id. */
  const started = new Map<string, WakeableKind>()

  async function startNew(session: WorktreeSession, kind: WakeableKind): Promise<Sent> {
    const recipient = { key: `new:${kind}`, name: AGENT_NAMES[kind] }
    const log = new RunLog()
    const isFree = !runs.isOccupied(session.id)
    if (isFree) started.set(session.id, kind)
    const parcel = { session, recipient, via: 'sent now', portion: {} } as const
    const sent = await claims.claimAndCarry(parcel, log, (claimed) =>
      converse(session, kind, claimed, log).finally(() => started.delete(session.id)),
    )
    if (!sent || 'error' in sent) {
      if (isFree) started.delete(session.id)
      return sent ?? { error: 'Nothing is waiting to send.' }
    }
    usage.capture('agent started', { agent: kind })
    const comments = sent.count === 1 ? 'comment' : 'comments'
    ws.emit('log', `started a new ${recipient.name} conversation for ${nameOf(session)} with ${sent.count} ${comments}`)
    return sent
  }

  async function converse(
    session: WorktreeSession,
    kind: WakeableKind,
    claimed: readonly Comment[],
    log: RunLog,
  ): Promise<Ending> {
    const startedAt = Date.now()
    const known = new Set(ws.agentsIn(session.id).map(({ key }) => key))
    const { program, args } = newConversationCommand(kind, deliveryPrompt(claimed, { pickup: introOf(session) }))
    log.add(`$ ${program} ${args[0]} … (new conversation)\n`)
    const { code, reason } = await runs.run(session, log, { program, args, env: agentEnvironment() })
    const name = AGENT_NAMES[kind]
    const outcome = reason ? `failed: ${reason}` : 'done'
    ws.emit('log', `new ${name} conversation for ${nameOf(session)} ${outcome}`)
    if (reason) {
      const own = ws.agentsIn(session.id).filter((agent) => agent.kind === kind && !known.has(agent.key))
      await claims.unclaimRun(claimed, [`new:${kind}`, ...own.map(({ key }) => key)])
      return { state: 'failed', code, error: reason }
    }
    adopt(session, kind, startedAt)
    const next = () => goOn(session, kind)
    return { state: 'done', code: 0, note: `${name} answered in a new conversation`, next }
  }

  /** Sends comments that were written for the new conversation while it was running. */
  function goOn({ path }: WorktreeSession, kind: WakeableKind): void {
    if (readdress(path, (address) => address === `new:${kind}`) > 0) sendSoon()
  }

  /** Registers the new conversation if its hooks haven't done so. */
  function adopt({ id, path }: WorktreeSession, kind: WakeableKind, startedAt: number): void {
    const made = latestSession(path, (folder) => ws.innermost(folder) === path)
    if (made?.kind !== kind || made.at < startedAt - CLOCK_MS) return
    if (!ws.agentsIn(id).some(({ key }) => key === `${kind}:${made.sessionId}`)) ws.recall(id, made)
  }

  function introOf({ id, branch, target }: WorktreeSession): string {
    const work = ws.list().find((item) => item.id === id)
    return pickupIntro({ review: work?.review, branch, base: target, url: work?.pr?.url })
  }

  return { startNew, startedIn: (id) => started.get(id) }
}
