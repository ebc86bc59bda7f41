import { expect, test, vi } from 'vitest'
import { DEFAULT_FILE_MODEL, DEFAULT_MODEL } from '../../../common/model-names.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { playAccountBackend } from '../../../test/support/services/account-backend.ts'
import { playModels, useKey } from '../../../test/support/services/models.ts'
import { Account } from '../../account/sign-in/account.ts'
import type { UsageEvents } from '../../account/usage/usage-events.ts'
import { readConfig, updateConfig } from '../../base/state/settings.ts'
import { withPreferences } from './setup.ts'

test.each([
  ['a wish', {}, { badge: false, editor: 'zed' }, { prefs: { badge: false }, editor: 'zed' }],
  ['another kind of value', { editor: 'vi' }, { badge: 'no', ai: 'off', editor: 'emacs' }, { prefs: {}, editor: 'vi' }],
  ['what is off', {}, { ai: false, usage: false }, { prefs: {}, aiOff: true, usageOff: true }],
  [
    'the defaults',
    { aiOff: true, usageOff: true, editor: 'zed' },
    { ai: true, usage: true, editor: 'auto' },
    { prefs: {} },
  ],
] as const)('the settings take %s', (_what, before, wishes, after) => {
  expect(withPreferences(before, wishes)).toEqual(after)
})

test('a model is chosen once it has answered, and what else was set meanwhile stays', async () => {
  const models = await playModels()
  const engine = await startEngine()
  const choice = { runner: 'custom', baseUrl: models.local.custom, model: ' qwen ' }
  expect(await engine.call('/api/ai', { ...choice, baseUrl: 'file:///x' })).toEqual([
    400,
    { error: 'Pick a server and a model.' },
  ])
  models.next({ status: 500, message: 'No.' })
  expect(await engine.call('/api/ai', choice)).toEqual([502, { error: 'Custom server: No.' }])
  expect(readConfig().ai).toBeUndefined()

  const held = models.hold()
  const chosen = engine.call('/api/ai', choice)
  await expect.poll(() => held.waiting).toHaveLength(1)
  await engine.call('/api/settings', { usage: false })
  held.letGo()
  expect(await chosen).toEqual([200, { ok: true, ms: expect.any(Number) }])
  expect(await engine.call('/api/setup')).toMatchObject([
    200,
    { local: { model: 'qwen', fileModel: 'qwen' }, prefs: { usage: false, editor: 'auto' }, aiOn: true, repos: [] },
  ])
  // No look at the usual ports finds it.
  const server = { runner: 'custom', baseUrl: models.local.custom, models: ['qwen'] }
  expect(await engine.call('/api/ai/local')).toEqual([200, { servers: expect.arrayContaining([server]) }])

  await engine.call('/api/ai', { provider: 'openrouter' })
  expect(readConfig().ai).toEqual({ provider: 'hosted' })
  expect(await engine.call('/api/hooks', { kind: 'other' })).toEqual([400, { error: 'Unknown agent.' }])
})

test('the setup names the models of the hosted service where people sign in, else those of a key', async () => {
  const hosted = async () => ((await engine.call('/api/setup'))[1] as SetupInfo).hosted
  let engine = await startEngine({ account: new Account(await playAccountBackend()) })
  expect(await hosted()).toEqual({ model: DEFAULT_MODEL, fileModel: DEFAULT_FILE_MODEL })
  // An engine without an account in the same process takes the service back.
  engine = await startEngine()
  expect(await hosted()).toBeNull()
  useKey(await playModels())
  expect(await hosted()).toEqual({ model: 'played/summary', fileModel: 'played/file' })
})

test('stories are asked for when AI texts are turned on, not each time they are on', async () => {
  const capture = vi.fn(() => true)
  const engine = await startEngine({ usage: { capture, flush: async () => {} } as unknown as UsageEvents })
  updateConfig((config) => ({ ...config, aiOff: true }))
  for (const ai of [true, true, false]) await engine.call('/api/settings', { ai })
  expect(capture.mock.calls).toEqual([['ai turned on'], ['ai turned off']])
})
