import { spawn } from 'node:child_process'
import { readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { engineUrl } from '../common/engine-api.ts'
import type { BrowserInfo, CaptureResult } from '../common/records/browser.ts'
import { SELF_PATH } from '../src/agents/connect/launcher.ts'
import { changeIdOf } from '../src/base/change-id.ts'
import { runProgram } from '../src/base/programs/programs.ts'
import { findEngine, getFromEngine, postToEngine } from '../src/base/state/engine-client.ts'
import { home } from '../src/base/state/home.ts'
import { startBrowserTool } from './support/browser/browser-tool.ts'
import { layHeadlessShell } from './support/browser/headless-shell.ts'
import { startSite } from './support/browser/site.ts'
import { startEngine } from './support/engine.ts'
import { playProgram } from './support/programs.ts'
import { runGit, scratchFolder, scratchRepo, scratchWorktree, writeFiles } from './support/scratch.ts'

const port = await vi.hoisted(async () => (await import('./support/browser/browser-ports.ts')).takeBrowserPorts())

const WAIT_MS = 60_000

const PAGE = `<title>Shop</title>
  <label>Name <input id="name"></label>
  <button onclick="said.textContent = 'Hello ' + document.querySelector('#name').value">Greet</button>
  <a href="?second" target="_blank">Open</a>
  <input type="file" onchange="said.textContent = this.files[0].name + ' ' + this.files[0].size">
  <p id="said"></p>`

async function startBuilt(repo: string) {
  const engine = spawn(process.execPath, [SELF_PATH, 'up', repo, '--port', '0'], { stdio: 'ignore' })
  onTestFinished(() => void engine.kill('SIGKILL'))
  await expect.poll(() => findEngine()?.pid).toBe(engine.pid)
  return { engine, ...findEngine()! }
}

test("responds to agents' tools like the browser itself, and lists their tabs with their change", async () => {
  await layHeadlessShell()
  const repo = scratchRepo({ 'a.txt': 'a' })
  const away = scratchWorktree(repo, 'away')
  const elsewhere = scratchFolder()
  for (const folder of [repo, away, elsewhere]) writeFiles(folder, { 'photo.txt': 'x'.repeat(400_000) })
  const { call, tracker } = await startEngine({ repos: [repo], persist: false })
  await expect.poll(() => tracker.list()).toHaveLength(2)
  await call('/api/browser/start', {})
  // The site runs outside all changes, so its tabs can only be assigned by the agent that opened them.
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
    // Connected to the browser directly, a tool sees the tabs of all agents.
    const tabs = /(?:### Open tabs\n)?(?:- \d+: .*\n?)+/g
    return { tool, answers: answers.flat().map((text) => text.replaceAll(folder, '').replaceAll(tabs, '')) }
  }
  const direct = await steps(elsewhere, port + 1)
  expect(direct.answers.join('\n')).toContain('photo.txt 400000')
  await direct.tool('tabs', { action: 'close' })
  const through = await steps(away, port)
  expect(through.answers).toEqual(direct.answers)
  const other = await startBrowserTool(repo, port)
  await other('navigate', { url: `${site}?theirs` })

  await through.tool('click', { target: 'a' })
  const tabsOf = async (folder: string) =>
    ((await call(`/api/browser?s=${changeIdOf(folder)}`))[1] as BrowserInfo).tabs.map(({ url }) => url)
  await expect.poll(() => tabsOf(away)).toEqual([`${site}?second`, `${site}?a=1&b=2`])
  expect(await tabsOf(repo)).toEqual([`${site}?theirs`])
  expect(runGit(away, 'status', '--short')).toBe('?? photo.txt\n')
})

test('installs the browser, opens a page, and keeps both when the engine is killed', async () => {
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
  const info = async () => {
    const { text } = await getFromEngine(findEngine()!, `/api/browser?s=${changeIdOf(repo)}`, WAIT_MS)
    return JSON.parse(text) as BrowserInfo
  }

  const { engine } = await startBuilt(repo)
  expect(await info()).toMatchObject({ status: { state: 'missing', installing: false }, npx: true })
  await postToEngine(findEngine()!, engineUrl('POST /api/browser/install'), {}, WAIT_MS)
  expect(await info()).toMatchObject({ status: { state: 'missing', installing: true } })
  writeFiles(join(go, '..'), { go: '' })
  await expect.poll(async () => (await info()).status.state).toBe('running')

  writeFiles(repo, { 'b.txt': 'b' })
  const url = 'http://localhost:1/search?a=1&b=2%20%25&c=%C3%A4#part'
  const { stdout } = await runProgram(process.execPath, [SELF_PATH, 'open', url], { cwd: repo })
  expect(stdout).toMatch(/^Opened /)
  // The engine may detect the new file a little later.
  await expect.poll(async () => (await info()).tabs).toMatchObject([{ url }])
  const { tabs } = await info()

  await expect.poll(() => readFileSync(home('browser-tabs.json'), 'utf8')).toContain(tabs[0]!.id)
  engine.kill('SIGKILL')
  await startBuilt(repo)
  await expect.poll(async () => (await info()).tabs).toEqual(tabs)
})

test('runs the scripts for watched pages from the built program too', async () => {
  await layHeadlessShell()
  const repo = scratchRepo({ 'greeting.tsx': 'a' })
  writeFiles(repo, { 'b.txt': 'b' })
  const { port: at, token } = await startBuilt(repo)
  const list = async () => (await getFromEngine(findEngine()!, '/api/sessions', WAIT_MS)).text
  await expect.poll(list).toContain(changeIdOf(repo))
  const s = `s=${changeIdOf(repo)}`
  const ask = (path: string, init: RequestInit) =>
    fetch(`http://127.0.0.1:${at}/api/browser/${path}`, { ...init, headers: { 'x-quillmap-token': token } })
  const call = async <T>(path: string, data: object) =>
    (await ask(`${path}?${s}`, { method: 'POST', body: JSON.stringify(data) })).json() as Promise<T>
  await call('start', {})
  const map = Buffer.from(JSON.stringify({ sources: ['greeting.tsx'], mappings: 'AAEA' })).toString('base64')
  const page = `<!doctype html><button style="position: fixed; top: 0; left: 0">Say hello</button>
    <script>
      const stack = 'at Greeting (' + location.href + 'app.js:1:1)'
      document.querySelector('button').__reactFiber$1 = { type: function Greeting() {}, _debugStack: { stack } }
      getSelection().selectAllChildren(document.querySelector('button'))
    </script>
    //${'#'} sourceMappingURL=data:application/json;base64,${map} `
  // The site serves this text for every path, so also as the script.
  const { id: tab } = await call<{ id: string }>('new', { url: await startSite(scratchFolder(), page) })
  const leaving = new AbortController()
  const { body } = await ask(`stream?${s}&tab=${tab}`, { signal: leaving.signal })
  // Node.js closes the connection if the response isn't read.
  body!.pipeTo(new WritableStream()).catch(() => {})

  const point = { x: 12, y: 12 }
  const written = { component: 'Greeting', file: 'greeting.tsx' }
  const hit = { tag: 'button', ...written }
  // Repeat the request, since the engine gives up on a page that responds too slowly.
  const tells = async <T>(asked: object, told: object) => {
    let answer: unknown
    const ask = async () => (answer = await call('annotate', { tab, ...asked }))
    await expect.poll(ask).toMatchObject(told)
    return answer as T
  }
  await tells({ op: 'hover', ...point }, { hit })
  const found = { ...hit, line: 3, html: expect.stringContaining('Say hello') }
  const { page: note } = await tells<CaptureResult>({ op: 'element', ...point }, { page: found })
  const ends = { x0: 12, y0: 12, x1: 12, y1: 12 }
  await tells({ op: 'text', ...ends }, { hit: { quote: 'Say' } })
  await tells({ op: 'quote', ...ends }, { page: { kind: 'text', tag: 'button' } })
  const anchors = { known: note.anchor, drawnAgain: { ...note.anchor, node: 0 } }
  const place = { node: note.anchor.node, box: note.box }
  await tells({ op: 'locate', anchors }, { at: { known: place, drawnAgain: place } })
  await tells({ op: 'area', x: 9000, y: 0, w: 1, h: 1 }, { error: 'Nothing to note there' })
  await tells({ op: 'other' }, { error: 'Unknown request.' })
  expect(await call('input', { tab, type: 'copy' })).toEqual({ text: 'Say hello' })
  leaving.abort()
})
