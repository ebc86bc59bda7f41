import { AGENT_NAMES, canBeWoken, receivesWhileWorking, type WakeableKind } from '../../../../common/agent-kinds.ts'
import type { AgentKind, AgentSession } from '../../../../common/records/agents.ts'
import { currentChange, latestAgent } from '../../../core/change/changes.ts'
import { exportedPage, marks, pageState } from '../../../core/state/state.ts'

/** The agents that a new conversation can be started with, in the order in which they are offered. */
const STARTABLE = Object.keys({ codex: true, claude: true } satisfies Record<WakeableKind, true>) as WakeableKind[]

/** Who can be written to about a change. */
export interface Recipients {
  /** The page was saved: it reaches nobody. */
  saved: boolean
  /** The change is someone else's, checked out to review it. */
  review: boolean
  agents: readonly AgentSession[]
  /** Some agent is connected, so that one may come. */
  connected: boolean
  /** Whom a new conversation can be started with. */
  kinds: readonly WakeableKind[]
  /** The one of them to begin with. */
  fresh?: WakeableKind
}

/** Those of the open change. */
export function recipients(): Recipients {
  const { changes } = pageState
  const change = currentChange()
  const { hooks } = marks
  const kinds = exportedPage ? [] : STARTABLE.filter((kind) => hooks[kind])
  return {
    saved: exportedPage,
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

/** Of the agents that can be started the one seen last, wherever that was. */
export function freshKind(kinds: readonly WakeableKind[], seen: readonly AgentSession[]): WakeableKind | undefined {
  const able = seen.filter(({ kind }) => (kinds as readonly AgentKind[]).includes(kind))
  return (latestAgent({ agents: able })?.kind as WakeableKind | undefined) ?? kinds[0]
}

/** "new:codex" is a new conversation with Codex, where that can be started. */
export function newKind(to: string, { kinds }: Pick<Recipients, 'kinds'>): WakeableKind | undefined {
  return kinds.find((kind) => to === `new:${kind}`)
}

/** Whom a comment goes to unless the person says otherwise; empty for whoever comes. */
export function defaultSendTo({ agents, review, fresh }: Recipients): string {
  return latestAgent({ agents: [...agents] })?.key ?? (review && fresh ? `new:${fresh}` : '')
}

/** The person's choice, or what takes its place when that agent has gone. */
export function sendToNow(chosen: string, who: Recipients): string {
  const stands = who.agents.some(({ key }) => key === chosen) || (who.review && newKind(chosen, who))
  return stands ? chosen : defaultSendTo(who)
}

/** The agent with this key, while it is on the change. */
export function agentByKey(key: string | undefined, { agents }: Recipients): AgentSession | undefined {
  return agents.find((agent) => agent.key === key)
}

/** When the composer's comment will reach its agent. */
export function composerHint(to: string, who: Recipients): string {
  if (who.saved) return 'Saved in this page · Copy as prompt sends it'
  if (newKind(to, who)) return 'Starts in this review’s checkout · it can edit files there'
  const agent = agentByKey(to, who) ?? latestAgent({ agents: [...who.agents] })
  if (!agent) {
    return who.connected
      ? 'Delivered when an agent starts here'
      : "No agent connected · it's included in Copy as prompt"
  }
  const { name, kind, state } = agent
  if (state === 'working') {
    return `${name} gets this ${receivesWhileWorking(kind) ? 'after its next tool call' : 'when it finishes its step'}`
  }
  return canBeWoken(kind)
    ? `${name} is idle · it gets this right away`
    : `${name} gets this when it next finishes a step`
}

/** How an agent can be asked to fix something, in words for a button. */
export function fixAction(to: string, who: Recipients): { label: string; mode: 'ask' | 'copy' } {
  const start = newKind(to, who)
  const name = start ? AGENT_NAMES[start] : (agentByKey(to, who) ?? latestAgent({ agents: [...who.agents] }))?.name
  if (name) return { label: `Ask ${name} to fix`, mode: 'ask' }
  return !who.saved && who.connected
    ? { label: 'Ask agent to fix', mode: 'ask' }
    : { label: 'Copy fix prompt', mode: 'copy' }
}

/** Says that a new conversation has begun, or that one under way gets the comment. */
export function newConversationToast(kind: WakeableKind, queued: boolean): string {
  const name = AGENT_NAMES[kind]
  return queued ? `${name} gets it when it finishes this step` : `Started a new ${name} conversation`
}

/** Enough of a conversation's id to tell it from others. */
export function shortSessionId(id: string): string {
  return (id.match(/[\da-f]{4,}/gi)?.at(-1) ?? id).slice(-6)
}
