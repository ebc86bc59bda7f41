import { AGENT_NAMES, canBeWoken, receivesWhileWorking, type WakeableKind } from '../../../../common/agent-kinds.ts'
import type { AgentKind, AgentSession } from '../../../../common/records/agents.ts'
import { agentStateText, currentChange, defaultAgent } from '../../../core/change/changes.ts'
import { engineIsLost } from '../../../core/engine/engine-events.ts'
import { exportedPage, marks, pageState } from '../../../core/state/state.ts'
import { SAVED_HINT } from '../../model/thread-state.ts'

/** The agents with which a conversation can be started, in the order of the menu. */
const STARTABLE = Object.keys({ codex: true, claude: true } satisfies Record<WakeableKind, true>) as WakeableKind[]

/** The possible recipients of messages about a change. */
export interface Recipients {
  /** Whether the page was exported, so it can't reach any agent. */
  saved: boolean
  /** Whether the engine has stopped, so that nothing can be sent until it is back. */
  stopped: boolean
  /** Whether it is someone else's change, checked out for a review. */
  review: boolean
  agents: readonly AgentSession[]
  /** Whether any kind of agent is connected, so that one may still start here. */
  connected: boolean
  /** The agents with which a new conversation can be started. */
  kinds: readonly WakeableKind[]
  /** The default among them. */
  fresh?: WakeableKind
}

export function recipients(): Recipients {
  const { changes } = pageState
  const change = currentChange()
  const { hooks } = marks
  const kinds = exportedPage ? [] : STARTABLE.filter((kind) => hooks[kind])
  return {
    saved: exportedPage,
    stopped: engineIsLost(),
    review: change?.review !== undefined,
    agents: exportedPage ? [] : (change?.agents ?? []),
    connected: Object.values(hooks).some(Boolean),
    kinds,
    fresh: freshKind(
      kinds,
      changes.flatMap(({ agents }) => agents),
    ),
  }
}

/** Returns the one of these kinds that was seen last in any change, or else the first. */
export function freshKind(kinds: readonly WakeableKind[], seen: readonly AgentSession[]): WakeableKind | undefined {
  const able = seen.filter(({ kind }) => (kinds as readonly AgentKind[]).includes(kind))
  const [latest] = able.toSorted((a, b) => b.lastSeen - a.lastSeen)
  return (latest?.kind as WakeableKind | undefined) ?? kinds[0]
}

/** Returns the agent to start for a recipient like "new:codex". Undefined for any other, or if it can't be started. */
export function newKind(to: string, { kinds }: Pick<Recipients, 'kinds'>): WakeableKind | undefined {
  return kinds.find((kind) => to === `new:${kind}`)
}

/** Returns the default recipient. Empty for the next agent that starts here. */
export function defaultSendTo({ agents, review, fresh }: Recipients): string {
  return defaultAgent({ agents })?.key ?? (review && fresh ? `new:${fresh}` : '')
}

/** Returns the chosen recipient, or the default if that agent is gone. */
export function sendToNow(chosen: string, who: Recipients): string {
  const stands = who.agents.some(({ key }) => key === chosen) || (who.review && newKind(chosen, who))
  return stands ? chosen : defaultSendTo(who)
}

export function agentByKey(key: string | undefined, { agents }: Recipients): AgentSession | undefined {
  return agents.find((agent) => agent.key === key)
}

export const STOPPED_HINT = 'Quillo isn’t running · your text stays here'

export function composerHint(to: string, who: Recipients): string {
  if (who.saved) return SAVED_HINT
  if (who.stopped) return STOPPED_HINT
  if (newKind(to, who)) return 'Starts in this review’s checkout · it can edit files there'
  const agent = agentByKey(to, who) ?? defaultAgent(who)
  if (!agent) {
    return who.connected
      ? 'Delivered when an agent starts here'
      : "No agent connected · it's included in Copy as prompt"
  }
  const { name, kind, state, asks } = agent
  if (asks) return answerFirst(agent)
  if (state === 'working') {
    return `${name} gets this ${receivesWhileWorking(kind) ? 'after its next tool call' : 'when it finishes its step'}`
  }
  return canBeWoken(kind)
    ? `${name} is idle · it gets this right away`
    : `${name} gets this when it next finishes a step`
}

/** The hint for messages to an agent that waits for the user. */
export const answerFirst = (agent: AgentSession) =>
  `${agent.name} ${agentStateText(agent)} · gets this after your answer`

/** Returns the label of the button that asks an agent to fix something, and whether it can only copy the request. */
export function fixAction(to: string, who: Recipients): { label: string; mode: 'ask' | 'copy' } {
  const start = newKind(to, who)
  const name = start ? AGENT_NAMES[start] : (agentByKey(to, who) ?? defaultAgent(who))?.name
  if (name) return { label: `Ask ${name} to fix`, mode: 'ask' }
  return !who.saved && who.connected
    ? { label: 'Ask agent to fix', mode: 'ask' }
    : { label: 'Copy fix prompt', mode: 'copy' }
}

/** The message after a new conversation was started, or if a running one gets the comment (`queued`). */
export function newConversationToast(kind: WakeableKind, queued: boolean): string {
  const name = AGENT_NAMES[kind]
  return queued ? `${name} gets it when it finishes this step` : `Started a new ${name} conversation`
}

/** The message after a comment was sent or, without an agent, only stored. */
export function sentToast({ saved, agents }: Recipients, first: boolean): string {
  if (saved) return 'Saved in this page'
  if (agents.length === 0) return 'Saved for the next agent here'
  return first ? 'Sent · do this first' : 'Sent to the agent'
}

/** Returns enough of a conversation's id to distinguish it from others. */
export function shortSessionId(id: string): string {
  return (id.match(/[\da-f]{4,}/gi)?.at(-1) ?? id).slice(-6)
}
