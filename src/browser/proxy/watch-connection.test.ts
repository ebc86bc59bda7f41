import { expect, test } from 'vitest'
import type { TabOwner } from '../tabs/tab-owners.ts'
import { watchConnection } from './watch-connection.ts'

const frame = (message: object) => {
  const text = Buffer.from(JSON.stringify(message))
  return Buffer.concat([Buffer.from([0x81, 126, text.length >> 8, text.length & 255]), text])
}

test('a tab is the agent’s who opened or navigated it, or from whose tab it opened', async () => {
  const owners = new Map<string, TabOwner>([['known', { dir: '/other', pinned: false }]])
  const touched = new Set<string>()
  const { agent, browser } = watchConnection(Promise.resolve('/agent'), {
    touchTab: (id) => void touched.add(id),
    tabOwner: (id) => owners.get(id),
    setTabOwner: (id, dir) => void owners.set(id, { dir, pinned: false }),
  })
  browser.push(Buffer.from('HTTP/1.1 101 Switching Protocols\r\n\r\n'))
  const attached = (sessionId: string, targetId: string, type = 'page') =>
    browser.push(frame({ method: 'Target.attachedToTarget', params: { sessionId, targetInfo: { type, targetId } } }))
  const popup = (targetId: string, openerId: string) =>
    browser.push(frame({ method: 'Target.targetCreated', params: { targetInfo: { targetId, openerId } } }))

  agent.push(frame({ id: 1, method: 'Target.createTarget', params: { url: 'about:blank' } }))
  // An answer to a request of the same number, in another session.
  browser.push(frame({ id: 1, sessionId: 'S', result: { targetId: 'wrong' } }))
  browser.push(frame({ id: 1, result: { targetId: 'opened' } }))
  attached('1', 'navigated')
  attached('2', 'read')
  attached('3', 'frame', 'iframe')
  agent.push(frame({ id: 2, sessionId: '1', method: 'Page.navigate', params: { url: 'http://localhost' } }))
  agent.push(frame({ id: 3, sessionId: '2', method: 'Runtime.enable' }))
  agent.push(frame({ id: 4, sessionId: '3', method: 'Page.navigate' }))
  popup('popup', 'opened')
  popup('from another', 'known')
  popup('known', 'opened')
  popup('from nobody', 'read')
  agent.push(Buffer.from([0x81, 3, 123, 34, 125]))

  await Promise.resolve()
  expect(Object.fromEntries([...owners].map(([id, { dir }]) => [id, dir]))).toEqual({
    known: '/other',
    opened: '/agent',
    navigated: '/agent',
    popup: '/agent',
    'from another': '/other',
  })
  expect([...touched]).toEqual(['opened', 'navigated', 'read', 'popup'])
})
