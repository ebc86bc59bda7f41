import { isAbsolute } from 'node:path'
import { isAgentKind } from '../../common/agent-kinds.ts'
import type { AgentEvent, AgentEventReply } from '../../common/records/agent-events.ts'
import type { AgentSession } from '../../common/records/agents.ts'
import type { Comment, Delivery } from '../../common/records/comments.ts'
import { messageOf } from '../base/message-of.ts'
import type { AgentHomes } from '../browser/agent-homes.ts'
import { browserHint, deliveryPrompt } from '../comments/agent-texts.ts'
import { awaited } from '../comments/claim-rules.ts'
import { isBeingWritten, readComments, whenWritten } from '../comments/comment-file.ts'
import { claim, setBaseline } from '../comments/comments.ts'
import { worktreeState } from '../comments/worktree-snapshots.ts'
import type { AgentWorktree } from '../work/agent-sessions.ts'
import type { Workspace } from '../work/workspace.ts'
import { browserConnected } from './connect/connect-browser.ts'
import type { Claims } from './delivery/claims.ts'
import type { Targets } from './delivery/targets.ts'
import { type AgentsHost, tellComments } from './runs/agents-host.ts'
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
  claims: Pick<Claims, 'unclaim'>
  targets: Pick<Targets, 'noteInApp' | 'noteStored' | 'readdressGone' | 'takesAny'>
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
type Tracked = NonNullable<ReturnType<Workspace['agentEvent']>>

const EVENTS: readonly unknown[] = ['start', 'prompt', 'edit', 'stop', 'end'] satisfies AgentEvent['event'][]
/** Programs would take one that begins with "-" for an option. */
const SESSION_ID = /^(?!-)[\w.:-]{1,128}$/
const MAX_EARLIER = 6

/** The hook needs a moment to read the answer and print it. */
const HOOK_MARGIN_MS = 300

const VIA: Partial<Record<AgentEvent['event'], Delivery['via']>> = {
  stop: 'end of step',
  prompt: 'next message',
  edit: 'while working',
}

const NOTHING: Answer = { reply: {}, given: [] }

/** The report that a request brings; undefined when it is none. */
export function readEvent(body: Record<string, unknown>): AgentEvent | undefined {
  const { kind, sessionId, cwd, home, earlier, event, deadline, reason, transcript } = body
  if (!isAgentKind(kind) || !EVENTS.includes(event)) return undefined
  if (typeof sessionId !== 'string' || !SESSION_ID.test(sessionId) || !isFolder(cwd)) return undefined
  return {
    kind,
    sessionId,
    cwd,
    ...(isFolder(home) && { home }),
    earlier: Array.isArray(earlier) ? earlier.filter(isFolder).slice(0, MAX_EARLIER) : [],
    event: event as AgentEvent['event'],
    deadline: typeof deadline === 'number' ? deadline : Number.POSITIVE_INFINITY,
    ...(typeof reason === 'string' && { reason }),
    ...((typeof transcript === 'string' || transcript === null) && { transcript }),
  }
}

export function createAgentEvents(needs: EventNeeds): AgentEvents {
  const { host, claims, targets, importShown, stepEnded, noteWorkDir } = needs
  const { ws } = host
  /** Conversations that were told of the agents' browser. */
  const toldBrowser = new Set<string>()

  /** Notes where the agent works and how it goes on; nothing when it can't be given comments there. */
  function track(report: AgentEvent): Tracked | null {
    const { kind, sessionId, event, transcript, home, cwd } = report
    const key = `${kind}:${sessionId}`
    if (kind !== 'cursor' && transcript === null) {
      if (event === 'stop' || event === 'end') dropHelper(key)
      return null
    }
    if (kind !== 'cursor' && transcript) {
      noteTranscript({ key, sessionId }, transcript)
      targets.noteStored(key)
    }
    const tracked = ws.agentEvent({ ...report, earlier: [...report.earlier, ...awaiting(key)] })
    if (event === 'end') targets.noteInApp(sessionId, false)
    if (home) noteWorkDir(key, home, event === 'end' ? undefined : cwd)
    if (tracked && event === 'stop') followStep(tracked)
    return tracked
  }

  /** The worktrees with comments for a conversation: it stays attached to them wherever it goes on. */
  function awaiting(key: string): string[] {
    return [...ws.sessions.values()].map(({ path }) => path).filter((path) => awaited(readComments(path)).has(key))
  }

  /** The Codex app has short helper threads that store nothing: they can take no comments, now or later. */
  function dropHelper(key: string): void {
    if (!ws.forgetAgent(key)) return
    for (const session of ws.sessions.values()) if (session.active) targets.readdressGone(session)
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

  function claimIn(place: AgentWorktree, agent: AgentSession, via: Delivery['via']): Given[] {
    const { worktree, worktreeId } = place
    // The hook waits for the answer, and there is a next step, or a pass that sends what waits.
    if (isBeingWritten(worktree)) return []
    try {
      const comments = claim(worktree, agent, via, { addressedOnly: !targets.takesAny(worktreeId, agent.key) })
      if (comments.length === 0) return []
      tellComments(host, worktreeId)
      return [{ ...place, comments }]
    } catch (error) {
      // What was claimed in the agent's other worktrees must still reach it.
      ws.emit('log', `couldn't hand over comments in ${worktree}: ${messageOf(error)}`)
      return []
    }
  }

  return {
    takeEvent(report, isListening) {
      const tracked = track(report)
      const via = viaOf(report)
      const isInTime = isListening && Date.now() <= report.deadline - HOOK_MARGIN_MS
      if (!tracked || !via || !isInTime || !keepsConversation(tracked.agent, report)) return NOTHING

      const { agent, worktrees } = tracked
      const hint = report.event === 'prompt' && tellsBrowser(agent) ? [browserHint()] : []
      const given = worktrees.flatMap((place) => claimIn(place, agent, via))
      const texts = given.map(({ worktree, comments }) =>
        deliveryPrompt(comments, { elsewhere: worktree === worktrees[0]?.worktree ? undefined : worktree }),
      )
      if (hint.length + texts.length === 0) return NOTHING
      const count = given.reduce((sum, { comments }) => sum + comments.length, 0)
      return { reply: { prompt: [...hint, ...texts].join('\n\n'), count }, given }
    },
    async endAnswer(given, wasTaken) {
      for (const { worktree, worktreeId, comments } of given) {
        try {
          if (wasTaken) {
            const state = await worktreeState(worktree, ws.get(worktreeId)?.base || 'HEAD')
            await whenWritten(worktree)
            setBaseline(worktree, comments, state)
          } else {
            await claims.unclaim(worktree, comments)
            tellComments(host, worktreeId)
          }
        } catch (error) {
          ws.emit('log', `couldn't note how comments were handed over in ${worktree}: ${messageOf(error)}`)
        }
      }
    },
  }
}

/** How comments reach an agent with this event, if they do: Cursor takes them at the end of a step alone. */
function viaOf({ kind, event }: AgentEvent): Delivery['via'] | undefined {
  return kind === 'cursor' && event !== 'stop' ? undefined : VIA[event]
}

/** Nothing of Cursor's is stored; another agent that stores nothing is a helper, which can't answer. */
function keepsConversation(agent: AgentSession, { event }: AgentEvent): boolean {
  return agent.kind === 'cursor' || !!transcriptOf(agent, { fresh: event === 'stop' })
}

const isFolder = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value)
