import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync, statSync, utimesSync } from 'node:fs'
import { Agent, type IncomingMessage, request } from 'node:http'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { engineUrl } from '../../common/engine-api.ts'
import type { AgentEvent } from '../../common/records/agent-events.ts'
import { startEngine } from '../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { changeIdOf } from '../base/change-id.ts'
import { callerUser } from '../base/programs/connections.ts'
import { postToEngine, reachEngine } from '../base/state/engine-client.ts'
import { home } from '../base/state/home.ts'
import { writeJson } from '../base/state/json-file.ts'
import { PortTaken, serve } from './server.ts'
import { keepEngineFile } from './upkeep/engine-file.ts'

vi.mock('../base/programs/connections.ts', async (load) => {
  const real = await load<typeof import('../base/programs/connections.ts')>()
  return { ...real, callerUser: vi.fn(real.callerUser) }
})

const state = () => JSON.parse(readFileSync(home('server.json'), 'utf8'))

test('serves the page without a token, and requires its cookie for everything else', async () => {
  const engine = await startEngine()
  const page = await fetch(engine.url)
  expect(await page.text()).toMatch(/^<!doctype html>/)
  const [cookie = '', ...limits] = page.headers.get('set-cookie')!.split('; ')
  expect(limits).toEqual(['Path=/', 'HttpOnly', 'SameSite=Strict'])

  expect((await fetch(`${engine.url}/api/sessions`)).status).toBe(403)
  const list = await fetch(`${engine.url}/api/sessions`, { headers: { cookie } })
  expect(await list.json()).toMatchObject({ sessions: [], repos: [] })

  const unknown = await engine.ask('/api/analysis?s=0123456789')
  expect([unknown.status, await unknown.json()]).toEqual([404, { error: 'Unknown session. It may have finished.' }])
  expect((await engine.ask('/fonts/inter.woff2')).headers.get('content-type')).toBe('font/woff2')
  expect((await engine.ask('/fonts/other.woff2')).status).toBe(404)
})

test('reads with any method, unless the path can also be changed', async () => {
  const { ask } = await startEngine()
  const statusOf = async (method: string, path: string) => (await ask(path, { method })).status
  expect(await statusOf('PUT', '/api/sessions')).toBe(200)
  expect(await statusOf('PUT', '/api/notes')).toBe(404)
})

test('uses the first value of a repeated query parameter', async () => {
  const engine = await startEngine()
  const first = await engine.call('/api/hooks/preview?kind=claude')
  expect(first[0]).toBe(200)
  expect(await engine.call('/api/hooks/preview?kind=claude&kind=codex')).toEqual(first)
})

test('looks up the calling user once per connection of the page, and never for hooks', async () => {
  const engine = await startEngine()
  vi.mocked(callerUser).mockClear()
  const port = Number(new URL(engine.url).port)
  const event: AgentEvent = {
    kind: 'claude',
    sessionId: 'one',
    cwd: home(),
    earlier: [],
    event: 'stop',
    deadline: Date.now() + 10_000,
  }
  const answer = await postToEngine({ port, token: engine.token }, engineUrl('POST /api/agent-event'), event, 10_000)
  expect(answer.status).toBe(200)
  expect(callerUser).not.toHaveBeenCalled()

  const agent = new Agent({ keepAlive: true, maxSockets: 2 })
  onTestFinished(() => agent.destroy())
  const get = async (path: string, cookie = '') => {
    const [response] = await once(request(engine.url + path, { agent, headers: { cookie } }).end(), 'response')
    await text(response)
    return response as IncomingMessage
  }
  const cookie = (await get('/')).headers['set-cookie']![0]!
  const answers = await Promise.all(Array.from({ length: 6 }, () => get('/api/sessions', cookie)))
  expect(answers.map(({ statusCode }) => statusCode)).toEqual(Array(6).fill(200))
  expect(callerUser).toHaveBeenCalledTimes(2)
})

test('refuses a body that is too large, and forbids other pages to frame ours', async () => {
  const engine = await startEngine()
  const body = 'x'.repeat(11 * 2 ** 20)
  const answer = await engine.ask('/api/notify', { method: 'POST', body })
  expect([answer.status, await answer.json()]).toEqual([413, { error: expect.stringContaining('10 MB') }])
  expect((await fetch(engine.url)).headers.get('x-frame-options')).toBe('DENY')
})

test('refuses a port that is taken, and leaves the first engine reachable', async () => {
  const engine = await startEngine()
  const port = Number(new URL(engine.url).port)
  const before = state()
  expect(before).toEqual({ port, token: engine.token, pid: process.pid })
  expect([home('server.json'), home()].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o700])

  const second = serve({ port })
  await expect(second.ready).rejects.toThrow(PortTaken)
  await second.close()
  expect(state()).toEqual(before)

  // In a container, the engine's process is invisible.
  writeJson(home('server.json'), { ...before, pid: spawnSync(process.execPath, ['--version']).pid })
  expect(await reachEngine()).toMatchObject({ port })
})

test('chooses another port if its own choice is only free for IPv4', async () => {
  const engine = serve({ port: 0, persist: false })
  onTestFinished(engine.close)
  const other = createServer()
  onTestFinished(() => void other.close())
  const portOf = (server: Server) => (server.address() as AddressInfo).port
  engine.server.prependOnceListener('listening', () => other.listen(portOf(engine.server), '::1'))
  expect(await engine.ready).not.toBe(portOf(other))
})

test("prioritizes a change that couldn't be analyzed when it is opened, and retries it on request", async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n', '.quillmap.json': '{ "layers": [{ "layer": "own", "match": "(" }] }' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const engine = await startEngine({ repos: [repo], persist: false })
  const id = changeIdOf(repo)
  await expect.poll(() => engine.tracker.get(id)?.analysisError).toContain('regular expression')
  expect((await engine.call(`/api/analysis?s=${id}`))[0]).toBe(404)
  expect(engine.tracker.focused).toBe(id)

  rmSync(join(repo, '.quillmap.json'))
  expect(await engine.call(`/api/analysis/retry?s=${id}`, {})).toEqual([200, { ok: true }])
  await expect.poll(() => engine.call(`/api/analysis?s=${id}`)).toMatchObject([200, { version: 1 }])
  expect(await (await engine.ask(`/api/analysis/retry?s=${id}`)).text()).toBe('not found')
})

test('closes although a stream is still open', async () => {
  const engine = await startEngine({ repos: [scratchRepo({ 'a.txt': 'a\n' })] })
  const stream = await engine.ask('/api/events')
  const reader = stream.body!.getReader()
  expect(new TextDecoder().decode((await reader.read()).value)).toMatch(/^event: sessions\ndata: \[/)
  await engine.close()
})

test('replaces the engine file only if its engine has ended', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const own = { port: 4317, token: 'own', pid: process.pid }
  const ended = spawnSync(process.execPath, ['--version']).pid
  const upkeep = (found: object) => {
    writeJson(home('server.json'), found)
    keepEngineFile(own)
    return state()
  }
  const running = { port: 5000, token: 'other', pid: process.ppid }
  expect(upkeep(running)).toEqual(running)
  expect(upkeep(own)).toEqual(own)
  expect(log).not.toHaveBeenCalled()
  for (const found of [{}, { ...running, pid: ended }, { ...own, port: 1 }]) expect(upkeep(found)).toEqual(own)
  // Its process id may have been reused since the machine has started.
  writeJson(home('server.json'), running)
  utimesSync(home('server.json'), 1, 1)
  keepEngineFile(own)
  expect(state()).toEqual(own)
})
