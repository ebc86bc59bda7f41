import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import { objectIn } from '../../../common/json-values.ts'
import type { TabOwner } from '../tabs/tab-owners.ts'
import { textFrame, WsReader } from './ws-reader.ts'

export interface TabBook {
  touchTab(id: string): void
  noteAgent(id: string): void
  tabOwner(id: string): TabOwner | undefined
  setTabOwner(id: string, dir: string): void
  isSameWork(one: string, other: string): boolean
}

/** An agent's connection, with a reader for each direction. */
export interface WatchedConnection {
  agent: WsReader
  browser: WsReader
  /** Must be called when a tab gets another owner. */
  ownersChanged(): void
  restoreSize(tab: string): void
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

/** A page that the agent doesn't know, or doesn't know yet: it may be the one that the agent is opening. */
interface Hidden {
  /** The browser's messages about the page. */
  created?: string
  attached?: { sessionId: string; text: string; isLeft?: true }
}

/** How long a tool may keep its own new pages waiting. It may be suspended while the user needs them. */
const LET_RUN_MS = 3000

/**
 * Detects which tabs are an agent's: those that it opens or navigates, and those that these open. They are assigned to
 * `folder`, where the agent works. Tabs of other changes are hidden from the agent, since its tool would use the first
 * one that it finds.
 */
export function watchConnection(
  folder: string | undefined,
  { touchTab, noteAgent, tabOwner, setTabOwner, isSameWork }: TabBook,
  toAgent: (bytes: Buffer) => void,
  toBrowser: (bytes: Buffer) => void,
): WatchedConnection {
  /** Requests for a new tab that haven't been answered yet, by `keyOf`. */
  const creating = new Set<string>()
  const hidden = new Map<string, Hidden>()
  /** The tabs that the agent knows, by debugging session. */
  const pages = new Map<string, string>()
  const mine = new Set<string>()
  /** Debugging sessions of hidden pages, which are being closed. */
  const left = new Set<string>()
  /** The parameters with which the agent has set a page's size, by debugging session. */
  const sizes = new Map<string, object>()
  /** The proxy's own commands have negative ids, which no agent uses. */
  let asked = 0

  const ask = (message: Message & { params?: object }) =>
    agent.insert(textFrame(JSON.stringify({ id: --asked, ...message }), true))
  const detach = (sessionId: string) => ask({ method: 'Target.detachFromTarget', params: { sessionId } })

  const claim = (tab: string, dir = folder) => {
    mine.add(tab)
    touchTab(tab)
    if (dir !== undefined) setTabOwner(tab, dir)
  }

  const claimPopup = (tab: string, opener: string) => {
    if (mine.has(tab) || tabOwner(tab)) return
    const owner = tabOwner(opener)
    // The user may have moved the opener to another change.
    if (mine.has(opener)) claim(tab, owner?.dir)
    else if (owner) setTabOwner(tab, owner.dir)
  }

  /** The agent keeps tabs that it has opened or navigated, even if the user moves them to another change. */
  const isOwn = (tab: string) => {
    const owner = tabOwner(tab)
    return mine.has(tab) || (owner !== undefined && folder !== undefined && isSameWork(owner.dir, folder))
  }

  const letRun = (sessionId: string) => ask({ sessionId, method: 'Runtime.runIfWaitingForDebugger' })

  /** A new page waits for every debugger that is attached to it. Only its own agent may delay it. */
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

  /** Tells the agent about a tab that now belongs to it. */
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

  /** Returns false for messages that the agent must not receive. */
  const fromBrowser = (text: string): boolean => {
    // Don't parse most messages, since agents wait for this.
    if (creating.size === 0 && !text.includes('"Target.') && !text.startsWith(OURS)) return true
    const message: Message = objectIn(text)
    const { id, method, result } = message
    if (id === undefined) return !method?.startsWith('Target.') || isForAgent(message, text)
    if (id < 0) return false
    if (!creating.delete(keyOf(message))) return true
    if (isText(result?.targetId)) {
      claim(result.targetId)
      // The agent must know the page before it gets the answer.
      reveal(result.targetId)
    }
    if (creating.size === 0) for (const page of hidden.values()) leave(page)
    return true
  }

  /** Handles an event about a target, and returns whether the agent may receive it. */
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
        // A shared worker belongs to no agent, and must not wait for one.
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
      // To the agent, this looks as if the tab had been closed.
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
        // The browser ignores a size that it was given before.
        ask({ sessionId, method: 'Emulation.clearDeviceMetricsOverride' })
        ask({ sessionId, method: 'Emulation.setDeviceMetricsOverride', params })
      }
    },
  }
}

/** Commands with which an agent does something in a page. Its tool sends others by itself when pages load. */
const DOING = /^(?:Input\.|DOM\.set|Page\.(?:navigate|reload|captureScreenshot|handleJavaScriptDialog))/

/** Start of the answers to the proxy's own commands. */
const OURS = '{"id":-'

const keyOf = ({ sessionId = '', id }: Message) => `${sessionId}:${id}`

const isText = (value: unknown): value is string => typeof value === 'string'
