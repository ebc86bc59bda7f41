import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import { objectIn } from '../../../common/json-values.ts'
import type { TabOwner } from '../tabs/tab-owners.ts'
import { WsReader } from './ws-reader.ts'

export interface TabBook {
  /** Marks a tab as used now. */
  touchTab(id: string): void
  tabOwner(id: string): TabOwner | undefined
  setTabOwner(id: string, dir: string): void
}

/** One reader for each direction of an agent's connection. */
export interface ConnectionReaders {
  agent: WsReader
  browser: WsReader
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: { sessionId?: string; targetInfo?: Partial<Protocol.Target.TargetInfo> }
  result?: { targetId?: string }
}

/**
 * Learns from what an agent and the browser tell each other which tabs are the agent's: those that it opens or navigates, and
 * those that open from these. They belong to `folder`, where the agent works.
 */
export function watchConnection(
  folder: Promise<string | undefined>,
  { touchTab, tabOwner, setTabOwner }: TabBook,
): ConnectionReaders {
  /** Requests for a new tab that wait for their answer. */
  const creating = new Set<string>()
  /** The page that each debugging session is attached to. */
  const pages = new Map<string, string>()
  const mine = new Set<string>()

  const claim = (tab: string) => {
    mine.add(tab)
    touchTab(tab)
    void folder.then((dir) => dir !== undefined && setTabOwner(tab, dir))
  }

  const claimPopup = (tab: string, opener: string) => {
    if (mine.has(tab) || tabOwner(tab)) return
    const owner = tabOwner(opener)
    if (mine.has(opener)) claim(tab)
    else if (owner) setTabOwner(tab, owner.dir)
  }

  const fromAgent = (text: string) => {
    const message: Message = objectIn(text)
    const page = pages.get(message.sessionId ?? '')
    if (page !== undefined) touchTab(page)
    if (message.method === 'Target.createTarget' && message.id !== undefined) creating.add(keyOf(message))
    if (message.method === 'Page.navigate' && page !== undefined) claim(page)
  }

  const fromBrowser = (text: string) => {
    // Most is no business of ours, and agents wait while we read.
    if (creating.size === 0 && !text.includes('"Target.') && !text.includes('openerId')) return
    const message: Message = objectIn(text)
    const { method, params, result } = message
    if (message.id !== undefined && creating.delete(keyOf(message)) && isText(result?.targetId)) claim(result.targetId)
    const { type, targetId, openerId } = params?.targetInfo ?? {}
    if (method === 'Target.attachedToTarget' && type === 'page' && isText(params?.sessionId) && isText(targetId)) {
      pages.set(params.sessionId, targetId)
    }
    if (method === 'Target.detachedFromTarget') pages.delete(params?.sessionId ?? '')
    if (isText(targetId) && isText(openerId)) claimPopup(targetId, openerId)
  }

  return { agent: new WsReader(fromAgent), browser: new WsReader(fromBrowser, true) }
}

const keyOf = ({ sessionId = '', id }: Message) => `${sessionId}:${id}`

const isText = (value: unknown): value is string => typeof value === 'string'
