import { AGENT_NAMES, canBeWoken, receivesWhileWorking } from '../../common/agent-kinds.ts'
import { attempt } from '../../common/attempt.ts'
import { lastAgentTurn } from '../../common/last-agent-turn.ts'
import type { AgentEvent, AgentEventReply } from '../../common/records/agent-events.ts'
import type { AgentSession } from '../../common/records/agents.ts'
import type { Comment, Delivery } from '../../common/records/comments.ts'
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
import { workSince } from '../work/change/worktree-session.ts'
import type { WorkTracker } from '../work/work-tracker.ts'
import { browserConnected } from './connect/connect-browser.ts'
import type { Claims } from './delivery/claims.ts'
import type { Recipients } from './delivery/recipients.ts'
import { AGENTS } from './kinds/agents.ts'
import { type AgentsHost, notifyComments } from './runs/agents-host.ts'
import type { WorktreeRuns } from './runs/worktree-runs.ts'
import type { TranscriptImports } from './transcript-imports.ts'
import { noteTranscript, transcriptOf } from './transcripts/transcripts.ts'

/** What the agents report, and what they are told in answer. */
export interface AgentEvents {
  /** Notes what an agent does, and claims what waits for it if it can take that now. */
  takeEvent(report: AgentEvent, isListening: boolean): Answer
  /**
   * Ends what an answer began, once the connection is closed. Never rejects. The files are measured only now, so that the agent
   * needn't wait for it; comments that never reached the agent wait again.
   */
  endAnswer(given: Answer['given'], wasTaken: boolean): Promise<void>
}

/** Who else hears of an agent's steps. */
export interface StepListeners extends Pick<AgentHomes, 'noteWorkDir'> {
  /** An agent has finished a step in a worktree, by its session id. */
  stepEnded(id: string): void
}

export interface EventNeeds extends StepListeners {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isBusy'>
  claims: Pick<Claims, 'unclaim'>
  recipients: Pick<Recipients, 'noteInApp' | 'markStored' | 'readdressGone' | 'takesUnaddressed'>
  importShown: TranscriptImports['importShown']
}

/** What an agent is told in answer to its report, and the comments that go along. */
export interface Answer {
  reply: AgentEventReply
  given: readonly Given[]
}

interface Given extends AgentWorktree {
  comments: readonly Comment[]
}

/** The worktrees of a conversation, the one it works in first. */
type Tracked = NonNullable<ReturnType<WorkTracker['agentEvent']>>

/** The hook needs a moment to read the answer and print it. */
const HOOK_MARGIN_MS = 300

/** In the middle of a step Claude Code shows its model only the beginning of a longer text. */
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
  /** Conversations that were told of the agents' browser. */
  const toldBrowser = new Set<string>()
  /** By conversation, the folders of other worktrees in which its helpers worked. */
  const helped = new Map<string, string[]>()

  /** Where a helper works, the conversation that started it takes the comments: the helper is gone by then. */
  function noteHelper({ kind, sessionId, cwd }: AgentEvent): void {
    const [key, id] = [`${kind}:${sessionId}`, tracker.notify(cwd, AGENT_NAMES[kind])]
    if (!id || tracker.agentsIn(id).some((agent) => agent.key === key)) return
    helped.set(key, [...(helped.get(key) ?? []), cwd])
    tracker.lend(id, key)
  }

  /** Notes where the agent works and how it goes on; nothing when it can't be given comments there. */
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
      earlier: [...report.earlier, ...awaiting(key), ...(helped.get(key) ?? [])],
    })
    if (event === 'end') recipients.noteInApp(sessionId, false)
    if (home) noteWorkDir(key, home, event === 'end' ? undefined : cwd)
    if (tracked && event === 'stop') followStep(tracked)
    return tracked
  }

  /** The worktrees with comments for a conversation: it stays attached to them wherever it goes on. */
  function awaiting(key: string): string[] {
    return [...tracker.changes.values()]
      .map(({ path }) => path)
      .filter((path) => awaitedConversations(readComments(path)).has(key))
  }

  /** The Codex app has short helper threads that store nothing: they can take no comments, now or later. */
  function dropHelper(key: string): void {
    if (!tracker.forgetAgent(key)) return
    for (const change of tracker.changes.values()) if (change.active) recipients.readdressGone(change)
  }

  function followStep({ worktrees, agent }: Tracked): void {
    const { worktree, worktreeId } = worktrees[0]!
    stepEnded(worktreeId)
    void importShown(worktree, worktreeId, agent)
  }

  /** Whether the agent is to be told of the browser: it has the tool, and this engine hasn't told it before. */
  function tellsBrowser({ key, kind }: AgentSession): boolean {
    if (toldBrowser.has(key) || !browserConnected()[kind]) return false
    toldBrowser.add(key)
    return true
  }

  /** What it needs to know before it acts on the message that it was sent. */
  function notesFor(
    { about = [], isOurs }: AgentEvent,
    agent: AgentSession,
    before: AgentSession | undefined,
  ): string[] {
    const comments = [...tracker.changes.values()].flatMap(({ path }) => readComments(path))
    const settled = about.filter((id) => isSettled(comments.find((comment) => comment.id === id)))
    return [
      ...(tellsBrowser(agent) ? [browserHint()] : []),
      ...(settled.length > 0 ? [settledNote(settled)] : []),
      // In a terminal that doesn't show what it did for us, it goes on from where it was.
      ...(!isOurs && before?.atHome && !showsRuns(agent) ? missed(agent.key, before.atHome) : []),
    ]
  }

  /** What a conversation did for us since a time, or does now, without its own terminal. */
  function missed(key: string, since: number): string[] {
    const sent = [...tracker.changes.values()].map(({ id, path }) => {
      return { id, comments: readComments(path).filter((comment) => wasSentTo(comment, key)) }
    })
    const isNews = (comment: Comment) => Date.parse(lastAgentTurn(comment)?.at ?? '') > since
    const done = sent.flatMap(({ comments }) => comments.filter(isNews))
    const underWay = sent.filter(({ id }) => runs.isBusy(id)).flatMap(({ comments }) => awaitingAnswer(comments))
    return done.length + underWay.length > 0 ? [backgroundNote(done, underWay)] : []
  }

  /** Before anything is handed over: the agent needs no second answer. */
  function settleAnswered({ answered = [] }: AgentEvent, worktrees: readonly AgentWorktree[]): void {
    const at = new Date().toISOString()
    for (const { worktree, worktreeId } of answered.length > 0 ? worktrees : []) {
      if (isBeingWritten(worktree)) continue
      // What fails here is found in the transcript a moment later.
      const settled = answered.filter(({ callId, text }) =>
        attempt(() => answeredElsewhere(worktree, callId, { at, text })),
      )
      if (settled.length > 0) notifyComments(host, worktreeId)
    }
  }

  /** Claims what waits in the conversation's worktrees, as much as can be shown to the agent now, and adds it to its texts. */
  function handOver(
    { event, about }: AgentEvent,
    { agent, worktrees }: Tracked,
    via: Delivery['via'],
    texts: string[],
  ): Given[] {
    return worktrees.flatMap((place, nth) => {
      const promptsFor = (comments: readonly Comment[]) => {
        // What the message says already needn't be said again.
        const news = comments.filter(({ id }) => !about?.includes(id))
        return news.length > 0 ? [deliveryPrompt(news, { elsewhere: nth > 0 ? place.worktree : undefined })] : []
      }
      const fits = (comments: readonly Comment[]) =>
        [...texts, ...promptsFor(comments)].join(BETWEEN).length <= MAX_ADDED
      const comments = claimIn(place, agent, via, event === 'stop' ? undefined : fits)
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
    // The hook waits for the answer, and there is a next step, or a pass that sends what waits.
    if (isBeingWritten(worktree)) return []
    try {
      const change = tracker.changes.get(worktreeId)
      const since = change && workSince(change)
      const addressedOnly = !recipients.takesUnaddressed(worktreeId, agent.key)
      const comments = claim(worktree, agent, via, { addressedOnly, since, fits })
      if (comments.length > 0) notifyComments(host, worktreeId)
      return comments
    } catch (error) {
      // What was claimed in the agent's other worktrees must still reach it.
      tracker.emit('log', `couldn't hand over comments in ${worktree}: ${messageOf(error)}`)
      return []
    }
  }

  /** The agent never got what it was to go on with, so its step has ended after all. */
  function noteNotTaken(delivered: Delivery | undefined): void {
    const isLast = delivered?.via === 'end of step' && tracker.heardAt(delivered.to) <= Date.parse(delivered.at)
    if (isLast) tracker.setIdle(delivered.to)
  }

  return {
    takeEvent(report, isListening) {
      if (report.byHelper) {
        noteHelper(report)
        return NOTHING
      }
      const before = tracker.agent(`${report.kind}:${report.sessionId}`)
      const tracked = track(report)
      const via = viaOf(report)
      const isInTime = isListening && Date.now() <= report.deadline - HOOK_MARGIN_MS
      if (!tracked || !via || !isInTime || !keepsConversation(tracked.agent, report)) return NOTHING

      const { agent, worktrees } = tracked
      settleAnswered(report, worktrees)
      const texts = report.event === 'prompt' ? notesFor(report, agent, before) : []
      const given = handOver(report, tracked, via, texts)
      if (texts.length === 0) return { ...NOTHING, given }
      // It goes on with them, and no hook tells of that before its next tool.
      if (report.event === 'stop') tracker.setWorking(agent.key)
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

/** How comments reach an agent with this event, if they do. */
function viaOf({ kind, event, isAside }: AgentEvent): Delivery['via'] | undefined {
  // What it said last is what its script waits for. Whatever it said about a comment would take its place.
  if (event === 'stop' && isAside) return undefined
  return event === 'stop' || receivesWhileWorking(kind) ? VIA[event] : undefined
}

/** Whether the agent's own terminal tells what the engine had it do. */
function showsRuns({ kind }: AgentSession): boolean {
  return !canBeWoken(kind) || AGENTS[kind].showsRuns === true
}

/** One that stores nothing, unlike others of its kind, is a helper, which can't answer. */
function keepsConversation(agent: AgentSession, { event, transcript }: AgentEvent): boolean {
  // One that just begins is named before it is written.
  return !canBeWoken(agent.kind) || !!transcript || !!transcriptOf(agent, { fresh: event === 'stop' })
}
