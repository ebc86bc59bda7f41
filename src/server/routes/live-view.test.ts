import { expect, test, vi } from 'vitest'
import type { BrowserTab, StreamPacket } from '../../../common/records/browser.ts'
import { packetReader } from '../../../common/stream-packet.ts'
import { layHeadlessShell } from '../../../test/support/browser/headless-shell.ts'
import { startSite } from '../../../test/support/browser/site.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'

await vi.hoisted(async () => (await import('../../../test/support/browser/browser-ports.ts')).takeBrowserPorts())

test('streams a tab to all viewers, and forwards their input', async () => {
  await layHeadlessShell()
  const repo = scratchRepo({ 'a.txt': 'a' })
  writeFiles(repo, { 'b.txt': 'b' })
  const { ask, call, tracker } = await startEngine({ repos: [repo], persist: false })
  await expect.poll(() => tracker.list()).toHaveLength(1)
  const s = tracker.list()[0]!.id
  await call('/api/browser/start', {})
  const url = await startSite(repo, '<title>Shop</title><textarea style="position: fixed; inset: 0"></textarea>')
  const [, { id: tab }] = (await call(`/api/browser/new?s=${s}`, { url })) as [number, BrowserTab]
  const input = (data: object) => call(`/api/browser/input?s=${s}`, { tab, ...data })

  const watch = async (size: string) => {
    const leaving = new AbortController()
    const answer = await ask(`/api/browser/stream?s=${s}&tab=${tab}&${size}`, { signal: leaving.signal })
    expect(answer.headers.get('content-type')).toBe('application/octet-stream')
    const packets: StreamPacket[] = []
    const readAll = async () => {
      const read = packetReader()
      for await (const piece of answer.body!) packets.push(...read(piece))
    }
    const told = () => packets.map((each) => (each.kind === 'frame' ? `${each.w}x${each.h}` : each.state.url))
    return { told, leave: () => leaving.abort(), ended: readAll().catch(() => {}) }
  }

  expect(await call(`/api/browser/stream?s=${s}&tab=none`)).toEqual([404, { error: 'No such tab.' }])
  expect(await input({ type: 'copy' })).toEqual([400, { error: 'Not streaming that tab.' }])
  expect(await call('/api/browser/input', { tab })).toEqual([403, { error: 'Not this review’s tab.' }])

  const first = await watch('w=500&h=400&dpr=1')
  // A viewer without control doesn't resize the page.
  await expect.poll(first.told).toEqual(expect.arrayContaining([url, '1280x800']))
  const second = await watch('w=600&h=300&control=true')
  await expect.poll(second.told).toEqual(expect.arrayContaining([url, '600x300']))
  expect(second.told()[0]).toBe(url)
  await expect.poll(first.told).toContain('600x300')

  expect(await input({ type: 'mouse', x: 50, y: 50 })).toEqual([200, { ok: true }])
  await input({ type: 'text', text: 'Two words' })
  await input({ type: 'key', ev: 'down', key: 'a', commands: ['selectAll'] })
  expect(await input({ type: 'copy' })).toEqual([200, { text: 'Two words' }])

  const unwatched = [400, { error: 'Not streaming that tab.' }]
  first.leave()
  await first.ended
  expect(await input({ type: 'copy' })).toEqual([200, { text: 'Two words' }])
  second.leave()
  await expect.poll(() => input({ type: 'copy' })).toEqual(unwatched)

  // Disconnects before the tab is found.
  const leaving = AbortSignal.timeout(1)
  await ask(`/api/browser/stream?s=${s}&tab=${tab}`, { signal: leaving }).catch(() => {})
  const last = await watch('')
  last.leave()
  await expect.poll(() => input({ type: 'copy' })).toEqual(unwatched)

  const closed = await watch('')
  await call(`/api/browser/close?s=${s}`, { tab })
  await closed.ended
})
