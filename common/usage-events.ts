import { AGENT_KINDS } from './agent-kinds.ts'
import { FEEDBACK_KINDS } from './feedback-kinds.ts'
import { RISK_KINDS } from './risk-kinds.ts'

/** The allowed values of a property: one of these words, a whole number, or a version number. */
type Allowed = readonly string[] | 'count' | 'version'

interface EventRule {
  /** Whether the page may send the event, not only the engine. */
  page?: true
  properties: Readonly<Record<string, Allowed>>
}

const WALKS = ['change', 'comment'] as const

/** All usage events with their properties. Nothing else is sent, so events can't contain names from the user's code. */
export const EVENTS = {
  'app opened': { page: true, properties: { surface: ['desktop', 'browser'] } },
  'setup opened': { page: true, properties: { step: ['welcome', 'project', 'agents'] } },
  'setup step': { page: true, properties: { step: ['project', 'agents', 'pick'] } },
  'work picked': { page: true, properties: { from: ['setup', 'menu'], shown: 'count', hidden: 'count' } },
  'setup finished': { page: true, properties: { agents: 'count', project: ['added', 'none'] } },
  'change opened': { page: true, properties: { kind: ['worktree', 'review'] } },
  'walkthrough opened': { page: true, properties: { kind: WALKS } },
  'walkthrough finished': { page: true, properties: { kind: WALKS } },
  'sign-in email sent': { properties: { mode: ['signup', 'login'] } },
  'signed in': { properties: { method: ['code', 'link'] } },
  'signed out': { properties: {} },
  'project added': { properties: { worktrees: 'count' } },
  'agent connected': { properties: { agent: AGENT_KINDS } },
  'agent disconnected': { properties: { agent: AGENT_KINDS } },
  'agent started': { properties: { agent: AGENT_KINDS } },
  'review started': { properties: { kind: ['branch', 'pr'] } },
  'change analyzed': { properties: { files: 'count' } },
  'analysis failed': { properties: {} },
  'walkthrough written': { properties: { kind: WALKS } },
  'walkthrough shared': { properties: { kind: WALKS, steps: 'count' } },
  'risks written': { properties: { risks: 'count' } },
  risk: {
    page: true,
    properties: {
      level: ['must', 'check'],
      kind: RISK_KINDS,
      action: ['notified', 'sent', 'checked', 'wrong', 'fixed'],
    },
  },
  'why asked': { properties: { on: ['lines', 'file', 'step'] } },
  'comment sent': {
    properties: {
      from: ['code', 'browser'],
      on: ['line', 'file', 'map', 'change', 'message', 'page'],
      comments: 'count',
    },
  },
  'feedback sent': { properties: { kind: [...FEEDBACK_KINDS, 'none'] } },
  'app updated': { properties: { from: 'version' } },
  'ai turned on': { properties: {} },
  'ai turned off': { properties: {} },
} as const satisfies Record<string, EventRule>

export type UsageEvent = keyof typeof EVENTS

export type PageEvent = { [E in UsageEvent]: (typeof EVENTS)[E] extends { page: true } ? E : never }[UsageEvent]

type Value<A> = A extends readonly (infer Word)[] ? Word : A extends 'count' ? number : string

type Properties<E extends UsageEvent> = {
  [P in keyof (typeof EVENTS)[E]['properties']]: Value<(typeof EVENTS)[E]['properties'][P]>
}

/** The arguments after an event's name: its properties, if it has any. */
export type EventDetails<E extends UsageEvent> = keyof Properties<E> extends never ? [] : [properties: Properties<E>]

/** Returns the rule of an event, or undefined if there is no such event. */
export function ruleOf(event: string): EventRule | undefined {
  return Object.hasOwn(EVENTS, event) ? EVENTS[event as UsageEvent] : undefined
}
