import { AGENT_KINDS, AGENT_NAMES, canBeWoken, receivesWhileWorking } from '../../../common/agent-kinds.ts'
import { assertNever } from '../../../common/assert-never.ts'
import { isAsk } from '../../../common/is-ask.ts'
import { lastAgentTurn } from '../../../common/last-agent-turn.ts'
import type { AgentKind, AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { agentStateText, defaultAgent } from '../../core/change/changes.ts'
import { clock } from '../../kit/pieces/text.ts'

/** The states of a comment, the most urgent first. */
const THREAD_STATES = ['new', 'replied', 'working', 'received', 'waiting', 'seen'] as const

export type ThreadState = (typeof THREAD_STATES)[number]

/** Everything besides a comment that its state depends on. */
export interface Around {
  saved: boolean
  /** The agents of the comment's change. */
  agents: readonly AgentSession[]
  /** Which kinds of agents are connected. */
  hooks: Partial<Record<AgentKind, boolean>>
  /**
   * Whether comments are held because they didn't reach their agent, and when the page noticed this, in milliseconds.
   */
  held: boolean
  heldSince?: number
  /** Why they didn't reach it, in a sentence. */
  failure?: string
  now: number
}

/** Whether it is a message about the whole change. */
export const isMessage = ({ source }: Comment) => source?.kind === 'message'

/**
 * Whether an agent is waiting for the user's answer. Questions are stored as resolved, so their status doesn't tell.
 */
export function needsAnswer(comment: Comment): boolean {
  if (!isAsk(comment)) return false
  const { answered, dismissed } = comment.source
  return !answered && !dismissed && !comment.turns?.some((turn) => turn.by === 'you')
}

export function agentNameOf(comment: Comment, agents: readonly AgentSession[]): string {
  const { delivered, to } = comment
  return lastAgentTurn(comment)?.name ?? delivered?.name ?? agents.find(({ key }) => key === to)?.name ?? 'Agent'
}

export function threadState(comment: Comment, around: Pick<Around, 'agents'>): ThreadState {
  return comment.unseen ? 'new' : stateOnceSeen(comment, around)
}

/** Returns the state that a comment has once its answers are read. */
function stateOnceSeen(comment: Comment, { agents }: Pick<Around, 'agents'>): Exclude<ThreadState, 'new'> {
  const { turns, delivered } = comment
  if (isSettled(comment)) return 'seen'
  if (turns?.at(-1)?.by === 'agent') return 'replied'
  if (!delivered) return 'waiting'
  return agents.some(({ key, state }) => key === delivered.to && state === 'working') ? 'working' : 'received'
}

export function threadStatusText(comment: Comment, around: Around): string {
  const { resolvedBy, resolvedAt, turns, delivered } = comment
  const state = stateOnceSeen(comment, around)
  switch (state) {
    case 'seen': {
      const by = resolvedBy === 'agent' ? agentNameOf(comment, around.agents) : 'you'
      return `resolved by ${by}${resolvedAt ? ` ${clock(resolvedAt)}` : ''}`
    }
    case 'replied':
      return `replied ${clock(turns!.at(-1)!.at)}`
    case 'waiting':
      return waitingWord(around)
    case 'working':
      return `${delivered!.name} working`
    case 'received':
      return `with ${delivered!.name} · ${clock(delivered!.at)}`
    default:
      return assertNever(state)
  }
}

/** Describes comments that no agent has received. No agent will get those of an exported page. */
export function waitingWord({ saved, held }: Pick<Around, 'saved' | 'held'>): string {
  if (saved) return 'saved'
  return held ? 'not sent' : 'waiting'
}

export function threadTimeline(comment: Comment, around: Around): string {
  const { createdAt, turns = [], delivered, resolvedBy, resolvedAt, status } = comment
  const parts = [
    `Sent ${clock(createdAt)}`,
    ...turns.map(({ by, name, kind, at }) => {
      if (by === 'you') return `you wrote back ${clock(at)}`
      return `${name ?? 'agent'} ${kind === 'resolve' ? 'resolved' : 'replied'} ${clock(at)}`
    }),
    delivered && `received by ${delivered.name} ${clock(delivered.at)} (${delivered.via})`,
    resolvedBy === 'you' && resolvedAt && `resolved by you ${clock(resolvedAt)}`,
    status === 'open' && !delivered && (around.saved ? 'saved in this page' : waitingSentence(comment, around)),
  ]
  return parts.filter(Boolean).join(' → ')
}

/** Explains why a comment is still waiting. */
function waitingSentence({ to }: Comment, { agents, hooks }: Around): string {
  const [first] = agents
  if (!first) return `Waiting for an agent. ${noAgentText(hooks)}`
  const agent = to ? agents.find(({ key }) => key === to) : first
  if (!agent) return 'Waiting: the agent session it was for is no longer attached.'
  const { name, kind, state } = agent
  if (state === 'working') {
    return `Waiting: ${name} is working and gets this ${receivesWhileWorking(kind) ? 'after its next tool call' : 'when it finishes its current step'}.`
  }
  return `Waiting: ${name} is idle. It gets this with your next message to it${canBeWoken(kind) ? ', or send it now' : ''}.`
}

function noAgentText(hooks: Around['hooks']): string {
  const names = AGENT_KINDS.filter((kind) => hooks[kind]).map((kind) => AGENT_NAMES[kind])
  if (names.length === 0) {
    const others = AGENT_KINDS.filter((kind) => kind !== 'codex').join(', ')
    return `No agent is connected. Run quillmap hooks --install codex (or ${others}) and the agent working here receives your comments.`
  }
  return `No agent has worked here since the ${names.join(' and ')} hooks were set up. An agent shows up after its next step in this worktree.`
}

/** Returns the most urgent state of some comments, those that have it, and a tooltip about all of them. */
export function summarize(comments: readonly Comment[], around: Pick<Around, 'agents' | 'saved'>) {
  const groups = THREAD_STATES.map((state) => ({
    state,
    own: comments.filter((comment) => threadState(comment, around) === state),
  })).filter(({ own }) => own.length > 0)
  const [most] = groups
  if (!most) return undefined
  return { ...most, tip: groups.map(({ state, own }) => groupWords(state, own, around)).join(' · ') }
}

function groupWords(
  state: ThreadState,
  own: readonly Comment[],
  { agents, saved }: Pick<Around, 'agents' | 'saved'>,
): string {
  const [first] = own as [Comment]
  const count = own.length
  const withAgent = () => `${count} with ${first.delivered!.name} since ${clock(first.delivered!.at)}`
  switch (state) {
    case 'new': {
      const replies = count === 1 ? 'reply' : 'replies'
      return `${count} new ${allResolved(own) ? 'resolved' : replies} from ${agentNameOf(first, agents)}`
    }
    case 'replied':
      return `${count} replied`
    case 'working':
      return `${withAgent()} · working`
    case 'received':
      return withAgent()
    case 'waiting':
      return `${count} ${saved ? 'saved' : 'waiting'}`
    case 'seen':
      return `${count} resolved`
    default:
      return assertNever(state)
  }
}

/** Questions of agents are stored as resolved, even if they aren't answered yet. */
const isSettled = (comment: Comment) => comment.status === 'resolved' && !needsAnswer(comment)

export const allResolved = (comments: readonly Comment[]) => comments.every(isSettled)

/** How the delivery of the user's last message is going. */
export interface DeliveryLine {
  text: string
  /** The agent is working on it. */
  working?: true
  /** When the text has to change without an event, in milliseconds. */
  due?: number
  /** The agent to which the user can send it, because it isn't sent automatically. */
  sendTo?: AgentSession
}

/** Where the comments of an exported page are, and how an agent gets them. */
export const SAVED_HINT = 'Saved in this page · Copy as prompt sends it'

const SENDING_MS = 15_000
const STARTING_MS = 120_000

/** Returns undefined if the agent wrote last or if nothing has to be delivered. */
export function deliveryLine(comment: Comment, around: Around): DeliveryLine | undefined {
  const { delivered, to, status } = comment
  const { agents, now, saved, held, heldSince = 0, failure } = around
  const written = writtenLast(comment)
  if (!written) return undefined
  if (delivered) return deliveredLine(delivered, around)
  if (status !== 'open') return undefined
  if (saved) return { text: SAVED_HINT }
  const agent = agents.find(({ key }) => key === to) ?? defaultAgent({ agents })
  if (!agent || !canBeWoken(agent.kind) || to?.startsWith('new:')) return { text: 'Waiting to be delivered' }
  const { name, state } = agent
  if (state === 'working') return { text: `${name} gets it at its next step` }
  const due = Date.parse(written) + SENDING_MS
  // A message written after the failure gets an attempt of its own.
  const hasFailed = held && Date.parse(written) < heldSince
  if (now < due && !hasFailed) return { text: `Sending to ${name}…`, due }
  const why = failure ? `: ${failure}` : ''
  return { text: held ? `Didn't reach ${name}${why}` : 'Not sent yet', sendTo: agent }
}

/** Returns when the user wrote last, unless an agent has replied since. */
function writtenLast({ turns = [], createdAt, status, source }: Comment): string | undefined {
  const last = turns.at(-1)
  if (last) return last.by === 'you' ? last.at : undefined
  return status === 'open' && source?.kind !== 'share' && source?.kind !== 'ask' ? createdAt : undefined
}

function deliveredLine(
  { to, name, at, via }: NonNullable<Comment['delivered']>,
  { agents, now }: Around,
): DeliveryLine {
  const agent = agents.find(({ key }) => key === to)
  const time = Date.parse(at)
  const inBackground = via === 'sent automatically' || via === 'sent now'
  const isThere = agent !== undefined && agent.lastSeen > time
  if (agent?.asks) return { text: `${name} ${agentStateText(agent)}` }
  if (agent?.state === 'working' && (!inBackground || isThere))
    return { text: `${name} is working on it`, working: true }
  const due = time + STARTING_MS
  if (inBackground && !isThere && now < due) return { text: `${name} has it, starting…`, due }
  return { text: `Received by ${name} ${clock(at)}` }
}
