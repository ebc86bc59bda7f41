import { spawn } from 'node:child_process'
import { readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BrowserInfo } from '../common/records/browser.ts'
import { SELF_PATH } from '../src/agents/connect/launcher.ts'
import { findEngine, getFromEngine, postToEngine } from '../src/base/engine-client.ts'
import { home } from '../src/base/home.ts'
import { runProgram } from '../src/base/programs.ts'
import { sessionId } from '../src/base/session-id.ts'
import { startBrowserTool } from './support/browser-tool.ts'
import { startEngine } from './support/engine.ts'
import { layHeadlessShell } from './support/headless-shell.ts'
import { playProgram } from './support/programs.ts'
import { runGit, scratchFolder, scratchRepo, writeFiles } from './support/scratch.ts'
import { startSite } from './support/site.ts'

const port = await vi.hoisted(async () => (await import('./support/browser-ports.ts')).takeBrowserPorts())

const WAIT_MS = 60_000

const PAGE = `<title>Shop</title>
  <label>Name <input id="name"></label>
  <button onclick="said.textContent = 'Hello ' + document.querySelector('#name').value">Greet</button>
  <a href="?second" target="_blank">Open</a>
  <input type="file" onchange="said.textContent = this.files[0].name + ' ' + this.files[0].size">
  <p id="said"></p>`

test("an agent's tool does the same through us as on the browser, and its tabs show on its change", async () => {
  await layHeadlessShell()
  const repo = scratchRepo({ 'a.txt': 'a' })
  const away = join(scratchFolder(), 'away')
  runGit(repo, 'worktree', 'add', '--quiet', '-b', 'away', away)
  const elsewhere = scratchFolder()
  for (const folder of [repo, away, elsewhere]) writeFiles(folder, { 'photo.txt': 'x'.repeat(400_000) })
  const { call, ws } = await startEngine({ repos: [repo], persist: false })
  await expect.poll(() => ws.list()).toHaveLength(2)
  await call('/api/browser/start', {})
  // Its folder is no change, so that only who opened a tab can tell where it belongs.
  const site = await startSite(scratchFolder(), PAGE)

  const steps = async (folder: string, at: number) => {
    const tool = await startBrowserTool(folder, at)
    const answers = [
      await tool('tabs', { action: 'new' }),
      await tool('navigate', { url: `${site}?a=1&b=2` }),
      await tool('take_screenshot'),
      await tool('type', { target: '#name', text: 'Ada' }),
      await tool('click', { target: 'button' }),
      await tool('click', { target: 'input[type=file]' }),
      await tool('file_upload', { paths: [join(folder, 'photo.txt')] }),
      await tool('evaluate', { function: '() => said.textContent' }),
    ]
    return { tool, answers: answers.flat().map((text) => text.replaceAll(folder, '')) }
  }
  const direct = await steps(elsewhere, port + 1)
  expect(direct.answers.join('\n')).toContain('photo.txt 400000')
  await direct.tool('tabs', { action: 'close' })
  const through = await steps(away, port)
  expect(through.answers).toEqual(direct.answers)

  await through.tool('click', { target: 'a' })
  const tabsOf = async (folder: string) =>
    ((await call(`/api/browser?s=${sessionId(folder)}`))[1] as BrowserInfo).tabs.map(({ url }) => url)
  await expect.poll(() => tabsOf(away)).toEqual([`${site}?second`, `${site}?a=1&b=2`])
  expect(await tabsOf(repo)).toEqual([])
  expect(runGit(away, 'status', '--short')).toBe('?? photo.txt\n')
})

test('the browser is installed, opens a page, and outlives an engine that is killed', async () => {
  await layHeadlessShell()
  const [installed, download] = [home('browser'), join(scratchFolder(), 'download')]
  renameSync(installed, download)
  const go = join(scratchFolder(), 'go')
  playProgram(
    'npx',
    `const { existsSync, renameSync } = require('node:fs')
    const look = setInterval(() => {
      if (!existsSync(${JSON.stringify(go)})) return
      renameSync(${JSON.stringify(download)}, process.env.PLAYWRIGHT_BROWSERS_PATH)
      clearInterval(look)
    }, 20)`,
  )
  const repo = scratchRepo({ 'a.txt': 'a' })
  const start = async () => {
    const engine = spawn(process.execPath, [SELF_PATH, 'up', repo, '--port', '0'], { stdio: 'ignore' })
    onTestFinished(() => void engine.kill('SIGKILL'))
    await expect.poll(() => findEngine()?.pid).toBe(engine.pid)
    return engine
  }
  const info = async () => {
    const { text } = await getFromEngine(findEngine()!, `/api/browser?s=${sessionId(repo)}`, WAIT_MS)
    return JSON.parse(text) as BrowserInfo
  }

  const engine = await start()
  expect(await info()).toMatchObject({ status: { state: 'missing', installing: false }, npx: true })
  await postToEngine(findEngine()!, '/api/browser/install', {}, WAIT_MS)
  expect(await info()).toMatchObject({ status: { state: 'missing', installing: true } })
  writeFiles(join(go, '..'), { go: '' })
  await expect.poll(async () => (await info()).status.state).toBe('running')

  writeFiles(repo, { 'b.txt': 'b' })
  const url = 'http://localhost:1/search?a=1&b=2%20%25&c=%C3%A4#part'
  const { stdout } = await runProgram(process.execPath, [SELF_PATH, 'open', url], { cwd: repo })
  expect(stdout).toMatch(/^Opened /)
  // The engine may look at the new file a little later.
  await expect.poll(async () => (await info()).tabs).toMatchObject([{ url }])
  const { tabs } = await info()

  await expect.poll(() => readFileSync(home('browser-tabs.json'), 'utf8')).toContain(tabs[0]!.id)
  engine.kill('SIGKILL')
  await start()
  await expect.poll(async () => (await info()).tabs).toEqual(tabs)
})
