import { canBeWoken, receivesWhileWorking } from '../../common/agent-kinds.ts'
import { attempt } from '../../common/attempt.ts'
import { lastAgentTurn } from '../../common/last-agent-turn.ts'
import type { AgentEvent, AgentEventReply } from '../../common/records/agent-events.ts'
import type { AgentSession } from '../../common/records/agents.ts'
import type { Comment, Delivery } from '../../common/records/comments.ts'
import { changeIdOf } from '../base/change-id.ts'
import { messageOf } from '../base/message-of.ts'
import type { AgentHomes } from '../browser/agent-homes.ts'
import { backgroundNote, browserHint, deliveryPrompt, settledNote } from '../comments/agent-texts.ts'
import {
  awaitedConversations,
  awaitingAnswer,
  type ClaimFilter,
  isSettled,
  wasSentTo,
} from '../comments/claim-rules.ts'
import { isBeingWritten, readComments, whenWritten } from '../comments/comment-file.ts'
import { answeredElsewhere, claim, setBaseline } from '../comments/comments.ts'
import { worktreeState } from '../comments/worktree-snapshots.ts'
import type { AgentWorktree } from '../work/agent-sessions.ts'
import type { WorkTracker } from '../work/work-tracker.ts'
import { browserConnected } from './connect/connect-browser.ts'
import type { Claims } from './delivery/claims.ts'
import type { Recipients } from './delivery/recipients.ts'
import { AGENTS } from './kinds/agents.ts'
import { type AgentsHost, notifyComments } from './runs/agents-host.ts'
import type { WorktreeRuns } from './runs/worktree-runs.ts'
import type { TranscriptImports } from './transcript-imports.ts'
import { worksForUser } from './transcripts/open-programs.ts'
import { noteTranscript, transcriptOf } from './transcripts/transcripts.ts'

/** Receives the events of agents' hooks, and answers them with comments. */
export interface AgentEvents {
  /** Records what an agent does, and claims the waiting comments if the agent can receive them now. */
  takeEvent(report: AgentEvent, isListening: boolean): Answer
  /**
   * Called when the connection is closed. Stores the baseline of the delivered comments only now, so that the agent
   * needn't wait for it, and releases comments that didn't arrive. Never rejects.
   */
  endAnswer(given: Answer['given'], wasTaken: boolean): Promise<void>
}

export interface StepListeners extends Pick<AgentHomes, 'noteWorkDir'> {
  /** Called with the change id when an agent has finished a turn. */
  stepEnded(id: string): void
}

export interface EventNeeds extends StepListeners {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isBusy'>
  claims: Pick<Claims, 'unclaim' | 'noteInTerminal'>
  recipients: Pick<Recipients, 'noteInApp' | 'markStored' | 'readdressGone' | 'filterFor'>
  importShown: TranscriptImports['importShown']
}

export interface Answer {
  reply: AgentEventReply
  given: readonly Given[]
}

interface Given extends AgentWorktree {
  comments: readonly Comment[]
}

/** An agent with its worktrees, starting with the one it works in. */
type Tracked = NonNullable<ReturnType<WorkTracker['agentEvent']>>

/** The hook needs this time to read and print the answer. */
const HOOK_MARGIN_MS = 300

/** During a turn, Claude Code only shows its model the beginning of a longer text. */
const MAX_ADDED = 9500
const BETWEEN = '\n\n'

const VIA: Partial<Record<AgentEvent['event'], Delivery['via']>> = {
  stop: 'end of step',
  prompt: 'next message',
  edit: 'while working',
}

const NOTHING: Answer = { reply: {}, given: [] }

export function createAgentEvents(needs: EventNeeds): AgentEvents {
  const { host, runs, claims, recipients, importShown, stepEnded, noteWorkDir } = needs
  const { tracker } = host
  /** Keys of the conversations that were told about the agents' browser. */
  const hinted = new Set<string>()
  /** Time of the user's latest message to a conversation (ISO 8601), by its key. */
  const turnsBegan = new Map<string, string>()

  /**
   * Lists a conversation on the worktree where its subagent works, so that it receives the comments there. The subagent
   * itself ends too soon for that.
   */
  function noteHelper({ kind, sessionId, cwd, edited }: AgentEvent): void {
    const worktree = tracker.worktreeOf(cwd)
    if (!worktree) return
    const id = changeIdOf(worktree)
    tracker.noteHelper(id, `${kind}:${sessionId}`, edited !== undefined)
    tracker.notify(worktree, tracker.agents.in(id)[0]?.name)
  }

  /** Records where the agent works and what it does. Returns null if it can't receive comments there. */
  function track(report: AgentEvent): Tracked | null {
    const { kind, sessionId, event, transcript, home, cwd } = report
    const key = `${kind}:${sessionId}`
    if (canBeWoken(kind) && transcript === null) {
      if (event === 'stop' || event === 'end') dropHelper(key)
      return null
    }
    if (canBeWoken(kind) && transcript) {
      noteTranscript({ key, sessionId }, transcript)
      recipients.markStored(key)
    }
    const tracked = tracker.agentEvent({
      ...report,
      goesOn: report.goesOn ?? ((report.isOurs && event === 'stop' && worksForUser(report)) || undefined),
      earlier: [...report.earlier, ...concerned(key)],
    })
    if (event === 'end') recipients.noteInApp(sessionId, false)
    if (home) noteWorkDir(key, home, event === 'end' ? undefined : cwd)
    if (tracked && event === 'stop') followStep(tracked)
    return tracked
  }

  /**
   * Returns the worktrees with comments for a conversation, and those where its subagents have worked. It stays listed
   * there even if it moves to another one.
   */
  function concerned(key: string): string[] {
    const isByHelper = (agent: AgentSession) => agent.key === key && agent.byHelper
    return [...tracker.changes.values()]
      .filter(({ id, path }) => {
        return awaitedConversations(readComments(path)).has(key) || tracker.agents.in(id).some(isByHelper)
      })
      .map(({ path }) => path)
  }

  /**
   * Forgets a short-lived helper thread of the Codex app. These store no conversation, so they can never receive
   * comments.
   */
  function dropHelper(key: string): void {
    if (!tracker.agents.forget(key)) return
    for (const change of tracker.changes.values()) if (change.active) recipients.readdressGone(change)
  }

  function followStep({ worktrees, agent }: Tracked): void {
    const { worktree, worktreeId } = worktrees[0]!
    stepEnded(worktreeId)
    void importShown(worktree, worktreeId, agent)
  }

  /**
   * Whether to tell the agent about the browser. True only once per conversation, and only if it has the browser tool.
   */
  function needsBrowserHint({ key, kind }: AgentSession): boolean {
    if (hinted.has(key) || !browserConnected()[kind]) return false
    hinted.add(key)
    return true
  }

  /** Returns what the agent needs to know before it acts on the user's message. */
  function notesFor(
    { about = [], isOurs }: AgentEvent,
    agent: AgentSession,
    before: AgentSession | undefined,
  ): string[] {
    const comments = [...tracker.changes.values()].flatMap(({ path }) => readComments(path))
    const settled = about.filter((id) => isSettled(comments.find((comment) => comment.id === id)))
    return [
      ...(!isOurs && needsBrowserHint(agent) ? [browserHint()] : []),
      ...(settled.length > 0 ? [settledNote(settled)] : []),
      // The terminal doesn't show what its conversation has done in background runs.
      ...(!isOurs && before?.atHome && !showsRuns(agent) ? missed(agent.key, before.atHome) : []),
    ]
  }

  /** Describes the comments that background runs of a conversation have answered since a time, or are working on. */
  function missed(key: string, since: number): string[] {
    const sent = [...tracker.changes.values()].map(({ id, path }) => {
      return { id, comments: readComments(path).filter((comment) => wasSentTo(comment, key)) }
    })
    const isNews = (comment: Comment) => Date.parse(lastAgentTurn(comment)?.at ?? '') > since
    const done = sent.flatMap(({ comments }) => comments.filter(isNews))
    const inProgress = sent.filter(({ id }) => runs.isBusy(id)).flatMap(({ comments }) => awaitingAnswer(comments))
    return done.length + inProgress.length > 0 ? [backgroundNote(done, inProgress)] : []
  }

  /** Call this before claiming comments, or the agent could get a second answer to its question. */
  function settleAnswered({ answered = [] }: AgentEvent, worktrees: readonly AgentWorktree[]): void {
    const at = new Date().toISOString()
    for (const { worktree, worktreeId } of answered.length > 0 ? worktrees : []) {
      if (isBeingWritten(worktree)) continue
      // If this fails, the next import of the transcript finds the answer.
      const settled = answered.filter(({ callId, text }) =>
        attempt(() => answeredElsewhere(worktree, callId, { at, text })),
      )
      if (settled.length > 0) notifyComments(host, worktreeId)
    }
  }

  /**
   * Claims comments in all worktrees of the conversation, as many as the agent can be shown now, and adds them to
   * `texts`.
   */
  function claimAll(
    { event, about, isOurs }: AgentEvent,
    { agent, worktrees }: Tracked,
    via: Delivery['via'],
    texts: string[],
  ): Given[] {
    return worktrees.flatMap((place, nth) => {
      const promptsFor = (comments: readonly Comment[]) => {
        // Don't repeat comments that the message already contains.
        const news = comments.filter(({ id }) => !about?.includes(id))
        const elsewhere = nth > 0 ? place.worktree : undefined
        return news.length > 0 ? [deliveryPrompt(news, { elsewhere, inBackground: isOurs })] : []
      }
      const fits = (comments: readonly Comment[]) =>
        [...texts, ...promptsFor(comments)].join(BETWEEN).length <= MAX_ADDED
      const comments = claimIn(place, agent, via, event === 'stop' ? undefined : fits)
      if (!isOurs && !showsRuns(agent)) claims.noteInTerminal(comments)
      texts.push(...promptsFor(comments))
      return comments.length > 0 ? [{ ...place, comments }] : []
    })
  }

  function claimIn(
    { worktree, worktreeId }: AgentWorktree,
    agent: AgentSession,
    via: Delivery['via'],
    fits: ClaimFilter['fits'],
  ): readonly Comment[] {
    // Don't block the hook. The comments follow with the next event, or are sent automatically.
    if (isBeingWritten(worktree)) return []
    try {
      const { candidates, since = '' } = recipients.filterFor(worktreeId, agent.key)
      // The agent may have ended the change in this turn, for example by a commit.
      const [from] = [since, turnsBegan.get(agent.key) ?? since].sort()
      const comments = claim(worktree, agent, via, { candidates, since: from, fits })
      if (comments.length > 0) notifyComments(host, worktreeId)
      return comments
    } catch (error) {
      // Don't throw: comments claimed in the agent's other worktrees must still reach it.
      tracker.emit('log', `couldn't hand over comments in ${worktree}: ${messageOf(error)}`)
      return []
    }
  }

  /** Marks an agent as idle if it never received the comments that would have made it continue. */
  function noteNotTaken(delivered: Delivery | undefined): void {
    const isLast =
      delivered?.via === 'end of step' && tracker.agents.lastReportAt(delivered.to) <= Date.parse(delivered.at)
    if (isLast) tracker.agents.setIdle(delivered.to)
  }

  return {
    takeEvent(report, isListening): Answer {
      if (report.byHelper) {
        noteHelper(report)
        return NOTHING
      }
      const key = `${report.kind}:${report.sessionId}`
      const before = tracker.agents.find(key)
      if (report.event === 'prompt') turnsBegan.set(key, new Date().toISOString())
      const tracked = track(report)
      const via = viaOf(report)
      const isInTime = isListening && Date.now() <= report.deadline - HOOK_MARGIN_MS
      if (!tracked || !via || !isInTime || !keepsConversation(tracked.agent, report)) return NOTHING

      const { agent, worktrees } = tracked
      settleAnswered(report, worktrees)
      const texts = report.event === 'prompt' ? notesFor(report, agent, before) : []
      const given = claimAll(report, tracked, via, texts)
      if (texts.length === 0) return { ...NOTHING, given }
      // The comments make the agent continue, but no hook reports that before its next tool call.
      if (report.event === 'stop') tracker.agents.setWorking(agent.key)
      const count = given.reduce((sum, { comments }) => sum + comments.length, 0)
      return { reply: { prompt: texts.join(BETWEEN), count }, given }
    },
    async endAnswer(given, wasTaken) {
      for (const { worktree, worktreeId, comments } of given) {
        try {
          if (wasTaken) {
            const state = await worktreeState(worktree, tracker.get(worktreeId)?.base || 'HEAD')
            await whenWritten(worktree)
            setBaseline(worktree, comments, state)
          } else {
            await claims.unclaim(worktree, comments)
            noteNotTaken(comments[0]?.delivered)
            notifyComments(host, worktreeId)
          }
        } catch (error) {
          tracker.emit('log', `couldn't note how comments were handed over in ${worktree}: ${messageOf(error)}`)
        }
      }
    },
  }
}

/** Returns how comments can reach the agent with this event, or undefined if they can't. */
function viaOf({ kind, event, isAside, edited }: AgentEvent): Delivery['via'] | undefined {
  // A script is waiting for a text, and reads nothing else.
  if (isAside && !edited) return undefined
  return event === 'stop' || receivesWhileWorking(kind) ? VIA[event] : undefined
}

function showsRuns({ kind }: AgentSession): boolean {
  return !canBeWoken(kind) || AGENTS[kind].showsRuns === true
}

/** Whether the conversation is stored. Otherwise it belongs to a helper, which can't answer. */
function keepsConversation(agent: AgentSession, { event, transcript }: AgentEvent): boolean {
  // A new conversation reports its file before writing it.
  return !canBeWoken(agent.kind) || !!transcript || !!transcriptOf(agent, { fresh: event === 'stop' })
}
