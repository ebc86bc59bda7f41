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
  /** Whether this agent works with a tab. */
  hasTab(tab: string): boolean
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: {
    sessionId?: string
    targetId?: string
    waitingForDebugger?: boolean
    targetInfo?: Partial<Protocol.Target.TargetInfo>
  }
  result?: { targetId?: string }
}

/** A page that the agent isn't told of: not at all, or not yet, since it may be the answer to what it asked for. */
interface Hidden {
  /** What the browser said of it. */
  created?: string
  attached?: { sessionId: string; text: string; isLeft?: true }
}

/** So long may a tool keep its own pages waiting: it may have been stopped while the reviewer uses them. */
const LET_RUN_MS = 3000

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
  const hidden = new Map<string, Hidden>()
  /** The page that each debugging session is attached to, of those that the agent knows. */
  const pages = new Map<string, string>()
  const mine = new Set<string>()
  /** Sessions with hidden pages, which end at once. */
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

  /** What the agent opened or led somewhere stays with it: a reviewer who moves such a tab wants to look on. */
  const isOwn = (tab: string) => {
    const owner = tabOwner(tab)
    return mine.has(tab) || (owner !== undefined && folder !== undefined && isSameWork(owner.dir, folder))
  }

  const letRun = (sessionId: string) => ask({ sessionId, method: 'Runtime.runIfWaitingForDebugger' })

  /** A page waits at its start for all who are told of it: nobody but its own agent may hold it up. */
  const leave = ({ attached }: Hidden) => {
    if (!attached || attached.isLeft) return
    attached.isLeft = true
    left.add(attached.sessionId)
    letRun(attached.sessionId)
    detach(attached.sessionId)
  }

  const hide = (tab: string, said: Hidden) => {
    const page = { ...hidden.get(tab), ...said }
    hidden.set(tab, page)
    if (creating.size === 0) leave(page)
  }

  /** Tells the agent of a tab that has become its own. */
  const reveal = (tab: string) => {
    const { created, attached } = hidden.get(tab) ?? {}
    hidden.delete(tab)
    if (created) browser.insert(textFrame(created, false))
    if (attached?.isLeft) ask({ method: 'Target.attachToTarget', params: { targetId: tab, flatten: true } as object })
    else if (attached) {
      pages.set(attached.sessionId, tab)
      browser.insert(textFrame(attached.text, false))
    }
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
    if (creating.size === 0 && !text.includes('"Target.') && !text.startsWith(OURS)) return true
    const message: Message = objectIn(text)
    const { id, method, result } = message
    if (id === undefined) return !method?.startsWith('Target.') || isForAgent(message, text)
    if (id < 0) return false
    if (!creating.delete(keyOf(message))) return true
    if (isText(result?.targetId)) {
      claim(result.targetId)
      // Agents expect to know a page when they hear that it was made.
      reveal(result.targetId)
    }
    if (creating.size === 0) for (const page of hidden.values()) leave(page)
    return true
  }

  /** Takes an event about a tab, or about something else that can be debugged. */
  const isForAgent = ({ sessionId, method, params = {} }: Message, text: string): boolean => {
    const { type, targetId, openerId } = params.targetInfo ?? {}
    if (isText(targetId) && isText(openerId)) claimPopup(targetId, openerId)
    const tab = type === 'page' ? targetId : undefined
    const isHidden = tab !== undefined && !isOwn(tab)
    const session = params.sessionId ?? ''
    switch (method) {
      case 'Target.targetCreated':
        if (isHidden) hide(tab, { created: text })
        return !isHidden
      case 'Target.targetInfoChanged':
        return !isHidden
      case 'Target.targetDestroyed':
        return !hidden.delete(params.targetId ?? '')
      case 'Target.attachedToTarget':
        if (isHidden) hide(tab, { attached: { sessionId: session, text } })
        // A worker that pages share is nobody's.
        else if (tab === undefined && sessionId === undefined) letRun(session)
        else if (params.waitingForDebugger) setTimeout(letRun, LET_RUN_MS, session).unref()
        if (tab !== undefined && !isHidden) pages.set(session, tab)
        return !isHidden
      case 'Target.detachedFromTarget':
        pages.delete(session)
        sizes.delete(session)
        return !left.delete(session)
      default:
        return true
    }
  }

  const agent = new WsReader(fromAgent, false, toBrowser)
  const browser = new WsReader(fromBrowser, true, toAgent)
  return {
    agent,
    browser,
    ownersChanged() {
      for (const tab of hidden.keys()) if (isOwn(tab)) reveal(tab)
      // The agent hears that it is closed.
      for (const [sessionId, tab] of pages) {
        if (isOwn(tab)) continue
        hidden.set(tab, { attached: { sessionId, text: '', isLeft: true } })
        detach(sessionId)
      }
    },
    hasTab: (tab) => [...pages.values()].includes(tab),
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
