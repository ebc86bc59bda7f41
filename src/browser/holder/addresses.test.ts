import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { get } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Readable, Writable } from 'node:stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { layHeadlessShell } from '../../../test/support/browser/headless-shell.ts'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { callerUser } from '../../base/programs/connections.ts'
import { createAddresses } from './addresses.ts'
import { BrowserPipe } from './pipe.ts'

vi.mock('../../base/programs/connections.ts', async (load) => {
  const real = await load<typeof import('../../base/programs/connections.ts')>()
  return { ...real, callerUser: vi.fn(real.callerUser) }
})

/** Starts a browser like the holder does, and returns the port of its debugging addresses. */
async function hold(): Promise<number> {
  const addresses = createAddresses(0, () => pipe)
  await once(addresses.server.listen(0, '127.0.0.1'), 'listening')
  const args = ['--remote-debugging-pipe', `--user-data-dir=${scratchFolder()}`, 'about:blank']
  const browser = spawn(await layHeadlessShell(), args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const pipe = new BrowserPipe(browser.stdio[3] as Writable, browser.stdio[4] as Readable, addresses.onEvent)
  await pipe.call('Target.setDiscoverTargets', { discover: true })
  onTestFinished(async () => {
    addresses.server.close()
    addresses.server.closeAllConnections()
    browser.kill()
    await once(browser, 'exit')
  })
  return (addresses.server.address() as AddressInfo).port
}

test('answers only this user, and no web page', async () => {
  const port = await hold()
  const ask = async (headers: Record<string, string> = {}) => {
    const asked = get({ host: '127.0.0.1', port, path: '/json/version', agent: false, headers })
    const [{ statusCode }] = await once(asked, 'response')
    return statusCode
  }
  const connect = () =>
    new Promise<boolean>((resolve) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}/devtools/browser/agents`)
      socket.on('error', () => resolve(false))
      socket.on('open', () => {
        socket.terminate()
        resolve(true)
      })
    })
  expect([await ask(), await connect()]).toEqual([200, true])
  expect(await ask({ origin: 'http://shop.example' })).toBe(403)
  expect(await ask({ host: `shop.example:${port}` })).toBe(403)
  vi.mocked(callerUser).mockResolvedValue(12_345)
  expect([await ask(), await connect()]).toEqual([403, false])
  vi.mocked(callerUser).mockReset()
})

test('answers each client of a page, even after others have disconnected', async () => {
  const port = await hold()
  const made = await fetch(`http://127.0.0.1:${port}/json/new?data:text/html,<title>A %26 B</title>`, { method: 'PUT' })
  const { id, webSocketDebuggerUrl: url } = (await made.json()) as { id: string; webSocketDebuggerUrl: string }
  const watch = async () => {
    const heard: { id?: number; method?: string; sessionId?: string }[] = []
    const socket = new WebSocket(url.replace(':0/', `:${port}/`))
    socket.on('message', (text) => heard.push(JSON.parse(String(text))))
    await once(socket, 'open')
    socket.send('{"id":1,"method":"Page.enable"}')
    socket.send('{"id":2,"method":"Page.startScreencast","params":{"format":"jpeg"}}')
    const frame = expect.objectContaining({ method: 'Page.screencastFrame' })
    await expect
      .poll(() => heard)
      .toEqual(expect.arrayContaining([{ id: 1, result: {} }, { id: 2, result: {} }, frame]))
    socket.send('{"id":3,"method":"Page.reload","sessionId":"gone"}')
    await expect.poll(() => heard).toContainEqual({ id: 3, error: expect.anything() })
    return socket
  }
  const [first, second] = [await watch(), await watch()]
  first.close()
  await once(first, 'close')
  const third = await watch()
  const list = async () => (await fetch(`http://127.0.0.1:${port}/json/list`)).json()
  expect(await list()).toMatchObject([{ id, title: 'A &amp; B' }, { url: 'about:blank' }])

  const closed = [second, third].map((socket) => once(socket, 'close'))
  await fetch(`http://127.0.0.1:${port}/json/close/${id}`)
  await Promise.all(closed)
  expect(await list()).toHaveLength(1)
})
