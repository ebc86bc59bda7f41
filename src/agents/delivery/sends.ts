import { factsOf } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment, Delivery } from '../../../common/records/comments.ts'
import { deliveryPrompt, questionReply, reviewMessage } from '../../comments/agent-texts.ts'
import type { Portion } from '../../comments/claim-rules.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { wakeable } from '../kinds/agents.ts'
import { queueCommand, serviceCommand } from '../kinds/codex.ts'
import { agentEnvironment, messageId, resumeCommand } from '../runs/agent-commands.ts'
import { RunLog } from '../runs/agent-run.ts'
import { type AgentsHost, tellComments } from '../runs/agents-host.ts'
import { sendToCodexApp } from '../runs/codex-app.ts'
import { type Ending, nameOf, type WorktreeRuns } from '../runs/worktree-runs.ts'
import { isPlanning, turnOf } from '../transcripts/latest-turn.ts'
import type { Claims, Parcel, Sent } from './claims.ts'
import type { HeldSends } from './held-sends.ts'
import type { Targets } from './targets.ts'
import type { Turns } from './turns.ts'

/**
 * Resumes an idle agent's conversation with its waiting comments; with `addressedOnly`, without those that any agent may
 * take. Resolves once they are claimed; the result follows as an event.
 */
export type Wake = (
  session: WorktreeSession,
  target: AgentSession,
  via: Delivery['via'],
  options?: Pick<Portion, 'addressedOnly' | 'since'>,
) => Promise<Sent>

const PICKUP_MS = 60_000

/** A delivery in progress. If one way to reach the agent fails, the next one is tried with the same comments. */
interface Send {
  session: WorktreeSession
  target: AgentSession
  via: Delivery['via']
  claimed: readonly Comment[]
  log: RunLog
}

interface Arrival {
  how: 'resume' | "queue into Codex's daemon" | 'hand-off to the Codex app'
  code: number | null
  failure?: string
  note?: string
}

interface SendNeeds {
  host: AgentsHost
  runs: WorktreeRuns
  claims: Claims
  targets: Targets
  turns: Turns
  held: HeldSends
  /** How long Codex may take to start on a queued message. */
  pickupMs?: number
}

export function createWake({ host, runs, claims, targets, turns, held, pickupMs = PICKUP_MS }: SendNeeds): Wake {
  const { ws } = host
  /** Keys of conversations with a delivery in progress. Two processes that resume the same one overwrite each other. */
  const underWay = new Set<string>()
  /** Ids of comments that Codex has queued but not started on. Don't queue them twice: Codex would run both copies. */
  const missedPickup = new Set<string>()

  const wake: Wake = async (session, target, via, { addressedOnly, since } = {}) => {
    const { key, name } = target
    if (underWay.has(key)) return { error: `${name} is being sent comments already. Try again when it has answered.` }
    underWay.add(key)
    const log = new RunLog()
    const parcel = parcelFor(session, target, via, addressedOnly, since)
    const sent = await claims.claimAndCarry(parcel, log, (claimed) =>
      carry({ session, target, via, claimed, log }).finally(() => underWay.delete(key)),
    )
    if (!sent || 'error' in sent) underWay.delete(key)
    return sent ?? { error: 'No comments are waiting for this agent.' }
  }

  function parcelFor(
    session: WorktreeSession,
    target: AgentSession,
    via: Delivery['via'],
    addressedOnly = !targets.takesAny(session.id, target.key),
    since?: string,
  ): Parcel {
    return {
      session,
      recipient: target,
      via,
      portion: { asksAlone: factsOf(target.kind).answersAlone, addressedOnly, since },
    }
  }

  async function carry(send: Send): Promise<Ending> {
    const { session, target, claimed } = send
    const { sessionId, name } = target
    // The user may have resumed the conversation in the meantime. A second process would edit the same files.
    const known = ws.agent(target.key) ?? target
    if (known.state === 'working' || turns.wentOn(known)) {
      await claims.unclaim(session.path, claimed)
      return { state: 'done', code: null, note: `${name} gets it at its next step` }
    }
    return targets.isInApp(sessionId) ? handToApp(send, false) : resume(send)
  }

  async function resume(send: Send): Promise<Ending> {
    const { session, target, log } = send
    const { program, args } = resumeCommand(target, promptFor(send), session.path, isPlanning(target))
    log.add(commandLine(program, args, target))
    const end = await runs.run(session, log, { program, args, env: agentEnvironment() })
    if (end.wasInterrupted) return startAgain(send)
    if (end.reason && wakeable(target).heldByApp?.test(end.said)) return handToApp(send, true)
    if (end.reason && /no rollout found|no conversation found/i.test(end.said)) return passOn(send)
    const claimed = end.reason ? await claims.unclaimRun(send.claimed, [target.key]) : send.claimed
    return settle({ ...send, claimed }, { how: 'resume', code: end.code, failure: end.reason })
  }

  /** Delivers through the Codex app. `refused`: resuming failed because another program has the conversation open. */
  async function handToApp(send: Send, refused: boolean): Promise<Ending> {
    const { session, target, claimed, log } = send
    const { sessionId: threadId, name } = target
    log.add(`→ the Codex app, thread ${threadId.slice(0, 8)}\n`)
    runs.tellProgress(session, log)
    const result = await sendToCodexApp({ threadId, text: messageFor(send), messageId: messageId(claimed) })
    const how = 'hand-off to the Codex app'
    if (result.ok) {
      targets.noteInApp(threadId, true)
      for (const { id } of claimed) missedPickup.delete(id)
      return settle(send, { how, code: 0, note: `Sent to ${name} in the Codex app` })
    }
    const { error, owned } = result
    targets.noteInApp(threadId, false)
    log.add(`${error}\n`)
    if (!refused) return resume(send)
    // Codex doesn't start queued messages after a turn that the user stopped.
    const taken = !owned && turnOf(target)?.state === 'stopped' && (await handToService(send))
    if (taken) return taken
    if (!owned && !claimed.some(({ id }) => missedPickup.has(id))) return queue(send)
    const failure = owned ? error : `${error}, and Codex's queue already has it without running it`
    return settle(send, { how, code: null, failure })
  }

  /** Delivers through Codex's background service. Returns undefined if the service doesn't have the conversation open. */
  async function handToService(send: Send): Promise<Ending | undefined> {
    const { session, target, log } = send
    const { program, args } = serviceCommand(target, messageFor(send))
    log.add(commandLine(program, args, target))
    const end = await runs.run(session, log, { program, args, env: agentEnvironment() })
    if (end.wasInterrupted) return startAgain(send)
    return end.reason ? undefined : settle(send, { how: 'resume', code: end.code })
  }

  async function queue(send: Send): Promise<Ending> {
    const { session, target, log } = send
    const { program, args } = queueCommand(target, messageFor(send))
    log.add(commandLine(program, args, target))
    // Taken before the command runs: Codex may start on the message before the command exits.
    const queuedAt = Date.now()
    const end = await runs.run(session, log, { program, args, env: agentEnvironment() })
    if (end.wasInterrupted) return startAgain(send)
    if (!end.reason) awaitPickup(send, queuedAt)
    const note = `Queued for ${target.name}`
    return settle(send, { how: "queue into Codex's daemon", code: end.code, failure: end.reason, note })
  }

  function awaitPickup(send: Send, queuedAt: number): void {
    setTimeout(() => void lookAtPickup(send, queuedAt), pickupMs).unref()
  }

  /** Checks whether Codex has started on a queued message. Only its hooks tell. */
  async function lookAtPickup(send: Send, queuedAt: number): Promise<void> {
    const { session, target, via, claimed } = send
    const known = ws.agentsIn(session.id).find(({ key }) => key === target.key)
    if (known && ws.heardAt(target.key) >= queuedAt) {
      for (const { id } of claimed) missedPickup.delete(id)
      return
    }
    // Codex reads its queue after the current turn.
    if (known && turnOf(target)?.state === 'under way') return awaitPickup(send, queuedAt)
    const isFirstMiss = claimed.some(({ id }) => !missedPickup.has(id))
    for (const { id } of claimed) missedPickup.add(id)
    await claims.unclaim(session.path, claimed)
    const next = isFirstMiss ? 'sending it again' : 'waiting for Send now'
    ws.emit('log', `${target.name} hasn't started on the message queued for ${nameOf(session)}; ${next}`)
    if (isFirstMiss && known && !runs.isOccupied(session.id)) {
      await wake(session, known, via)
    } else {
      held.holdSends(session.id, claimed)
      tellComments(host, session.id)
    }
  }

  /** Sends all comments again after an interrupt, the urgent one first. */
  async function startAgain({ session, target, claimed }: Send): Promise<Ending> {
    await claims.unclaimRun(claimed, [target.key])
    ws.emit('log', `${target.name} interrupted for a do-this-first comment on ${nameOf(session)}`)
    const note = `Interrupted ${target.name} for a do-this-first comment`
    return { state: 'done', code: null, note, next: () => wake(session, target, 'sent now') }
  }

  /** Delivers to the next best agent, because this conversation is no longer stored. */
  async function passOn(send: Send): Promise<Ending> {
    const { session, target, via, log } = send
    const lost = `${target.name} ${target.sessionId.slice(0, 8)} on ${nameOf(session)}`
    ws.emit('log', `${lost} has no conversation to resume; it's no longer offered`)
    targets.noteLost(target)
    await claims.unclaim(session.path, send.claimed)
    ws.forgetAgent(target.key)
    readdress(session.path, (address) => address === target.key)

    const next = targets.bestTarget(session) ?? targets.recallLatest(session)
    if (next?.state === 'working') return { state: 'done', code: null, note: `${next.name} gets it at its next step` }
    const claimed = next && (await claims.claim(parcelFor(session, next, via)))
    if (next && claimed) {
      log.add(`→ ${next.name}, session ${next.sessionId.slice(0, 8)}\n`)
      runs.tellProgress(session, log)
      tellComments(host, session.id)
      return carry({ ...send, target: next, claimed })
    }
    const failure = `${target.name}'s session kept no conversation to resume, and no other session on this worktree can take it`
    return settle(send, { how: 'resume', code: null, failure })
  }

  async function settle({ session, target, via, claimed }: Send, arrival: Arrival): Promise<Ending> {
    const { how, code, failure, note } = arrival
    const outcome = failure ? `failed: ${failure}` : 'done'
    ws.emit('log', `${target.name} ${how} for ${nameOf(session)} ${outcome}`)
    if (!failure) return { state: 'done', code, ...(note && { note }) }
    if (via === 'sent automatically') held.holdSends(session.id, claimed)
    await claims.unclaim(session.path, claimed)
    return { state: 'failed', code, error: failure }
  }

  return wake
}

/** The text for background runs, which only the agent reads. */
function promptFor({ session, target, claimed }: Send): string {
  return answersOf(target, claimed) ?? deliveryPrompt(claimed, { elsewhere: target.elsewhere && session.path })
}

/** The text for terminals and apps, where the user reads it too. */
function messageFor({ session, target, claimed }: Send): string {
  return answersOf(target, claimed) ?? reviewMessage(claimed, target.elsewhere && session.path)
}

function answersOf({ kind }: AgentSession, claimed: readonly Comment[]): string | undefined {
  return factsOf(kind).answersAlone && questionReply(claimed)
}

function commandLine(program: string, [first, second = '']: readonly string[], { sessionId }: AgentSession): string {
  return `$ ${program} ${first} ${second.slice(0, 24)} … ${sessionId.slice(0, 8)}\n`
}
