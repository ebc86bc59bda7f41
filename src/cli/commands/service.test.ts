import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { scratchHome } from '../../../test/support/scratch.ts'
import { SELF_PATH } from '../../agents/connect/launcher.ts'
import { isRunning } from '../../base/programs/processes.ts'
import { findEngine } from '../../base/state/engine-client.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { installService, serviceStatus, uninstallService } from './service.ts'

let folder: string
beforeEach(() => {
  folder = scratchHome()
})

function start(...args: string[]) {
  const child = spawn(process.execPath, args, { stdio: 'ignore', cwd: folder })
  onTestFinished(() => void child.kill('SIGKILL'))
  return child
}

test('replaces an engine that was started manually, and removes everything when uninstalled', async () => {
  const calls = playProgram('systemctl', `if (process.argv[3] === 'is-active') console.log('inactive')`)
  const words = () => calls().map(({ args }) => args.join(' '))
  const engine = start(SELF_PATH, 'up', '--port', '0')
  const ended = once(engine, 'exit')
  await expect.poll(() => findEngine()?.pid).toBe(engine.pid)

  const unit = join(folder, '.config/systemd/user/quillmap.service')
  vi.stubEnv('QUILLMAP_BROWSER_PORT', '9444')
  expect(await installService(4400, 'linux')).toEqual([
    `Stopped the Quillo that was already running (pid ${engine.pid}) so the service can take over.`,
    `Installed ${unit}. Quillo now starts at login and restarts if it stops.`,
    `It serves http://localhost:4400; its log is ${home('server.log')}.`,
  ])
  expect(await ended).toEqual([0, null])
  expect(words()).toEqual(['--user daemon-reload', '--user enable --now quillmap.service'])
  expect(readFileSync(unit, 'utf8')).toContain(`
Environment="PATH=${process.env.PATH}"
Environment="QUILLMAP_SERVICE=1"
Environment="QUILLMAP_PORT=4400"
Environment="QUILLMAP_HOME=${home()}"
Environment="QUILLMAP_BROWSER_PORT=9444"
WorkingDirectory=${folder}
`)
  expect(await serviceStatus('linux')).toBe('Installed, but inactive. Check ~/.quillmap/server.log.')

  expect(await uninstallService('linux')).toBe(`Removed ${unit} and stopped the service.`)
  expect(existsSync(unit)).toBe(false)
  expect(await uninstallService('linux')).toBe("The Quillo service isn't installed.")
  expect(await serviceStatus('linux')).toMatch('Not installed.')
})

/** A service manager that remembers whether the service is loaded, and refuses to load one on the port 4401. */
const LAUNCHCTL = `
  const { existsSync, readFileSync, rmSync, writeFileSync } = require('node:fs')
  const [verb, domain, file] = process.argv.slice(2)
  const loaded = process.env.HOME + '/loaded'
  if (verb === 'bootout') rmSync(loaded, { force: true })
  if (verb === 'bootstrap' && readFileSync(file, 'utf8').includes('4401')) process.exit(5)
  if (verb === 'bootstrap') writeFileSync(loaded, '')
  if (verb === 'print' && domain.includes('quillmap') && !existsSync(loaded)) process.exit(113)
  if (verb === 'print') console.log('state = running\\n\\tpid = 71')`

test('loads the earlier service again if the new one is refused', async () => {
  playProgram('launchctl', LAUNCHCTL)
  await installService(4400, 'darwin')
  await expect(installService(4401, 'darwin')).rejects.toThrow('launchctl refused')
  expect(await serviceStatus('darwin')).toBe('Installed and running (pid 71).')
  expect(readFileSync(join(folder, 'Library/LaunchAgents/com.example.quillmap.plist'), 'utf8')).toContain('4400')
})

test("doesn't stop a process that has reused the id of an engine that has ended", async () => {
  const calls = playProgram('launchctl', LAUNCHCTL)
  const other = start('-e', 'setInterval(() => {}, 1000)')
  writeJson(home('server.json'), { port: 1, token: 'old', pid: other.pid })

  expect(await installService(4400, 'darwin')).toHaveLength(2)
  expect(isRunning(other.pid!)).toBe(true)
  expect(await serviceStatus('darwin')).toBe('Installed and running (pid 71).')
  const domain = `gui/${process.getuid?.()}`
  const file = join(folder, 'Library/LaunchAgents/com.example.quillmap.plist')
  const changes = calls().flatMap(({ args }) => (args[0] === 'print' ? [] : [args]))
  expect(changes.slice(-2)).toEqual([
    ['bootout', `${domain}/com.example.quillmap`],
    ['bootstrap', domain, file],
  ])
})

test('says why the installation failed, and keeps the running engine', async () => {
  playProgram('systemctl', `console.error('Failed to connect to bus'); process.exit(1)`)
  const engine = start(SELF_PATH, 'up', '--port', '0')
  await expect.poll(() => findEngine()?.pid).toBe(engine.pid)
  await expect(installService(4400, 'linux')).rejects.toThrow('Failed to connect to bus')
  expect(await serviceStatus('linux')).toMatch('Not installed.')
  expect(isRunning(engine.pid!)).toBe(true)
  await expect(installService(4400, 'win32')).rejects.toThrow('supported on macOS and Linux')
  await expect(installService(0, 'linux')).rejects.toThrow('The port must be')

  playProgram('launchctl', `process.exit(process.argv[2] === 'print' ? 113 : 0)`)
  await expect(installService(4400, 'darwin')).rejects.toThrow('launchctl refused')
  expect(isRunning(engine.pid!)).toBe(true)
})

test("starts the engine again if it was stopped for a service that doesn't start", async () => {
  playProgram('systemctl', `process.exit(process.argv[3] === 'enable' ? 1 : 0)`)
  const engine = start(SELF_PATH, 'up', '--port', '0')
  await expect.poll(() => findEngine()?.pid).toBe(engine.pid)
  const { port } = findEngine()!
  await expect(installService(4400, 'linux')).rejects.toThrow('systemctl refused')
  const again = await vi.waitFor(() => {
    const found = findEngine()
    expect(found?.pid ?? engine.pid).not.toBe(engine.pid)
    return found!
  }, 30_000)
  process.kill(again.pid!)
  expect(again.port).toBe(port)
  await expect.poll(() => isRunning(again.pid!)).toBe(false)
})
