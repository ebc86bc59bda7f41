import { once } from 'node:events'
import { get } from 'node:http'
import { type AddressInfo, connect, createServer } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { takeBrowserPorts } from '../../../test/support/browser/browser-ports.ts'
import { startHeadlessShell } from '../../../test/support/browser/headless-shell.ts'
import { callerUser } from '../../base/programs/connections.ts'
import { type BrowserProxy, createProxy, hostFor } from './proxy.ts'
import { textFrame } from './ws-reader.ts'

vi.mock('../../base/programs/connections.ts', async (load) => {
  const real = await load<typeof import('../../base/programs/connections.ts')>()
  return { ...real, callerUser: vi.fn(real.callerUser) }
})

/** Starts a proxy for the browser at `browserPort`. */
async function startProxy(browserPort: number): Promise<BrowserProxy & { port: number }> {
  const port = await takeBrowserPorts()
  const book = { touchTab() {}, noteAgent() {}, tabOwner: () => undefined, setTabOwner() {}, isSameWork: () => false }
  const proxy = createProxy({
    ports: { port, browserPort },
    workDir: (folder) => folder,
    wakeBrowser: async () => {},
    followOwners: () => () => {},
    ...book,
  })
  expect(await proxy.startProxy()).toBe(true)
  onTestFinished(proxy.closeProxy)
  return { ...proxy, port }
}

test('rewrites addresses in answers, and rejects web pages that reach it through their own host name', async () => {
  const shell = await startHeadlessShell()
  const { port } = await startProxy(shell.port)
  const ask = async (host: string, path = '/json/version', headers = {}) => {
    const request = get({ agent: false, host: '127.0.0.1', port, path, headers: { host, ...headers } })
    const [answer] = await once(request, 'response')
    return { status: answer.statusCode, mark: answer.headers['x-quillmap-proxy'], said: await text(answer) }
  }
  const socket = expect.stringContaining(`"ws://127.0.0.1:${port}/devtools/browser/`)
  for (const host of [`localhost:${port}`, `127.0.0.1:${port}`, '[::1]']) {
    expect(await ask(host)).toEqual({ status: 200, mark: '1', said: socket })
  }
  expect(await ask(`shop.example:${port}`)).toEqual({
    status: 500,
    mark: '1',
    said: expect.not.stringContaining('ws:'),
  })
  const [path] = /\/devtools\/browser\/[^"]+/.exec((await ask('localhost')).said) ?? []
  const upgrade = {
    connection: 'Upgrade',
    upgrade: 'websocket',
    'sec-websocket-key': btoa('sixteen letters.'),
    'sec-websocket-version': 13,
  }
  expect(await ask(`shop.example:${port}`, path, upgrade)).toMatchObject({ status: 500 })
  // A request of another user.
  for (const headers of [{}, upgrade]) {
    vi.mocked(callerUser).mockResolvedValueOnce(4_000_000)
    expect(await ask('localhost', path, headers)).toMatchObject({ status: 403, said: '' })
  }
  expect(await ask('localhost', path, { ...upgrade, origin: 'http://shop.example' })).toMatchObject({ status: 403 })
})

test('passes a connection on unchanged, except for compression, and counts it while it is open', async () => {
  const browser = createServer().listen(0, '127.0.0.1')
  await once(browser, 'listening')
  onTestFinished(() => void browser.close())
  const { port: browserPort } = browser.address() as AddressInfo
  const { port, agentLinks } = await startProxy(browserPort)

  const agent = connect(port, '127.0.0.1')
  const first = textFrame('{"id":1}', true)
  const lines = [
    'GET /devtools HTTP/1.1',
    'X-Odd: 1',
    `host: localhost:${port}`,
    'Connection: Upgrade',
    'Upgrade: websocket',
  ]
  agent.write(`${[...lines, 'Sec-WebSocket-Extensions: permessage-deflate'].join('\r\n')}\r\n\r\n`)
  agent.write(first)
  const [there] = await once(browser, 'connection')
  const passed = `${lines.join('\r\n').replace(/localhost:\d+/, `127.0.0.1:${browserPort}`)}\r\n\r\n${first}`
  let came = ''
  there.on('data', (chunk: Buffer) => {
    came += chunk
  })
  await expect.poll(() => came).toBe(passed)
  expect(agentLinks()).toBe(1)
  there.end('last words')
  expect(await text(agent)).toBe('last words')
  await expect.poll(agentLinks).toBe(0)
})

test.each([
  ['localhost:9333', '127.0.0.1:9334'],
  ['LOCALHOST', '127.0.0.1:9334'],
  ['[::1]:9333', '127.0.0.1:9334'],
  ['192.168.1.2:80', '127.0.0.1:9334'],
  ['localhost.shop.example:9333', 'localhost.shop.example:9333'],
  ['127.0.0.1.nip.io', '127.0.0.1.nip.io'],
])('replaces the host %s with %s for the browser', (host, seen) => {
  expect(hostFor(host, { browserPort: 9334 })).toBe(seen)
})
