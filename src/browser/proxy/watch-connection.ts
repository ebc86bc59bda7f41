import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import { objectIn } from '../../../common/json-values.ts'
import type { TabOwner } from '../tabs/tab-owners.ts'
import { textFrame, WsReader } from './ws-reader.ts'

export interface TabBook {
  /** Marks a tab as used now. */
  touchTab(id: string): void
  /** An agent does something in a tab now. */
  noteAgent(id: string): void
  tabOwner(id: string): TabOwner | undefined
  setTabOwner(id: string, dir: string): void
  /** Whether two folders belong to one change. */
  isSameWork(one: string, other: string): boolean
}

/** An agent's connection, with a reader for each direction. */
export interface WatchedConnection {
  agent: WsReader
  browser: WsReader
  /** To be called when a tab was given to somebody. */
  ownersChanged(): void
  /** Gives a tab the size again that this agent gave it. */
  restoreSize(tab: string): void
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: { sessionId?: string; waitingForDebugger?: boolean; targetInfo?: Partial<Protocol.Target.TargetInfo> }
  result?: { targetId?: string }
}

/** A page that the agent hasn't been told of, since it may be the answer to what it asked for. */
interface Undecided {
  sessionId: string
  text: string
}

/**
 * Learns from what an agent and the browser tell each other which tabs are the agent's: those that it opens or navigates, and
 * those that open from these. They belong to `folder`, where the agent works. Of other changes' tabs the agent hears nothing:
 * its tool would work in the first that it hears of. What goes on to either side is given to `toAgent` and `toBrowser`.
 */
export function watchConnection(
  folder: string | undefined,
  { touchTab, noteAgent, tabOwner, setTabOwner, isSameWork }: TabBook,
  toAgent: (bytes: Buffer) => void,
  toBrowser: (bytes: Buffer) => void,
): WatchedConnection {
  /** Requests for a new tab that wait for their answer. */
  const creating = new Set<string>()
  const undecided = new Map<string, Undecided>()
  /** The page that each debugging session is attached to, of those that the agent knows. */
  const pages = new Map<string, string>()
  const mine = new Set<string>()
  /** Pages that the agent isn't told of, and the sessions that they had for a moment. */
  const kept = new Set<string>()
  const left = new Set<string>()
  /** What the agent asked for when it gave a session's page a size. */
  const sizes = new Map<string, object>()
  /** What we ask ourselves has numbers that no agent uses. */
  let asked = 0

  const ask = (message: Message & { params?: object }) =>
    agent.insert(textFrame(JSON.stringify({ id: --asked, ...message }), true))
  const detach = (sessionId: string) => ask({ method: 'Target.detachFromTarget', params: { sessionId } })

  const claim = (tab: string) => {
    mine.add(tab)
    touchTab(tab)
    if (folder !== undefined) setTabOwner(tab, folder)
  }

  const claimPopup = (tab: string, opener: string) => {
    if (mine.has(tab) || tabOwner(tab)) return
    const owner = tabOwner(opener)
    if (mine.has(opener)) claim(tab)
    else if (owner) setTabOwner(tab, owner.dir)
  }

  const isOwn = (tab: string) => {
    const owner = tabOwner(tab)
    return owner && folder !== undefined ? isSameWork(owner.dir, folder) : mine.has(tab)
  }

  /** A page waits at its start for all who are told of it: nobody but its own agent may hold it up. */
  const keepFromAgent = (tab: string, sessionId: string) => {
    kept.add(tab)
    left.add(sessionId)
    ask({ sessionId, method: 'Runtime.runIfWaitingForDebugger' })
    detach(sessionId)
  }

  const created = (tab: string) => {
    claim(tab)
    const { sessionId, text } = undecided.get(tab) ?? {}
    undecided.delete(tab)
    if (sessionId === undefined || text === undefined) return
    pages.set(sessionId, tab)
    // Agents expect to know a page when they hear that it was made.
    browser.insert(textFrame(text, false))
  }

  const fromAgent = (text: string) => {
    const message: Message = objectIn(text)
    const page = pages.get(message.sessionId ?? '')
    if (page !== undefined) touchTab(page)
    if (page !== undefined && DOING.test(message.method ?? '')) noteAgent(page)
    if (message.method === 'Target.createTarget' && message.id !== undefined) creating.add(keyOf(message))
    if (message.method === 'Page.navigate' && page !== undefined) claim(page)
    if (message.method === 'Emulation.setDeviceMetricsOverride')
      sizes.set(message.sessionId ?? '', message.params ?? {})
    if (message.method === 'Emulation.clearDeviceMetricsOverride') sizes.delete(message.sessionId ?? '')
  }

  /** Answers false to what the agent isn't to hear. */
  const fromBrowser = (text: string): boolean => {
    // Most is no business of ours, and agents wait while we read.
    if (creating.size === 0 && !text.includes('"Target.') && !text.includes('openerId') && !text.startsWith(OURS))
      return true
    const message: Message = objectIn(text)
    const { id, sessionId, method, params, result } = message
    if (id !== undefined && id < 0) return false
    if (id !== undefined && creating.delete(keyOf(message))) {
      if (isText(result?.targetId)) created(result.targetId)
      if (creating.size === 0) {
        for (const [tab, { sessionId }] of undecided) keepFromAgent(tab, sessionId)
        undecided.clear()
      }
    }
    const { type, targetId, openerId } = params?.targetInfo ?? {}
    if (isText(targetId) && isText(openerId)) claimPopup(targetId, openerId)
    if (!isText(params?.sessionId)) return true
    if (method === 'Target.detachedFromTarget') {
      pages.delete(params.sessionId)
      sizes.delete(params.sessionId)
      return !left.delete(params.sessionId)
    }
    if (method !== 'Target.attachedToTarget' || !isText(targetId)) return true
    if (type === 'page') {
      if (!isOwn(targetId)) {
        if (creating.size > 0) undecided.set(targetId, { sessionId: params.sessionId, text })
        else keepFromAgent(targetId, params.sessionId)
        return false
      }
      pages.set(params.sessionId, targetId)
    } else if (sessionId === undefined && params.waitingForDebugger) {
      // A worker that pages share is nobody's.
      ask({ sessionId: params.sessionId, method: 'Runtime.runIfWaitingForDebugger' })
    }
    return true
  }

  const agent = new WsReader(fromAgent, false, toBrowser)
  const browser = new WsReader(fromBrowser, true, toAgent)
  return {
    agent,
    browser,
    ownersChanged() {
      for (const tab of kept) {
        if (isOwn(tab) && kept.delete(tab)) {
          ask({ method: 'Target.attachToTarget', params: { targetId: tab, flatten: true } as object })
        }
      }
      // The agent hears that it is closed.
      for (const [sessionId, tab] of pages) {
        if (isOwn(tab)) continue
        kept.add(tab)
        detach(sessionId)
      }
    },
    restoreSize(tab) {
      for (const [sessionId, params] of sizes) {
        if (pages.get(sessionId) !== tab) continue
        // The browser takes no note of a size that it was told before.
        ask({ sessionId, method: 'Emulation.clearDeviceMetricsOverride' })
        ask({ sessionId, method: 'Emulation.setDeviceMetricsOverride', params })
      }
    },
  }
}

/** What an agent does in a page. Its tool also reads pages that load by themselves. */
const DOING = /^(?:Input\.|DOM\.set|Page\.(?:navigate|reload|captureScreenshot|handleJavaScriptDialog))/

/** How the answers begin to what we asked. */
const OURS = '{"id":-'

const keyOf = ({ sessionId = '', id }: Message) => `${sessionId}:${id}`

const isText = (value: unknown): value is string => typeof value === 'string'
