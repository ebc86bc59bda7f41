import { factsOf } from '../../../common/agent-kinds.ts'
import { recipientOf } from '../../../common/recipient-rule.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment, Delivery } from '../../../common/records/comments.ts'
import { deliveryPrompt, questionReply, reviewMessage } from '../../comments/agent-texts.ts'
import { waitingComments } from '../../comments/claim-rules.ts'
import { readComments } from '../../comments/comment-file.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { wakeable } from '../kinds/agents.ts'
import { queueCommand, serviceCommand } from '../kinds/codex.ts'
import { agentEnvironment, fitsCommand, messageId, resumeCommand } from '../runs/agent-commands.ts'
import { RunLog } from '../runs/agent-run.ts'
import { type AgentsHost, notifyComments } from '../runs/agents-host.ts'
import { sendToCodexApp } from '../runs/codex-app.ts'
import { changeLabel, type RunOutcome, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { isPlanning, turnOf } from '../transcripts/latest-turn.ts'
import type { AgentActivity } from './activity.ts'
import type { ClaimRequest, Claims, SendResult } from './claims.ts'
import type { HeldSends } from './held-sends.ts'
import type { Recipients } from './recipients.ts'

/**
 * Resumes an idle agent's conversation with its waiting comments. Resolves once they are claimed; the result follows as
 * an event.
 */
export type Wake = (change: WorktreeSession, target: AgentSession, via: Delivery['via']) => Promise<SendResult>

const PICKUP_MS = 60_000

interface SendRequest {
  change: WorktreeSession
  target: AgentSession
  via: Delivery['via']
  /** Whether the user has chosen the recipient, and has seen the comments. */
  isChosen: boolean
}

/** A delivery in progress. If one way to reach the agent fails, the next one is tried with the same comments. */
interface SendJob extends SendRequest {
  claimed: readonly Comment[]
  log: RunLog
}

interface SendOutcome {
  how: 'resume' | "queue into Codex's daemon" | 'hand-off to the Codex app'
  code: number | null
  failure?: string
  note?: string
}

interface SendNeeds {
  host: AgentsHost
  runs: WorktreeRuns
  claims: Claims
  recipients: Recipients
  activity: AgentActivity
  held: HeldSends
  /** How long Codex may take to start on a queued message. */
  pickupMs?: number
}

export function createWake({ host, runs, claims, recipients, activity, held, pickupMs = PICKUP_MS }: SendNeeds): Wake {
  const { tracker } = host
  /** Keys of conversations with a delivery in progress. Two processes that resume the same one overwrite each other. */
  const beingSent = new Set<string>()
  /** Ids of comments that Codex has queued but not started on. Don't queue them twice: Codex would run both copies. */
  const missedPickup = new Set<string>()

  const wake: Wake = (change, target, via) => send({ change, target, via, isChosen: via !== 'sent automatically' })

  async function send(request: SendRequest): Promise<SendResult> {
    const { key, name } = request.target
    if (beingSent.has(key)) return { error: `${name} is being sent comments already. Try again when it has answered.` }
    beingSent.add(key)
    const log = new RunLog()
    const sent = await claims.claimAndSend(claimRequest(request), log, (claimed) =>
      deliver({ ...request, claimed, log }).finally(() => beingSent.delete(key)),
    )
    if (!sent || 'error' in sent) beingSent.delete(key)
    return sent ?? { error: 'No comments are waiting for this agent.' }
  }

  function claimRequest({ change, target, via, isChosen }: SendRequest): ClaimRequest {
    const filter = isChosen ? {} : recipients.filterFor(change.id, target.key)
    const asksAlone = factsOf(target.kind).answersAlone
    const fits = fitsCommand((claimed) => promptFor({ change, target, claimed }))
    return { change, recipient: target, via, filter: { asksAlone, fits, ...filter } }
  }

  async function deliver(job: SendJob): Promise<RunOutcome> {
    const { change, target, claimed } = job
    const { sessionId, name } = target
    // The user may have resumed the conversation in the meantime. A second process would edit the same files.
    const known = tracker.agents.find(target.key) ?? target
    if (known.state === 'working' || activity.hasResumed(known)) {
      await claims.unclaim(change.path, claimed)
      return { state: 'done', code: null, note: `${name} gets it at its next step` }
    }
    return recipients.isInApp(sessionId) ? sendThroughApp(job, false) : resume(job)
  }

  async function resume(job: SendJob): Promise<RunOutcome> {
    const { change, target, log } = job
    const { program, args } = resumeCommand(target, promptFor(job), change.path, isPlanning(target))
    log.add(commandLine(program, args, target))
    const end = await runs.run(change, log, { program, args, env: agentEnvironment() })
    if (end.wasInterrupted) return resendAfterInterrupt(job)
    if (end.reason && wakeable(target).heldByApp?.test(end.said)) return sendThroughApp(job, true)
    if (end.reason && /no rollout found|no conversation found/i.test(end.said)) return sendToNextConversation(job)
    const claimed = end.reason ? await claims.unclaimRun(job.claimed, [target.key]) : job.claimed
    return settle({ ...job, claimed }, { how: 'resume', code: end.code, failure: end.reason })
  }

  /** Delivers through the Codex app. `refused`: resuming failed because another program has the conversation open. */
  async function sendThroughApp(job: SendJob, refused: boolean): Promise<RunOutcome> {
    const { change, target, claimed, log } = job
    const { sessionId: threadId, name } = target
    log.add(`→ the Codex app, thread ${threadId.slice(0, 8)}\n`)
    runs.sendProgress(change, log)
    const result = await sendToCodexApp({ threadId, text: messageFor(job), messageId: messageId(claimed) })
    const how = 'hand-off to the Codex app'
    if (result.ok) {
      recipients.noteInApp(threadId, true)
      for (const { id } of claimed) missedPickup.delete(id)
      return settle(job, { how, code: 0, note: `Sent to ${name} in the Codex app` })
    }
    const { error, owned } = result
    recipients.noteInApp(threadId, false)
    log.add(`${error}\n`)
    if (!refused) return resume(job)
    // Codex doesn't start queued messages after a turn that the user stopped.
    const taken = !owned && turnOf(target)?.state === 'stopped' && (await sendThroughService(job))
    if (taken) return taken
    if (!owned && !claimed.some(({ id }) => missedPickup.has(id))) return queueInCodex(job)
    const failure = owned ? error : `${error}, and Codex's queue already has it without running it`
    return settle(job, { how, code: null, failure })
  }

  /** Delivers through Codex's background service. Returns undefined if the service doesn't have the conversation open. */
  async function sendThroughService(job: SendJob): Promise<RunOutcome | undefined> {
    const { change, target, log } = job
    const { program, args } = serviceCommand(target, messageFor(job))
    log.add(commandLine(program, args, target))
    const end = await runs.run(change, log, { program, args, env: agentEnvironment() })
    if (end.wasInterrupted) return resendAfterInterrupt(job)
    return end.reason ? undefined : settle(job, { how: 'resume', code: end.code })
  }

  async function queueInCodex(job: SendJob): Promise<RunOutcome> {
    const { change, target, log } = job
    const { program, args } = queueCommand(target, messageFor(job))
    log.add(commandLine(program, args, target))
    // Taken before the command runs: Codex may start on the message before the command exits.
    const queuedAt = Date.now()
    const end = await runs.run(change, log, { program, args, env: agentEnvironment() })
    if (end.wasInterrupted) return resendAfterInterrupt(job)
    if (!end.reason) awaitPickup(job, queuedAt)
    const note = `Queued for ${target.name}`
    return settle(job, { how: "queue into Codex's daemon", code: end.code, failure: end.reason, note })
  }

  function awaitPickup(job: SendJob, queuedAt: number): void {
    setTimeout(() => void checkPickup(job, queuedAt), pickupMs).unref()
  }

  /** Checks whether Codex has started on a queued message. Only its hooks tell. */
  async function checkPickup(job: SendJob, queuedAt: number): Promise<void> {
    const { change, target, claimed } = job
    const known = tracker.agents.in(change.id).find(({ key }) => key === target.key)
    if (known && tracker.agents.lastReportAt(target.key) >= queuedAt) {
      for (const { id } of claimed) missedPickup.delete(id)
      return
    }
    // Codex reads its queue after the current turn.
    if (known && turnOf(target)?.state === 'under way') return awaitPickup(job, queuedAt)
    const isFirstMiss = claimed.some(({ id }) => !missedPickup.has(id))
    for (const { id } of claimed) missedPickup.add(id)
    await claims.unclaim(change.path, claimed)
    const next = isFirstMiss ? 'sending it again' : 'waiting for Send now'
    tracker.emit('log', `${target.name} hasn't started on the message queued for ${changeLabel(change)}; ${next}`)
    if (isFirstMiss && known && !runs.isBusy(change.id)) {
      await send({ ...job, target: known })
    } else {
      held.holdSends(change.id, claimed)
      notifyComments(host, change.id)
    }
  }

  /** Sends the comments again after an interrupt, the urgent one first. It may be for another agent. */
  async function resendAfterInterrupt({ change, target, isChosen, claimed }: SendJob): Promise<RunOutcome> {
    await claims.unclaimRun(claimed, [target.key])
    tracker.emit('log', `${target.name} interrupted for a do-this-first comment on ${changeLabel(change)}`)
    const note = `Interrupted ${target.name} for a do-this-first comment`
    const urgent = waitingComments(readComments(change.path)).find((comment) => comment.urgent)
    const next = urgent && recipientOf(urgent.to, recipients.resumableIn(change))
    const again = () => send({ change, target: next ?? target, via: 'sent now', isChosen })
    return { state: 'done', code: null, note, next: again }
  }

  /** Delivers to the next best agent, because this conversation is no longer stored. */
  async function sendToNextConversation(job: SendJob): Promise<RunOutcome> {
    const { change, target, log } = job
    const lost = `${target.name} ${target.sessionId.slice(0, 8)} on ${changeLabel(change)}`
    tracker.emit('log', `${lost} has no conversation to resume; it's no longer offered`)
    recipients.markLost(target)
    await claims.unclaim(change.path, job.claimed)
    tracker.agents.forget(target.key)
    readdress(change.path, (address) => address === target.key)

    const next = recipients.bestRecipient(change) ?? recipients.attachLatestStored(change)
    if (next?.state === 'working') return { state: 'done', code: null, note: `${next.name} gets it at its next step` }
    const claimed = next && (await claims.claim(claimRequest({ ...job, target: next })))
    if (next && claimed) {
      log.add(`→ ${next.name}, session ${next.sessionId.slice(0, 8)}\n`)
      runs.sendProgress(change, log)
      notifyComments(host, change.id)
      return deliver({ ...job, target: next, claimed })
    }
    const failure = `${target.name}'s session kept no conversation to resume, and no other session on this worktree can take it`
    return settle(job, { how: 'resume', code: null, failure })
  }

  async function settle({ change, target, via, claimed }: SendJob, result: SendOutcome): Promise<RunOutcome> {
    const { how, code, failure, note } = result
    const outcome = failure ? `failed: ${failure}` : 'done'
    tracker.emit('log', `${target.name} ${how} for ${changeLabel(change)} ${outcome}`)
    if (!failure) return { state: 'done', code, ...(note && { note }) }
    if (via === 'sent automatically') held.holdSends(change.id, claimed, failure)
    await claims.unclaim(change.path, claimed)
    return { state: 'failed', code, error: failure }
  }

  return wake
}

/** The text for background runs, which only the agent reads. */
function promptFor({ change, target, claimed }: Pick<SendJob, 'change' | 'target' | 'claimed'>): string {
  const elsewhere = target.elsewhere && change.path
  return answersOf(target, claimed) ?? deliveryPrompt(claimed, { elsewhere, inBackground: true })
}

/** The text for terminals and apps, where the user reads it too. */
function messageFor({ change, target, claimed }: SendJob): string {
  return answersOf(target, claimed) ?? reviewMessage(claimed, target.elsewhere && change.path)
}

function answersOf({ kind }: AgentSession, claimed: readonly Comment[]): string | undefined {
  return factsOf(kind).answersAlone && questionReply(claimed)
}

function commandLine(program: string, [first, second = '']: readonly string[], { sessionId }: AgentSession): string {
  return `$ ${program} ${first} ${second.slice(0, 24)} … ${sessionId.slice(0, 8)}\n`
}
