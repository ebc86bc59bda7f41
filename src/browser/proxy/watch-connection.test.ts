import { expect, test } from 'vitest'
import type { TabOwner } from '../tabs/tab-owners.ts'
import { watchConnection } from './watch-connection.ts'
import { textFrame, WsReader } from './ws-reader.ts'

interface Message {
  id?: number
  method?: string
  params?: object
  sessionId?: string
  result?: object
}

/** Connects an agent that works in a folder to a browser. */
function connect(folder: string | undefined, owners = new Map<string, TabOwner>()) {
  const [agentHeard, browserHeard]: [Message[], Message[]] = [[], []]
  const listen = (heard: Message[], afterHead = false) => {
    const reader = new WsReader((text) => heard.push(JSON.parse(text)), afterHead)
    return (bytes: Buffer) => reader.push(bytes)
  }
  const touched = new Set<string>()
  const acted: string[] = []
  const book = {
    touchTab: (id: string) => void touched.add(id),
    noteAgent: (id: string) => void acted.push(id),
    tabOwner: (id: string) => owners.get(id),
    setTabOwner: (id: string, dir: string) => void owners.set(id, { dir, pinned: false }),
    isSameWork: (one: string, other: string) => one === other,
  }
  const { agent, browser, ownersChanged } = watchConnection(
    folder,
    book,
    listen(agentHeard, true),
    listen(browserHeard),
  )
  browser.push(Buffer.from('HTTP/1.1 101 Switching Protocols\r\n\r\n'))
  const fromBrowser = (message: Message) => browser.push(textFrame(JSON.stringify(message), false))
  return {
    owners,
    touched,
    acted,
    ownersChanged,
    fromBrowser,
    fromAgent: (message: Message) => agent.push(textFrame(JSON.stringify(message), true)),
    attached(sessionId: string, targetId: string, more: object = {}) {
      const targetInfo = { type: 'page', targetId, ...more }
      const params = { sessionId, targetInfo, waitingForDebugger: true }
      fromBrowser({ method: 'Target.attachedToTarget', params })
    },
    /** Returns the messages that each side has received since the last call, as short texts. */
    told() {
      const said = (heard: Message[]) =>
        heard.splice(0).map(({ id, method = '', params = {}, sessionId }) => {
          const { sessionId: session = sessionId, targetId } = params as { sessionId?: string; targetId?: string }
          return [method.replace(/^\w+\./, '') || `answer ${id}`, session ?? targetId].filter(Boolean).join(' ')
        })
      return { agent: said(agentHeard), browser: said(browserHeard) }
    },
  }
}

test('assigns a tab to the agent that opened or navigated it, or whose tab opened it', () => {
  const known = { dir: '/other', pinned: false }
  const here = { dir: '/agent', pinned: true }
  const { owners, touched, acted, fromAgent, fromBrowser, attached } = connect(
    '/agent',
    new Map([
      ['known', known],
      ['navigated', here],
      ['read', here],
    ]),
  )
  const popup = (targetId: string, openerId: string) =>
    fromBrowser({ method: 'Target.targetCreated', params: { targetInfo: { targetId, openerId } } })

  fromAgent({ id: 1, method: 'Target.createTarget', params: { url: 'about:blank' } })
  // An answer with the same id, in another session.
  fromBrowser({ id: 1, sessionId: 'S', result: { targetId: 'wrong' } })
  fromBrowser({ id: 1, result: { targetId: 'opened' } })
  attached('1', 'navigated')
  attached('2', 'read')
  attached('3', 'frame', { type: 'iframe' })
  fromAgent({ id: 2, sessionId: '1', method: 'Page.navigate', params: { url: 'http://localhost' } })
  fromAgent({ id: 3, sessionId: '2', method: 'Runtime.enable' })
  fromAgent({ id: 4, sessionId: '3', method: 'Page.navigate' })
  popup('popup', 'opened')
  popup('from another', 'known')
  popup('known', 'opened')
  popup('from nobody', 'unknown')

  expect(Object.fromEntries([...owners].map(([id, { dir }]) => [id, dir]))).toEqual({
    known: '/other',
    opened: '/agent',
    navigated: '/agent',
    read: '/agent',
    popup: '/agent',
    'from another': '/other',
  })
  expect([...touched]).toEqual(['opened', 'navigated', 'read', 'popup'])
  expect(acted).toEqual(['navigated'])
})

test('shows an agent only the tabs of its own change, and lets no other tab wait for it', () => {
  const { owners, ownersChanged, fromAgent, fromBrowser, attached, told } = connect(
    '/agent',
    new Map([
      ['own', { dir: '/agent', pinned: false }],
      ['theirs', { dir: '/other', pinned: false }],
    ]),
  )
  fromBrowser({ method: 'Target.targetCreated', params: { targetInfo: { type: 'page', targetId: 'theirs' } } })
  attached('1', 'own')
  attached('2', 'theirs')
  attached('3', 'nobody’s')
  attached('4', 'shared worker', { type: 'service_worker' })
  expect(told()).toEqual({
    agent: ['attachedToTarget 1', 'attachedToTarget 4'],
    browser: [
      'runIfWaitingForDebugger 2',
      'detachFromTarget 2',
      'runIfWaitingForDebugger 3',
      'detachFromTarget 3',
      'runIfWaitingForDebugger 4',
    ],
  })
  // Answers to the proxy's own commands aren't passed on.
  fromBrowser({ id: -1, sessionId: '2', result: {} })
  fromBrowser({ method: 'Target.detachedFromTarget', params: { sessionId: '2' } })
  expect(told()).toEqual({ agent: [], browser: [] })

  // An agent must know a tab that it opens before it gets the answer. Until then, other new tabs are held back, too.
  fromAgent({ id: 7, method: 'Target.createTarget' })
  attached('5', 'opened')
  attached('6', 'opened by another')
  expect(told()).toEqual({ agent: [], browser: ['createTarget'] })
  fromBrowser({ id: 7, result: { targetId: 'opened' } })
  attached('7', 'popup', { openerId: 'opened' })
  expect(told()).toEqual({
    agent: ['attachedToTarget 5', 'answer 7', 'attachedToTarget 7'],
    browser: ['runIfWaitingForDebugger 6', 'detachFromTarget 6'],
  })

  // The user moves one tab to this change and two away. The agent is working in one of these, and keeps it.
  for (const [id, dir] of Object.entries({ theirs: '/agent', own: '/other', opened: '/other' }))
    owners.set(id, { dir, pinned: true })
  ownersChanged()
  expect(told()).toEqual({ agent: ['targetCreated'], browser: ['attachToTarget theirs', 'detachFromTarget 1'] })
  fromBrowser({ method: 'Target.detachedFromTarget', params: { sessionId: '1' } })
  expect(told().agent).toEqual(['detachedFromTarget 1'])
  attached('8', 'sign-in', { openerId: 'opened' })
  expect([told().agent, owners.get('sign-in')?.dir]).toEqual([['attachedToTarget 8'], '/other'])
})

test('shows an agent in an unknown folder only the tabs that it opens', () => {
  const { fromAgent, fromBrowser, attached, told } = connect(undefined)
  attached('1', 'another')
  fromAgent({ id: 1, method: 'Target.createTarget' })
  attached('2', 'opened')
  fromBrowser({ id: 1, result: { targetId: 'opened' } })
  expect(told().agent).toEqual(['attachedToTarget 2', 'answer 1'])
})
