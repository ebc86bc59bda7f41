import { spawn } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, onTestFinished } from 'vitest'
import type { BrowserTab } from '../../../common/records/browser.ts'
import { findChromium } from '../../../scripts/setup.mjs'
import { home } from '../../../src/base/state/home.ts'
import { isProfileUsed, killProfile } from '../../../src/browser/program/profile-processes.ts'
import { scratchFolder } from '../scratch.ts'

/** From Debian's package. The command on the `PATH` is a wrapper, which would remain as a second process. */
const SHELL = '/usr/lib/chromium/chromium-headless-shell'

let isLaid = false

// An engine's browser continues after the engine has ended.
afterAll(async () => {
  if (!isLaid) return
  await killProfile()
  while (await isProfileUsed()) await wait(100)
})

/** Creates a browser in this test file's state folder, where the engine expects the one that it installs. */
export async function layHeadlessShell(): Promise<string> {
  isLaid = true
  const program = existsSync(SHELL) ? SHELL : await findChromium()
  if (!program) throw new Error('No Chromium was found. `npm test` installs one.')
  const revision = home('browser', 'chromium_headless_shell-1')
  const file = join(revision, 'chrome-linux', 'headless_shell')
  mkdirSync(join(revision, 'chrome-linux'), { recursive: true })
  writeFileSync(join(revision, 'INSTALLATION_COMPLETE'), '')
  // Tests may run as root, and Chromium then requires `--no-sandbox`.
  writeFileSync(file, `#!/bin/sh\nexec '${program}' --headless --no-sandbox "$@"\n`)
  chmodSync(file, 0o755)
  return file
}

export interface TestShell {
  /** The debugging port. */
  port: number
  open(url: string): Promise<BrowserTab>
}

/** Starts a browser without an engine, for tests of a single tab. It ends with the test. */
export async function startHeadlessShell(): Promise<TestShell> {
  const args = ['--remote-debugging-port=0', `--user-data-dir=${scratchFolder()}`, 'about:blank']
  const shell = spawn(await layHeadlessShell(), args, { stdio: ['ignore', 'ignore', 'pipe'] })
  const ended = new Promise((resolve) => shell.once('close', resolve))
  onTestFinished(async () => {
    shell.kill()
    await ended
  })
  const port = await new Promise<number>((resolve, reject) => {
    let said = ''
    shell.stderr.on('data', (text) => {
      said += text
      const [, found] = /^DevTools listening on ws:\/\/[^/]*:(\d+)\//m.exec(said) ?? []
      if (found) resolve(Number(found))
    })
    void ended.then(() => reject(new Error(`The browser ended: ${said}`)))
  })
  return {
    port,
    async open(url) {
      const answer = await fetch(`http://127.0.0.1:${port}/json/new?${encodeURIComponent(url)}`, { method: 'PUT' })
      const { id, title, webSocketDebuggerUrl } = (await answer.json()) as Record<string, string>
      return { id: id!, url, title: title!, ws: webSocketDebuggerUrl! }
    },
  }
}
