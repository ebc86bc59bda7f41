import { AGENT_NAMES, type WakeableKind } from '../../../common/agent-kinds.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { deliveryPrompt, pickupIntro } from '../../comments/agent-texts.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { agentEnvironment, fitsCommand, newConversationCommand } from '../runs/agent-commands.ts'
import { RunLog } from '../runs/agent-run.ts'
import type { AgentsHost } from '../runs/agents-host.ts'
import { changeLabel, type RunOutcome, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { latestConversation } from '../transcripts/transcripts.ts'
import type { Claims, SendResult } from './claims.ts'

/** Tolerance for file timestamps that lag behind the system clock. */
const CLOCK_MS = 1000

export interface NewConversations {
  /** Starts a new conversation with the waiting comments. Resolves once they are claimed; the result follows as an event. */
  startConversation(change: WorktreeSession, kind: WakeableKind): Promise<SendResult>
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
  const { tracker, usage } = host
  /** Running new conversations, by change id. */
  const started = new Map<string, WakeableKind>()

  async function startConversation(change: WorktreeSession, kind: WakeableKind): Promise<SendResult> {
    const recipient = { key: `new:${kind}`, name: AGENT_NAMES[kind] }
    const log = new RunLog()
    const isFree = !runs.isBusy(change.id)
    if (isFree) started.set(change.id, kind)
    const pickup = introOf(change)
    const promptFor = (comments: readonly Comment[]) => deliveryPrompt(comments, { pickup, inBackground: true })
    const request = { change, recipient, via: 'sent now', filter: { fits: fitsCommand(promptFor) } } as const
    const sent = await claims.claimAndSend(request, log, (claimed) =>
      runConversation(change, kind, { claimed, prompt: promptFor(claimed), log }).finally(() =>
        started.delete(change.id),
      ),
    )
    if (!sent || 'error' in sent) {
      if (isFree) started.delete(change.id)
      return sent ?? { error: 'Nothing is waiting to send.' }
    }
    usage.capture('agent started', { agent: kind })
    const comments = sent.count === 1 ? 'comment' : 'comments'
    tracker.emit(
      'log',
      `started a new ${recipient.name} conversation for ${changeLabel(change)} with ${sent.count} ${comments}`,
    )
    return sent
  }

  async function runConversation(
    change: WorktreeSession,
    kind: WakeableKind,
    { claimed, prompt, log }: { claimed: readonly Comment[]; prompt: string; log: RunLog },
  ): Promise<RunOutcome> {
    const startedAt = Date.now()
    const known = new Set(tracker.agents.in(change.id).map(({ key }) => key))
    const { program, args } = newConversationCommand(kind, prompt)
    log.add(`$ ${program} ${args[0]} … (new conversation)\n`)
    const { code, reason } = await runs.run(change, log, { program, args, env: agentEnvironment() })
    const name = AGENT_NAMES[kind]
    const outcome = reason ? `failed: ${reason}` : 'done'
    tracker.emit('log', `new ${name} conversation for ${changeLabel(change)} ${outcome}`)
    if (reason) {
      const own = tracker.agents.in(change.id).filter((agent) => agent.kind === kind && !known.has(agent.key))
      await claims.unclaimRun(claimed, [`new:${kind}`, ...own.map(({ key }) => key)])
      return { state: 'failed', code, error: reason }
    }
    attachConversation(change, kind, startedAt)
    const next = () => sendFollowUps(change, kind)
    return { state: 'done', code: 0, note: `${name} answered in a new conversation`, next }
  }

  /** Sends comments that were written for the new conversation while it was running. */
  function sendFollowUps({ path }: WorktreeSession, kind: WakeableKind): void {
    if (readdress(path, (address) => address === `new:${kind}`) > 0) sendSoon()
  }

  /** Registers the new conversation if its hooks haven't done so. */
  function attachConversation({ id, path }: WorktreeSession, kind: WakeableKind, startedAt: number): void {
    const made = latestConversation(path, (folder) => tracker.innermostWorktree(folder) === path)
    if (made?.kind !== kind || made.at < startedAt - CLOCK_MS) return
    if (!tracker.agents.in(id).some(({ key }) => key === `${kind}:${made.sessionId}`)) tracker.agents.recall(id, made)
  }

  function introOf({ id, branch, target }: WorktreeSession): string {
    const change = tracker.list().find((listed) => listed.id === id)
    return pickupIntro({ review: change?.review, branch, base: target, url: change?.pr?.url })
  }

  return { startConversation, startedIn: (id) => started.get(id) }
}
