import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, IncomingMessage, ServerResponse } from 'node:http'
import { Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { layHeadlessShell } from '../../test/support/browser/headless-shell.ts'
import { listen } from '../../test/support/listen.ts'
import { scratchFolder } from '../../test/support/scratch.ts'
import { home } from '../base/state/home.ts'
import { type AgentsBrowser, createAgentsBrowser } from './agents-browser.ts'
import { launchArguments, MARKER, profileDir } from './program/launch.ts'
import { browserCurrent, processesOn } from './program/profile-processes.ts'
import type { Change } from './tabs/placement.ts'

const port = await vi.hoisted(async () =>
  (await import('../../test/support/browser/browser-ports.ts')).takeBrowserPorts(),
)

const MINUTE_MS = 60_000

function makeBrowser(changes: readonly Change[] = []): AgentsBrowser {
  const browser = createAgentsBrowser({ persist: false, changes: () => changes })
  onTestFinished(browser.stopBrowser)
  return browser
}

/** May briefly include a process that the browser starts. */
const running = () =>
  processesOn(profileDir(), execFileSync('ps', ['-axww', '-o', 'pid=,command='], { encoding: 'utf8' }))
    .filter(({ command }) => !command.includes('--type='))
    .map(({ pid }) => pid)

test('starts one browser for parallel calls, leaves it to the next engine, and stops it for good', async () => {
  await layHeadlessShell()
  const one = makeBrowser()
  const [first, second] = await Promise.all([one.startBrowser(), one.startBrowser()])
  expect(first).toMatchObject({ state: 'running' })
  expect(second).toEqual(first)
  const [pid] = running()
  await expect.poll(running).toEqual([pid])

  // The browser ends while it is needed.
  process.kill(pid!)
  await expect.poll(running).toEqual([expect.not.toSatisfy((other) => other === pid)])
  await expect.poll(one.browserStatus).toMatchObject({ state: 'running' })
  const [again] = running()
  one.leaveBrowser()
  const two = makeBrowser()
  expect(await two.startBrowser()).toMatchObject({ state: 'running' })
  await expect.poll(running).toEqual([again])

  await two.stopBrowser()
  expect(running()).toEqual([])
  const starting = two.startBrowser()
  await two.stopBrowser()
  expect(await starting).toMatchObject({ state: 'stopped' })
  expect(running()).toEqual([])
})

test('restores a killed browser with its pages, even if an earlier engine started it', async () => {
  await layHeadlessShell()
  const one = makeBrowser()
  await one.startBrowser()
  one.leaveBrowser()
  const { startBrowser, openTab, setTabOwner, tabOwner, browserTabs } = makeBrowser()
  await startBrowser()
  const owner = { dir: scratchFolder(), pinned: true }
  const url = 'data:text/html,still here'
  const id = await openTab(url)
  setTabOwner(id!, owner.dir, true)
  await expect.poll(() => readFileSync(home('browser-pages.json'), 'utf8')).toContain(owner.dir)
  process.kill(running()[0]!, 'SIGKILL')
  await expect.poll(browserTabs).toMatchObject([{ id: expect.not.stringContaining(id!), url }])
  const [tab] = await browserTabs()
  await expect.poll(() => tabOwner(tab!.id)).toEqual(owner)
})

test("reports why the browser can't start, and tries again only on request", async () => {
  const program = await layHeadlessShell()
  const tries = join(scratchFolder(), 'tries')
  const line = '[0101/120000.123456:ERROR:content/shell.cc:7] No usable sandbox!'
  writeFileSync(program, `#!/bin/sh\necho >> '${tries}'\necho '${line}' >&2\nexit 1\n`)
  const { startBrowser, browserStatus } = makeBrowser()
  const why = { state: 'stopped', app: program, error: 'No usable sandbox!' }
  for (let n = 0; n < 2; n++) expect(await startBrowser()).toEqual(why)
  expect(await browserStatus()).toEqual(why)
  // A killed browser would have been restarted by then.
  await wait(3500)
  expect(readFileSync(tries, 'utf8')).toBe('\n\n')
})

test('replaces a browser of an earlier version once it is idle, and keeps its pages and sign-ins', async () => {
  const program = await layHeadlessShell()
  const today = readFileSync(program, 'utf8')
  // Starts the browser with outdated flags.
  writeFileSync(program, today.replace('"$@"', `$(printf '%s ' "$@" | sed 's/${MARKER}/--quillmap-launch=3/')`))
  const seen: (string | undefined)[] = []
  const site = createServer((request, response) => {
    seen.push(request.headers.cookie)
    response.setHeader('set-cookie', 'user=ada; max-age=9999').end('<title>Shop &amp; more</title>')
  })
  const url = `http://127.0.0.1:${await listen(site)}/`

  const { startBrowser, openTab, browserTabs, setTabOwner, tabOwner, tidyBrowser } = makeBrowser()
  await startBrowser()
  const folder = scratchFolder()
  const id = await openTab(`${url}?a=1&b=2`)
  setTabOwner(id!, folder, true)
  await expect.poll(() => seen).toEqual([undefined])
  expect(await browserCurrent()).toBe(false)
  writeFileSync(program, today)

  // The first check of a tab counts as use.
  await tidyBrowser()
  await tidyBrowser(Date.now() + MINUTE_MS)
  expect(await browserCurrent()).toBe(false)
  await tidyBrowser(Date.now() + 3 * MINUTE_MS)
  expect(await browserCurrent()).toBe(true)
  await expect.poll(browserTabs).toMatchObject([{ url: `${url}?a=1&b=2`, title: 'Shop & more' }])
  const [tab] = await browserTabs()
  expect(tabOwner(tab!.id)).toEqual({ dir: folder, pinned: true })
  expect(seen).toEqual([undefined, 'user=ada'])
})

test('immediately replaces a browser that other users of the machine can reach, and keeps its pages', async () => {
  const program = await layHeadlessShell()
  const open = spawn(program, [`--remote-debugging-port=${port + 1}`, ...launchArguments()], { stdio: 'ignore' })
  const ended = once(open, 'exit')
  const url = 'data:text/html,still here'
  const ask = () => fetch(`http://127.0.0.1:${port + 1}/json/new?${url}`, { method: 'PUT' }).catch(() => undefined)
  await expect.poll(ask).toMatchObject({ status: 200 })
  const { startBrowser, browserTabs } = makeBrowser()
  expect(await startBrowser()).toMatchObject({ state: 'running' })
  await ended
  await expect.poll(browserTabs).toContainEqual(expect.objectContaining({ url }))
})

test("stops browsers of earlier versions on the agents' port and on the old profile", async () => {
  const program = await layHeadlessShell()
  const old = home('browser-profile')
  mkdirSync(old, { recursive: true })
  const start = (...args: string[]) => {
    const browser = spawn(program, args, { stdio: 'ignore' })
    return new Promise((ended) => browser.once('exit', ended))
  }
  const ended = [
    start(`--remote-debugging-port=${port}`, ...launchArguments()),
    start(`--user-data-dir=${old}`, '--remote-debugging-port=0'),
  ]
  const versionAt = async (at: number) => fetch(`http://127.0.0.1:${at}/json/version`).catch(() => undefined)
  await expect.poll(() => versionAt(port)).toMatchObject({ status: 200 })

  expect(await makeBrowser().startBrowser()).toMatchObject({ state: 'running', port })
  await Promise.all(ended)
  const answer = await versionAt(port)
  expect(answer?.headers.get('x-quillmap-proxy')).toBe('1')
  expect(await answer?.json()).toMatchObject({ webSocketDebuggerUrl: expect.stringContaining(`:${port}/`) })
  expect(existsSync(old)).toBe(false)
})

test("keeps a change's newest tabs and the watched one when it closes unused ones", async () => {
  await layHeadlessShell()
  const path = scratchFolder()
  const browser = makeBrowser([{ id: 'change', path, branch: 'main' }])
  const { startBrowser, openTab, closeTab, setTabOwner, browserTabs, tabsOfChange, watchTab, tidyBrowser } = browser
  await startBrowser()
  const [first] = await browserTabs()
  const opened: string[] = []
  for (let n = 0; n < 12; n++) {
    const id = (await openTab(`data:text/html,${n}`))!
    setTabOwner(id, path)
    browser.touchTab(id)
    opened.push(id)
  }
  await closeTab(first!.id)
  const [watched] = opened
  const viewer = new ServerResponse(new IncomingMessage(new Socket()))
  await watchTab((await browserTabs()).find(({ id }) => id === watched)!, { w: 800, h: 600, dpr: 1 }, viewer)

  await tidyBrowser(Date.now() + 5 * MINUTE_MS)
  expect(await tabsOfChange('change')).toHaveLength(12)
  await tidyBrowser(Date.now() + 11 * MINUTE_MS)
  const left = async () => (await tabsOfChange('change')).map(({ id }) => id).sort()
  await expect.poll(left).toEqual([watched, ...opened.slice(-7)].sort())
  await tidyBrowser(Date.now() + 200 * MINUTE_MS)
  await expect.poll(left).toEqual([watched])
})
