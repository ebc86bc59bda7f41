import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Person } from '../../../common/records/account.ts'
import { playProgram } from '../../../test/support/programs.ts'
import { scratchFolder, scratchHome, writeFiles } from '../../../test/support/scratch.ts'
import { type Services, startServices } from '../../../test/support/services/services.ts'
import { home } from '../../base/state/home.ts'
import { readJson } from '../../base/state/json-file.ts'
import { updateConfig } from '../../base/state/settings.ts'
import { type AppInfo, readAppInfo } from './app-info.ts'
import { UsageEvents, type UsageOptions } from './usage-events.ts'

interface Sent {
  event: string
  distinct_id: string
  timestamp: string
  properties: Record<string, unknown>
}

const APP: AppInfo = { version: '1.2.3', build: 'source', channel: 'stable', os: 'linux', osVersion: '', arch: 'x64' }
const ANN: Person = {
  id: '0f8fad5b-d9cb-469f-a165-70867728950e',
  email: 'ann@example.com',
  firstName: 'Ann',
  lastName: '',
}
const MINUTE = 60_000

let services: Services
let clock = 0

beforeEach(async () => {
  scratchHome()
  clock = Date.UTC(2026, 0, 1)
  services = await startServices()
  services.on('POST /batch/', () => ({ status: 1 }))
})
afterEach(() => vi.unstubAllEnvs())

const start = (options: UsageOptions = {}) =>
  new UsageEvents({ key: 'project', host: `${services.url}/`, app: APP, now: () => clock, ...options })

const batches = () => services.asked.map(({ body }) => (body as { batch: Sent[] }).batch)
const sent = () => batches().flat()

test('sends events in one batch, with the facts of the app', async () => {
  const usage = start()
  expect(usage.capture('change opened', { kind: 'review' })).toBe(true)
  expect(usage.capture('signed in', { method: 'code' }, 'page')).toBe(false)
  usage.capture('analysis failed')
  await usage.flush()
  await usage.flush()
  const { installId } = readJson<{ installId?: string }>(home('usage.json'), {})
  expect(services.asked.map(({ body }) => body)).toMatchObject([{ api_key: 'project', batch: [{}, {}] }])
  expect(sent()[0]).toEqual({
    event: 'change opened',
    distinct_id: installId,
    timestamp: '2026-01-01T00:00:00.000Z',
    properties: {
      kind: 'review',
      distinct_id: installId,
      // The id starts with the time in hexadecimal digits.
      $session_id: expect.stringMatching(/^019b76da-a800-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/),
      $lib: 'quillo',
      $lib_version: '1.2.3',
      $app_version: '1.2.3',
      $os: 'linux',
      arch: 'x64',
      channel: 'stable',
      build: 'source',
    },
  })
})

test('starts a new session after half an hour without events', async () => {
  const usage = start()
  for (const minutes of [0, 29, 31]) {
    clock += minutes * MINUTE
    usage.capture('analysis failed')
  }
  await usage.flush()
  const [first, second, third] = sent().map(({ properties }) => properties.$session_id)
  expect([second === first, third === first]).toEqual([true, false])
})

test('links earlier events to the user once after a sign-in, and no events after a sign-out', async () => {
  let person: Person | null = null
  const usage = start({ who: () => person })
  usage.capture('analysis failed')
  person = ANN
  usage.capture('signed in', { method: 'code' })
  usage.capture('signed out')
  usage.reset()
  person = null
  usage.capture('analysis failed')
  await usage.flush()
  const events = sent()
  expect(events.map(({ event }) => event)).toEqual([
    'analysis failed',
    '$identify',
    'signed in',
    'signed out',
    'analysis failed',
  ])
  const [before, identify, , , after] = events
  expect(identify).toMatchObject({
    distinct_id: ANN.id,
    properties: { $anon_distinct_id: before!.distinct_id, $set: { email: 'ann@example.com', name: 'Ann' } },
  })
  expect(events.slice(2, 4).map((event) => event.distinct_id)).toEqual([ANN.id, ANN.id])
  expect([before!.distinct_id, ANN.id]).not.toContain(after!.distinct_id)
  expect(after!.properties.$session_id).not.toBe(before!.properties.$session_id)
})

test('keeps the installation id even if it cannot be saved', async () => {
  const folder = scratchFolder()
  writeFiles(folder, { file: '' })
  const usage = start({ file: join(folder, 'file', 'usage.json') })
  for (let nth = 0; nth < 2; nth++) usage.capture('analysis failed')
  await usage.flush()
  expect(new Set(sent().map((event) => event.distinct_id)).size).toBe(1)
})

test('drops waiting events when usage events are turned off, and accepts no others', async () => {
  const usage = start()
  usage.capture('analysis failed')
  updateConfig((config) => ({ ...config, usageOff: true }))
  await usage.flush()
  expect(usage.capture('analysis failed')).toBe(false)
  updateConfig(({ usageOff, ...config }) => config)
  vi.stubEnv('QUILLMAP_USAGE', 'No')
  expect(usage.capture('analysis failed')).toBe(false)
  vi.unstubAllEnvs()
  expect([start({ key: '' }), start({ enabled: false })].map((off) => off.capture('analysis failed'))).toEqual([
    false,
    false,
  ])
  await usage.flush()
  expect(sent()).toEqual([])
})

test('sends twenty events at once, and fewer after a delay', async () => {
  const usage = start({ delayMs: 50 })
  for (let n = 0; n < 21; n++) usage.capture('analysis failed')
  await expect.poll(() => batches().map((batch) => batch.length)).toEqual([20, 1])
})

test("drops events that can't be sent, and logs only the first of several failures", async () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  const usage = start()
  for (const status of [503, 503, 200, 400]) {
    services.on('POST /batch/', () => new Response('', { status }))
    usage.capture('analysis failed')
    await usage.flush()
  }
  expect(log.mock.calls.flat()).toEqual([
    '[quillmap] usage events not sent: HTTP 503',
    '[quillmap] usage events not sent: HTTP 400',
  ])
  expect(batches().map((batch) => batch.length)).toEqual([1, 1, 1, 1])
  log.mockRestore()
})

test('reports a new version, but not the first one', async () => {
  for (const version of ['1.2.3', '1.2.3', '1.3.0-beta.1']) await start({ app: { ...APP, version } }).flush()
  expect(sent()).toMatchObject([{ event: 'app updated', properties: { from: '1.2.3', $app_version: '1.3.0-beta.1' } }])
})

test('reads the facts of the app from its manifest and the system', () => {
  playProgram('sw_vers', `console.log('15.2')`)
  const folder = scratchFolder()
  writeFiles(folder, { 'package.json': '{"version":"1.5.0-beta.3","quillo":{"updateFeed":"https://example.com"}}' })
  const beta = { version: '1.5.0-beta.3', build: 'release', channel: 'beta', os: 'macOS', osVersion: '15.2' }
  expect(readAppInfo(folder, 'darwin')).toMatchObject(beta)
  const unknown = { version: '0.0.0', build: 'source', channel: 'stable', os: 'linux', osVersion: '' }
  expect(readAppInfo(join(folder, 'none'), 'linux')).toMatchObject(unknown)
})
