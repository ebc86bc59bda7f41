import { readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startEngine } from '../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { changeIdOf } from '../base/change-id.ts'
import { home } from '../base/state/home.ts'
import { PortTaken, serve } from './server.ts'
import { needsUpkeep } from './upkeep/engine-file.ts'

const state = () => JSON.parse(readFileSync(home('server.json'), 'utf8'))

test('serves the page without a token, and requires its cookie for everything else', async () => {
  const engine = await startEngine()
  const page = await fetch(engine.url)
  expect(await page.text()).toMatch(/^<!doctype html>/)
  const cookie = page.headers.get('set-cookie')!.split(';')[0]!

  expect((await fetch(`${engine.url}/api/sessions`)).status).toBe(403)
  const list = await fetch(`${engine.url}/api/sessions`, { headers: { cookie } })
  expect(await list.json()).toMatchObject({ sessions: [], repos: [] })

  const unknown = await engine.ask('/api/analysis?s=0123456789')
  expect([unknown.status, await unknown.json()]).toEqual([404, { error: 'Unknown session. It may have finished.' }])
  expect((await engine.ask('/fonts/inter.woff2')).headers.get('content-type')).toBe('font/woff2')
  expect((await engine.ask('/fonts/other.woff2')).status).toBe(404)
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
  const alive = (pid: number) => pid === 7
  expect(needsUpkeep({}, 4317, alive)).toBe(true)
  expect(needsUpkeep({ pid: 8, port: 4317 }, 4317, alive)).toBe(true)
  expect(needsUpkeep({ pid: 7, port: 5000 }, 4317, alive)).toBe(false)
  expect(needsUpkeep({ pid: process.pid, port: 4317 }, 4317, alive)).toBe(false)
  expect(needsUpkeep({ pid: process.pid, port: 1 }, 4317, alive)).toBe(true)
})
