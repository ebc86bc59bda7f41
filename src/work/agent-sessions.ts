import { AGENT_NAMES } from '../../common/agent-kinds.ts'
import { inRecipientOrder, recipientOf } from '../../common/recipient-rule.ts'
import type { AgentEvent } from '../../common/records/agent-events.ts'
import type { AgentSession } from '../../common/records/agents.ts'
import { processInfo } from '../base/programs/processes.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import type { Replacement } from './change/change-names.ts'

/** The part of a hook event that the tracker needs. */
export type AgentReport = Pick<AgentEvent, 'kind' | 'sessionId' | 'cwd' | 'event'> &
  Partial<Pick<AgentEvent, 'earlier' | 'reason' | 'goesOn' | 'isAside' | 'edited' | 'isOurs' | 'parent'>>

export type Conversation = Pick<AgentSession, 'kind' | 'sessionId'>

/** The path of a worktree, and its change id. */
export interface AgentWorktree {
  worktree: string
  worktreeId: string
}

const SHELL = /^(ba|da|fi|k|z)?sh$/
const RECENT_MS = 24 * 60 * 60 * 1000
const MOST_DAYS = 30

type Stored = Record<string, AgentSession[]>

/** The conversations of each worktree, stored in `agents.json`. */
export class AgentSessions {
  readonly #persist: boolean
  readonly #onChange: () => void
  /** By change id, then by conversation key. */
  readonly #agents = new Map<string, Map<string, AgentSession>>()
  /** Time of the latest report by conversation key, including reports from other folders. */
  readonly #heard = new Map<string, number>()
  /** Process that ran the latest hook, by conversation key. */
  readonly #parents = new Map<string, number>()

  constructor({ persist, onChange }: { persist: boolean; onChange: () => void }) {
    this.#persist = persist
    this.#onChange = onChange
    if (!persist) return
    for (const [id, sessions] of Object.entries(readJson<Stored>(file(), {}))) {
      const sound = Array.isArray(sessions) ? sessions.filter((agent) => agent?.key && agent.lastSeen) : []
      this.#agents.set(id, new Map(sound.map((agent) => [agent.key, agent])))
    }
  }

  /** Returns the conversations of the last 24 hours. The first one gets the comments. */
  in(id: string): AgentSession[] {
    const since = Date.now() - RECENT_MS
    return inRecipientOrder([...(this.#agents.get(id)?.values() ?? [])].filter((agent) => agent.lastSeen > since))
  }

  /**
   * Records what a conversation does. `worktrees` starts with the one it works in, followed by those it has left. `edited`
   * is the id of the one in which it has just changed a file.
   */
  record(report: Omit<AgentReport, 'cwd'>, worktrees: readonly AgentWorktree[], edited?: string): AgentSession {
    const key = keyOf(report)
    const known = this.find(key)
    if (report.event === 'end') {
      // Keep the time and the worktrees: the user may only have opened and closed the conversation.
      this.follow(report)
      return { ...(known ?? sessionOf(report, 'idle')), state: 'idle' }
    }
    const base = sessionOf(report, stateAfter(report))
    const pid = this.#programOf(key, report.parent, known?.pid)
    const atHome = report.isOurs ? known?.atHome : base.lastSeen
    const isAside = report.isOurs ? known?.isAside : report.isAside
    const session = { ...base, ...(pid && { pid }), ...(atHome && { atHome }), ...(isAside && { isAside }) }
    this.#heard.set(key, session.lastSeen)
    const here = new Set(worktrees.map(({ worktreeId }) => worktreeId))
    // Right after a restart, the worktrees of its subagents aren't known yet, but it still gets the comments there.
    for (const [id, others] of this.#agents) if (!here.has(id) && !others.get(key)?.byHelper) others.delete(key)
    for (const [nth, { worktreeId }] of worktrees.entries()) {
      const before = this.#agents.get(worktreeId)?.get(key)
      const changedAt = edited === worktreeId ? session.lastSeen : before?.changedAt
      const { byHelper, changedBefore } = before ?? {}
      const elsewhere = nth > 0 && { elsewhere: worktrees[0]!.worktree }
      this.#set(worktreeId, {
        ...session,
        ...elsewhere,
        ...(byHelper && { byHelper }),
        ...(changedAt && { changedAt }),
        ...(changedBefore && { changedBefore }),
      })
    }
    this.#save()
    return session
  }

  /** Updates the state of a conversation, but not the worktrees it belongs to. */
  follow(report: Omit<AgentReport, 'cwd'>): void {
    const key = keyOf(report)
    this.#heard.set(key, Date.now())
    if (isReplaced(report)) this.forget(key)
    else this.#setState(key, stateAfter(report))
  }

  /** Returns a conversation, preferably as listed on the worktree where it works now. */
  find(key: string): AgentSession | undefined {
    const found = this.#holding(key).map((known) => known.get(key)!)
    return found.find(({ elsewhere }) => !elsewhere) ?? found[0]
  }

  /** Whether a one-off run needn't be listed with a change, because another conversation gets the comments there. */
  isStranger(report: Omit<AgentReport, 'cwd'>, id: string, edited?: string): boolean {
    const { isAside } = report
    if (!isAside || this.find(keyOf(report))) return false
    const own = { ...sessionOf(report, 'working'), isAside, ...(edited === id && { changedAt: Date.now() }) }
    return recipientOf(undefined, [...this.in(id), own]) !== own
  }

  /** Returns the time of the latest report in milliseconds, or 0 if there was none since the engine started. */
  lastReportAt(key: string): number {
    return this.#heard.get(key) ?? 0
  }

  /** Lists a conversation on another worktree, too. Returns undefined if it isn't listed on `from`. */
  lend(id: string, key: string, from: AgentWorktree): AgentSession | undefined {
    const agent = this.#agents.get(from.worktreeId)?.get(key)
    if (!agent) return undefined
    const lent = { ...agent, elsewhere: from.worktree, changedAt: undefined, changedBefore: undefined }
    this.#set(id, lent)
    this.#changed()
    return lent
  }

  /** Called when a subagent of a conversation has worked in a worktree. `edited`: it has changed a file. */
  noteHelper(id: string, key: string, edited: boolean): void {
    const agent = this.#agents.get(id)?.get(key)
    // In its own worktree, it is listed anyway.
    const isNew = agent?.elsewhere !== undefined && !agent.byHelper
    if (!agent || !(isNew || edited)) return
    this.#set(id, { ...agent, ...(isNew && { byHelper: true }), ...(edited && { changedAt: Date.now() }) })
    this.#changed()
  }

  /** Returns when a conversation last changed a file in a worktree, in milliseconds, or 0. */
  lastEditAt(id: string): number {
    return Math.max(0, ...[...(this.#agents.get(id)?.values() ?? [])].map(({ changedAt = 0 }) => changedAt))
  }

  /** Called when a worktree has another change. Remembers who has made the previous one, which may come back. */
  swapEdits(id: string, { before, now, until }: Replacement): void {
    for (const agent of this.#agents.get(id)?.values() ?? []) {
      const { [now]: own, ...past }: Record<string, number> = agent.changedBefore ?? {}
      const { changedAt = 0 } = agent
      const isNew = changedAt > until
      if (changedAt > 0 && !isNew) past[before] = changedAt
      this.#set(id, { ...agent, changedAt: isNew ? changedAt : own, changedBefore: past })
    }
    this.#changed()
  }

  /** Returns the conversation that last changed a worktree, even if that was days ago. */
  lastEditor(id: string): AgentSession | undefined {
    const [last] = inRecipientOrder([...(this.#agents.get(id)?.values() ?? [])])
    return last?.changedAt ? last : undefined
  }

  /** Lists a conversation that was found on disk. Keeps what is known about it, except for its process. */
  recall(id: string, conversation: Conversation): AgentSession {
    const { pid, ...known }: Partial<AgentSession> = this.#agents.get(id)?.get(keyOf(conversation)) ?? {}
    const agent = { ...known, ...sessionOf(conversation, 'idle') }
    this.#set(id, agent)
    this.#changed()
    return agent
  }

  /** Called when a turn has ended without a hook event. */
  setIdle(key: string): void {
    this.#setState(key, 'idle')
  }

  /** Called when a conversation continues without a hook event. */
  setWorking(key: string): void {
    this.#setState(key, 'working')
  }

  /** Removes a conversation from all worktrees. Returns false if it wasn't listed. */
  forget(key: string): boolean {
    const holding = this.#holding(key)
    for (const known of holding) known.delete(key)
    if (holding.length > 0) this.#changed()
    return holding.length > 0
  }

  /** Deletes conversations without activity for 30 days, or for one day if their worktree is gone. */
  prune(isGone: (id: string) => boolean): void {
    const now = Date.now()
    let isSame = true
    for (const [id, known] of this.#agents) {
      const since = now - (isGone(id) ? 1 : MOST_DAYS) * RECENT_MS
      for (const { key, lastSeen } of known.values()) if (lastSeen < since) isSame = !known.delete(key)
      if (known.size === 0) isSame = !this.#agents.delete(id)
    }
    if (!isSame) this.#save()
  }

  #setState(key: string, state: AgentSession['state']): void {
    const others = this.#holding(key).filter((known) => known.get(key)?.state !== state)
    for (const known of others) known.set(key, { ...known.get(key)!, state })
    if (others.length > 0) this.#changed()
  }

  /**
   * Returns the agent's own process. The hook may run in a shell that the agent has started only for it. Without
   * `processInfo`, a process that has run two successive hooks is the agent.
   */
  #programOf(key: string, parent: number | undefined, known: number | undefined): number | undefined {
    if (!parent) return undefined
    const info = processInfo(parent)
    if (info) return SHELL.test(info.name) ? info.parent : parent
    const before = this.#parents.get(key) ?? known
    this.#parents.set(key, parent)
    return parent === before ? parent : undefined
  }

  #holding(key: string): Map<string, AgentSession>[] {
    return [...this.#agents.values()].filter((known) => known.has(key))
  }

  #set(id: string, agent: AgentSession): void {
    const known = this.#agents.get(id) ?? new Map<string, AgentSession>()
    this.#agents.set(id, known.set(agent.key, agent))
  }

  #changed(): void {
    this.#save()
    this.#onChange()
  }

  #save(): void {
    if (!this.#persist) return
    const stored: Stored = Object.fromEntries([...this.#agents].map(([id, known]) => [id, [...known.values()]]))
    try {
      writeJson(file(), stored)
    } catch {
      // Not fatal: only a restart needs the file, and the next event writes it again.
    }
  }
}

const file = () => home('agents.json')

/** A conversation that was just started or reopened waits for the user. */
const stateAfter = ({ event, goesOn }: Pick<AgentReport, 'event' | 'goesOn'>) =>
  event === 'prompt' || event === 'edit' || goesOn ? 'working' : 'idle'

/** After "clear", a new conversation replaces this one. In all other cases it can be resumed. */
const isReplaced = ({ event, reason }: Pick<AgentReport, 'event' | 'reason'>) => event === 'end' && reason === 'clear'

const keyOf = ({ kind, sessionId }: Conversation) => `${kind}:${sessionId}`

function sessionOf({ kind, sessionId }: Conversation, state: AgentSession['state']): AgentSession {
  return { key: keyOf({ kind, sessionId }), kind, name: AGENT_NAMES[kind], sessionId, state, lastSeen: Date.now() }
}
