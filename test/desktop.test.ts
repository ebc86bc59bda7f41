import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findEngine } from '../src/base/state/engine-client.ts'
import { home } from '../src/base/state/home.ts'
import { readJson } from '../src/base/state/json-file.ts'
import { type Said, startDesktop } from './support/desktop.ts'
import { startEngine } from './support/engine.ts'
import { scratchHome } from './support/scratch.ts'
import { playUpdateFeed } from './support/services/update-feed.ts'

const prefs = () => readJson<Record<string, unknown>>(home('desktop.json'), {})
const phaseOf = ({ value }: Said) => (value as { phase: string }).phase
const labels = (said: Said) => (said.rows as { label?: string }[]).map(({ label }) => label)

test('starts an engine, restarts it when it is killed, and stops it when quitting', async () => {
  scratchHome()
  const app = startDesktop({}, { args: ['--setup'] })
  const { url } = await app.next('window')
  const { port } = prefs()
  expect(url).toBe(`http://127.0.0.1:${port}/#setup`)

  // The engine must restart on the same port, since the page's settings belong to the address.
  const first = findEngine()?.pid ?? 0
  process.kill(first, 'SIGKILL')
  await expect.poll(() => findEngine()?.pid ?? first).not.toBe(first)
  expect(findEngine()?.port).toBe(port)
  expect(readFileSync(home('desktop.log'), 'utf8')).toMatch(/Z engine exited \(\d+\); restarting\n/)

  await app.act('closeWindow')
  expect(await app.next('notice')).toMatchObject({ title: 'Quillo', body: 'Quillo is still running in the menu bar.' })
  await app.act('activate')
  await app.next('window')
  await app.act('closeWindow')
  await app.act('bridge', { member: 'setApp', args: [{ keepRunning: false }] })
  await app.act('activate')
  await app.next('window')
  await app.act('closeWindow')
  await app.next('quit')
  expect(await app.ended).toBe(0)
  expect(app.said.filter(({ call }) => call === 'notice')).toHaveLength(1)
  const answers = () => fetch(`http://127.0.0.1:${port}/hello`).then(Boolean, () => false)
  await expect.poll(answers).toBe(false)
})

test('shows an engine that is already running, and ignores other pages', async () => {
  scratchHome()
  const engine = await startEngine()
  const app = startDesktop({}, { env: { QUILLMAP_SUPABASE_URL: 'https://accounts.example.com' } })
  const { url } = await app.next('window')
  expect(new URL(String(url)).port).toBe(new URL(engine.url).port)
  expect(prefs()).toEqual({})

  await app.act('trayClick')
  expect(labels(await app.next('trayMenu'))[0]).toBe('Open Quillo')
  await app.act('menu', { path: ['Help', 'Send feedback…'], byKeys: true })
  expect(await app.next('event')).toMatchObject({ name: 'quillmap:feedback', detail: 'shortcut' })

  const inside = home('server.log')
  const stranger = `${url}`.replace(/(:\d+).*/, '$10/')
  for (const [member, args, from] of [
    ['setBadge', [7], stranger],
    ['setBadge', ['7']],
    ['reveal', [`${home()}-old`]],
    ['setApp', [{ keepRunning: 'no' }]],
    ['setUpdateChannel', ['nightly']],
  ] as const) {
    expect(await app.act('bridge', { member, args, ...(from && { from }) })).toBeNull()
  }
  expect(await app.act('bridge', { member: 'getApp', from: stranger })).toBeNull()
  await app.act('bridge', { member: 'setBadge', args: [150] })
  expect(await app.next('badge')).toMatchObject({ text: '99' })
  await app.act('bridge', { member: 'reveal', args: [inside] })
  expect(await app.next('reveal')).toMatchObject({ path: inside })
  expect(await app.act('bridge', { member: 'getApp' })).toMatchObject({ keepRunning: true, logs: inside, os: '15.0' })

  await app.act('bridge', { member: 'notify', args: [{ title: 'T'.repeat(300), session: 'a1#agent' }] })
  const { notice, title } = await app.next('notice')
  expect(title).toHaveLength(120)
  await app.act('closeWindow')
  await app.act('notice', { notice, press: 'body' })
  expect(await app.next('event')).toMatchObject({ name: 'quillmap:open-change', detail: 'a1#agent' })

  expect(await app.act('navigate', { url: 'https://example.com/pull/1' })).toBe(false)
  expect(await app.next('open')).toMatchObject({ url: 'https://example.com/pull/1' })
  expect(await app.act('newWindow', { url: 'mailto:a@example.com' })).toBe(false)

  await app.act('bridge', { member: 'feedback', args: [`${'n'.repeat(5999)}🙂`] })
  const mail = new URL(String((await app.next('open')).url))
  expect(mail.searchParams.get('body')).toBe(`${'n'.repeat(5999)}\n\n\n—\nQuillo 0.1.0 · macOS 15.0 · arm64`)

  void app.act('menu', { path: ['Help', 'Save diagnostics…'] })
  const { dialog } = await app.next('dialog')
  await app.act('answer', { dialog, button: 'Show in Finder' })
  const { path } = await app.next('reveal')
  expect(readFileSync(String(path), 'utf8')).toContain('engine: shared with a background service, answering')

  // If the other engine has ended, the window switches to one of the app's own.
  await engine.close()
  rmSync(home('server.json'), { force: true })
  await app.act('activate')
  await app.next('window')
  await expect.poll(() => findEngine()?.port).toBe(prefs().port)
  expect(existsSync(home('desktop.log'))).toBe(false)
})

test('passes the arguments of a second start to the first, and reloads a page that hangs', async () => {
  scratchHome()
  await startEngine()
  writeFileSync(home('desktop.json'), '{ broken')
  const app = startDesktop({ window: 'chromium' })
  await app.next('window')
  const second = startDesktop({}, { args: ['--setup'] })
  expect(await second.ended).toBe(0)
  expect(second.said).toEqual([{ call: 'quit' }])
  expect((await app.next('window')).url).toMatch(/#setup$/)
  expect(await app.act('page', { script: 'typeof quillmapDesktop.pickFolder + document.title' })).toMatch(/^function./)

  const picked = app.act('page', { script: 'quillmapDesktop.pickFolder()' })
  const { dialog } = await app.next('folder')
  await app.act('answer', { dialog, path: '/projects/shop' })
  expect(await picked).toBe('/projects/shop')

  void app.act('hang')
  const hung = await app.next('dialog')
  expect(hung).toMatchObject({ buttons: ['Reload', 'Wait', 'Save diagnostics…'], default: 0, cancel: 1 })
  await app.act('answer', { dialog: hung.dialog, button: 'Reload' })
  expect((await app.next('window')).url).toMatch(/#setup$/)
  expect(await app.act('page', { script: 'document.querySelector("#pane") !== null' })).toBe(true)
  expect(await app.act('bridge', { member: 'capture' })).toMatch(/^data:image\/png;base64,/)
  expect(readFileSync(home('desktop.log'), 'utf8')).toMatch(/window stopped responding\n.*window process gone: killed/)
})

const SIGNED = { packaged: true, inApplications: true, updateTeams: ['ABCDE12345'], signature: { team: 'ABCDE12345' } }

test('resumes the download of an update, and installs it only on request', async () => {
  scratchHome()
  await startEngine()
  const feed = await playUpdateFeed()
  feed.publish('0.2.0')
  feed.cutAt = 1000
  const app = startDesktop({ ...SIGNED, delays: { FIRST_CHECK_MS: 1, RETRY_MS: 600_000 } }, { env: feed.env })
  const { value } = await app.next('push', (said) => phaseOf(said) === 'error')
  expect(value).toMatchObject({ message: 'Couldn’t reach the update server. Quillo tries again later.' })
  feed.cutAt = undefined
  feed.publish('0.2.0', { notes: 'x'.repeat(1_000_000) })
  const tooLong = { phase: 'error', message: expect.stringContaining('the answer is too long') }
  expect(await app.act('bridge', { member: 'checkUpdate' })).toMatchObject(tooLong)
  feed.publish('0.2.0')
  await app.act('window', { focused: false })
  expect(await app.act('bridge', { member: 'checkUpdate' })).toMatchObject({ phase: 'ready', version: '0.2.0' })
  expect(await app.next('notice')).toMatchObject({ title: 'Quillo 0.2.0 is ready', action: 'Restart and Update' })
  expect(existsSync(home('updates'))).toBe(false)
  await app.act('menu', { path: ['Quillo', 'Restart to Update to 0.2.0'] })
  await app.next('quit')
  const steps = app.said.filter(({ call }) => call === 'installer').map(({ step }) => step)
  expect(steps).toEqual(['feed', 'check', 'downloaded', 'restart'])
})

test("shows an error and quits if it can't create its state folder", async () => {
  writeFileSync(join(scratchHome(), 'taken'), '')
  const app = startDesktop({}, { env: { QUILLMAP_HOME: join(homedir(), 'taken/state') } })
  expect(await app.next('errorBox')).toMatchObject({ text: expect.stringContaining("can't make its folder") })
  await app.next('quit')
})

test.each([
  [{}, 'the update is version 0.1.0, not 0.2.0', '0.1.0'],
  [{ signature: { team: 'ABCDE12345', identifier: 'com.example.other' } }, 'the update is a different app'],
  [{ updateSignature: { team: 'OTHER12345' } }, "the update is signed by team OTHER12345, which Quillo doesn't trust"],
  [{ updateSignature: { team: 'ABCDE12345', refused: 'rejected' } }, 'Gatekeeper rejected the update: '],
])("rejects an update that isn't this app: %j", async (facts, reason, held?: string) => {
  scratchHome()
  await startEngine()
  const feed = await playUpdateFeed()
  feed.publish('0.2.0', {}, held)
  const app = startDesktop({ ...SIGNED, ...facts, delays: { FIRST_CHECK_MS: 1 } }, { env: feed.env })
  const { value } = await app.next('push', (said) => phaseOf(said) === 'error')
  expect(value).toMatchObject({ message: expect.stringContaining(`The update was rejected: ${reason}`) })
  expect(app.said.some(({ call }) => call === 'installer')).toBe(false)
  expect(existsSync(home('updates'))).toBe(false)
})

test("doesn't check for updates when run from source, and opens the download of a release for manual installation", async () => {
  scratchHome()
  await startEngine()
  const feed = await playUpdateFeed()
  const source = startDesktop({ ...SIGNED, packaged: false }, { env: feed.env })
  expect((await source.next('push')).value).toMatchObject({ phase: 'disabled', message: 'running from source' })
  await source.act('bridge', { member: 'checkUpdate' })
  expect(feed.asked).toEqual([])
  await source.act('quit').catch(() => {})
  await source.ended

  feed.publish('0.3.0-beta.1', { manualBelow: '0.2.0' })
  const app = startDesktop(SIGNED, { env: feed.env })
  await app.next('window')
  await app.act('bridge', { member: 'setUpdateChannel', args: ['beta'] })
  await app.next('push', (said) => phaseOf(said) === 'manual')
  await app.act('menu', { path: ['Quillo', 'Download Quillo 0.3.0-beta.1…'] })
  expect((await app.next('open')).url).toMatch(/\/app\.dmg$/)
  expect(feed.asked).toEqual(['/mac/arm64/beta.json', '/mac/arm64/stable.json'])
  expect(prefs()).toMatchObject({ updateChannel: 'beta' })
})
