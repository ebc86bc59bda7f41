import { AGENT_NAMES } from '../../common/agent-kinds.ts'
import type { AgentEvent } from '../../common/records/agent-events.ts'
import type { AgentSession } from '../../common/records/agents.ts'
import { processInfo } from '../base/programs/processes.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'

/** What the tracker hears of a conversation when one of its agent's hooks fires. */
export type AgentReport = Pick<AgentEvent, 'kind' | 'sessionId' | 'cwd' | 'event'> &
  Partial<Pick<AgentEvent, 'earlier' | 'reason' | 'goesOn' | 'isAside' | 'isOurs' | 'parent'>>

/** A conversation, by its agent and the agent's own id of it. */
export type Conversation = Pick<AgentSession, 'kind' | 'sessionId'>

/** A worktree by its folder and its session id. */
export interface AgentWorktree {
  worktree: string
  worktreeId: string
}

const SHELL = /^(ba|da|fi|k|z)?sh$/
const RECENT_MS = 24 * 60 * 60 * 1000
const MOST_DAYS = 30

type Stored = Record<string, AgentSession[]>

/** Which conversations work, or worked, on which worktree. `agents.json` carries them over a restart. */
export class AgentSessions {
  readonly #persist: boolean
  readonly #onChange: () => void
  /** By worktree id, then by the conversation's key. */
  readonly #agents = new Map<string, Map<string, AgentSession>>()
  /** By key, when a conversation last reported anything, from wherever. */
  readonly #heard = new Map<string, number>()
  /** By key, the process that ran its last hook. */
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

  /** The worktree's conversations of the last day, the latest first. */
  in(id: string): AgentSession[] {
    const since = Date.now() - RECENT_MS
    return [...(this.#agents.get(id)?.values() ?? [])]
      .filter((agent) => agent.lastSeen > since)
      .sort((a, b) => b.lastSeen - a.lastSeen)
  }

  /** Notes what a conversation does in `worktrees`: the one it works in, then those it has left. */
  record(report: Omit<AgentReport, 'cwd'>, worktrees: readonly AgentWorktree[]): AgentSession {
    const key = keyOf(report)
    const known = this.find(key)
    if (report.event === 'end') {
      // Where and when it was last at work stays as it is: it may have been opened and closed without a word.
      this.follow(report)
      return { ...(known ?? sessionOf(report, 'idle')), state: 'idle' }
    }
    const base = sessionOf(report, stateAfter(report))
    const pid = this.#programOf(key, report.parent, known?.pid)
    const atHome = report.isOurs ? known?.atHome : base.lastSeen
    const session = { ...base, ...(pid && { pid }), ...(atHome && { atHome }) }
    this.#heard.set(key, session.lastSeen)
    const here = new Set(worktrees.map(({ worktreeId }) => worktreeId))
    for (const [id, others] of this.#agents) if (!here.has(id)) others.delete(key)
    for (const [nth, { worktreeId }] of worktrees.entries()) {
      this.#set(worktreeId, nth === 0 ? session : { ...session, elsewhere: worktrees[0]!.worktree })
    }
    this.#save()
    return session
  }

  /** Notes what a conversation does outside of all worktrees: where it is known it stays, at work or not. */
  follow(report: Omit<AgentReport, 'cwd'>): void {
    const key = keyOf(report)
    this.#heard.set(key, Date.now())
    if (isReplaced(report)) this.forget(key)
    else this.#setState(key, stateAfter(report))
  }

  /** A conversation as it is known on the worktree that it works in, or else where it once was. */
  find(key: string): AgentSession | undefined {
    const found = this.#holding(key).map((known) => known.get(key)!)
    return found.find(({ elsewhere }) => !elsewhere) ?? found[0]
  }

  /** Whether a report is of one that has no part in the work here: others do it, and what is said of that is for them. */
  isStranger(report: Pick<AgentReport, 'kind' | 'sessionId' | 'isAside'>, id: string): boolean {
    return report.isAside === true && !this.find(keyOf(report)) && this.in(id).length > 0
  }

  /** When a conversation last reported anything, in milliseconds; 0 when it hasn't since we started. */
  heardAt(key: string): number {
    return this.#heard.get(key) ?? 0
  }

  /** Attaches a conversation to one more worktree than the one it works in, `from`; nothing when it isn't known there. */
  lend(id: string, key: string, from: AgentWorktree): AgentSession | undefined {
    const agent = this.#agents.get(from.worktreeId)?.get(key)
    if (!agent) return undefined
    const lent = { ...agent, elsewhere: from.worktree }
    this.#set(id, lent)
    this.#changed()
    return lent
  }

  /** Attaches a conversation found on disk. */
  recall(id: string, conversation: Conversation): AgentSession {
    const agent = sessionOf(conversation, 'idle')
    this.#set(id, agent)
    this.#changed()
    return agent
  }

  /** For a turn that ended without telling. */
  setIdle(key: string): void {
    this.#setState(key, 'idle')
  }

  /** For one that goes on without telling. */
  setWorking(key: string): void {
    this.#setState(key, 'working')
  }

  /** Whether the conversation was known anywhere. */
  forget(key: string): boolean {
    const holding = this.#holding(key)
    for (const known of holding) known.delete(key)
    if (holding.length > 0) this.#changed()
    return holding.length > 0
  }

  /** Lets go of conversations that nobody asks for any more: of those on worktrees that are gone after a day. */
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

  /** The process of the agent's program, by the one that ran its hook: that may be a shell, which is gone after it. */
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
      // Only a restart would miss it, and the agent's next step tells it again.
    }
  }
}

const file = () => home('agents.json')

/** A conversation that begins, or is opened again, waits for the person. */
const stateAfter = ({ event, goesOn }: Pick<AgentReport, 'event' | 'goesOn'>) =>
  event === 'prompt' || event === 'edit' || goesOn ? 'working' : 'idle'

/** After "clear" a new conversation takes its place. One that merely ended can be resumed, where it was. */
const isReplaced = ({ event, reason }: Pick<AgentReport, 'event' | 'reason'>) => event === 'end' && reason === 'clear'

const keyOf = ({ kind, sessionId }: Conversation) => `${kind}:${sessionId}`

function sessionOf({ kind, sessionId }: Conversation, state: AgentSession['state']): AgentSession {
  return { key: keyOf({ kind, sessionId }), kind, name: AGENT_NAMES[kind], sessionId, state, lastSeen: Date.now() }
}
