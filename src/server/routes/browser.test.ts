import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BrowserInfo } from '../../../common/records/browser.ts'
import { layHeadlessShell } from '../../../test/support/browser/headless-shell.ts'
import { startSite } from '../../../test/support/browser/site.ts'
import { startEngine, type TestEngine } from '../../../test/support/engine.ts'
import { playProgram } from '../../../test/support/programs.ts'
import { scratchRepo, scratchWorktree, writeFiles } from '../../../test/support/scratch.ts'

const port = await vi.hoisted(async () =>
  (await import('../../../test/support/browser/browser-ports.ts')).takeBrowserPorts(),
)

/** Starts an engine with a change in each of two worktrees. */
async function startWithChanges() {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const other = scratchWorktree(repo, 'other')
  for (const folder of [repo, other]) writeFiles(folder, { 'b.txt': 'b' })
  const engine = await startEngine({ repos: [repo], persist: false })
  await expect.poll(() => engine.tracker.list()).toHaveLength(2)
  const idOf = (folder: string) => engine.tracker.list().find(({ path }) => path === folder)!.id
  return { engine, repo, other, here: idOf(repo), there: idOf(other) }
}

async function infoOf({ call }: TestEngine, s?: string): Promise<BrowserInfo> {
  return (await call(`/api/browser${s ? `?s=${s}` : ''}`))[1] as BrowserInfo
}

/** Opens a page like a tool of an agent that runs in this folder. */
async function openAsAgent(folder: string, url: string): Promise<string> {
  const script = `fetch('http://127.0.0.1:${port}/json/new?${url}', { method: 'PUT' })
    .then((answer) => answer.json()).then(({ id }) => console.log(id))
    setInterval(() => {}, 1000)`
  const tool = spawn(process.execPath, ['-e', script], { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void tool.kill())
  const [id] = await once(tool.stdout, 'data')
  return String(id).trim()
}

test('connects an agent to the browser, and restores its settings when disconnecting', async () => {
  const file = join(homedir(), '.cursor/mcp.json')
  playProgram('npx', `console.error('Error: The disk is full.\\n  at write {\\n  errno: -28\\n}'); process.exit(1)`)
  const engine = await startEngine({ persist: false })
  const { call } = engine
  const before = '{ "mcpServers": {"mine": { "command":"x" } } }\n\n'
  writeFiles(homedir(), { '.cursor/mcp.json': before })
  expect(await call('/api/browser/preview?kind=cursor')).toMatchObject([200, { file: '~/.cursor/mcp.json' }])
  expect(await call('/api/browser/prompt?kind=other')).toEqual([400, { error: 'Unknown agent.' }])

  expect(await call('/api/browser/connect', { kind: 'cursor' })).toMatchObject([200, { connected: { cursor: true } }])
  expect(readFileSync(file, 'utf8')).toContain(`http://127.0.0.1:${port}`)
  const status = async () => (await infoOf(engine)).status
  await expect.poll(status).toEqual({ state: 'missing', installing: false, error: 'Error: The disk is full.' })
  expect(await call('/api/browser/connect', { kind: 'cursor', remove: true })).toMatchObject([200, { ok: true }])
  expect(readFileSync(file, 'utf8')).toBe(before)

  writeFiles(homedir(), { '.cursor/mcp.json': '{' })
  const error = "~/.cursor/mcp.json isn't valid JSON; fix it first"
  expect(await call('/api/browser/connect', { kind: 'cursor' })).toEqual([400, { error }])
})

test('lists only the tabs of a change, and can move others to it', async () => {
  await layHeadlessShell()
  const { engine, repo, other, here, there } = await startWithChanges()
  const { call } = engine
  expect(await call(`/api/browser/new?s=${here}`, {})).toEqual([400, { error: 'The browser isn’t running.' }])
  expect(await call('/api/browser/start', {})).toMatchObject([200, { status: { state: 'running', port } }])

  const url = 'http://localhost:1/search?a=1&b=100%25&c=ä%20b#part'
  const [, { id: opened }] = (await call(`/api/browser/new?s=${here}`, { url })) as [number, { id: string }]
  // The page's server determines the change, even if an agent of another one opened the page.
  const served = await openAsAgent(repo, await startSite(other))
  const elsewhere = await openAsAgent(repo, 'about:blank')

  const shown = { id: opened, url: encodeURI(decodeURI(url)) }
  await expect.poll(async () => (await infoOf(engine, here)).tabs).toMatchObject([{ id: elsewhere }, shown])
  await expect.poll(async () => (await infoOf(engine, there)).tabs).toHaveLength(1)
  const info = await infoOf(engine, there)
  expect(info.tabs).toMatchObject([{ id: served, title: 'Shop' }])
  expect(info.elsewhere).toMatchObject([{ id: elsewhere, where: 'main' }, { id: opened }])
  expect(await infoOf(engine)).toMatchObject({ tabs: [], elsewhere: [], port, npx: true })

  expect(await call(`/api/browser/move?s=${here}`, { tab: 'none' })).toEqual([400, { error: 'No such tab.' }])
  expect(await call(`/api/browser/move?s=${here}`, { tab: served })).toEqual([200, { ok: true }])
  const refused = [403, { error: 'Not this review’s tab.' }]
  expect(await call(`/api/browser/close?s=${there}`, { tab: served })).toEqual(refused)
  expect(await call('/api/browser/close', { tab: served })).toEqual(refused)
  expect(await call(`/api/browser/close?s=${here}`, { tab: served })).toEqual([200, { ok: true }])
  await expect.poll(async () => (await infoOf(engine, here)).tabs.map(({ id }) => id)).toEqual([elsewhere, opened])

  await call('/api/browser/stop', {})
  expect(await infoOf(engine, here)).toMatchObject({ status: { state: 'stopped' }, tabs: [] })
})
