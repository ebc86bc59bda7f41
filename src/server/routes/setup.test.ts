import { expect, test, vi } from 'vitest'
import { DEFAULT_FILE_MODEL, DEFAULT_MODEL } from '../../../common/model-names.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { playAccountBackend } from '../../../test/support/services/account-backend.ts'
import { playModels, useKey } from '../../../test/support/services/models.ts'
import { Account } from '../../account/sign-in/account.ts'
import type { UsageEvents } from '../../account/usage/usage-events.ts'
import { updateConfig } from '../../base/state/settings.ts'
import { withPreferences } from './setup.ts'

test.each([
  ['valid values', {}, { badge: false, editor: 'zed' }, { prefs: { badge: false }, editor: 'zed' }],
  [
    'values of a wrong type',
    { editor: 'vi' },
    { badge: 'no', ai: 'off', editor: 'emacs' },
    { prefs: {}, editor: 'vi' },
  ],
  ['features turned off', {}, { ai: false, usage: false }, { prefs: {}, aiOff: true, usageOff: true }],
  [
    'the default values',
    { aiOff: true, usageOff: true, editor: 'zed' },
    { ai: true, usage: true, editor: 'auto' },
    { prefs: {} },
  ],
] as const)('updates the settings with %s', (_what, before, input, after) => {
  expect(withPreferences(before, input)).toEqual(after)
})

test('names the models of the hosted service if there are accounts, otherwise those of an API key', async () => {
  const hosted = async () => ((await engine.call('/api/setup'))[1] as SetupInfo).hosted
  let engine = await startEngine({ account: new Account(await playAccountBackend()) })
  expect(await hosted()).toEqual({ model: DEFAULT_MODEL, fileModel: DEFAULT_FILE_MODEL })
  // Starting an engine without an account turns the hosted service off for the whole process.
  engine = await startEngine()
  expect(await hosted()).toBeNull()
  useKey(await playModels())
  expect(await hosted()).toEqual({ model: 'played/summary', fileModel: 'played/file' })
})

test('reports when AI texts are turned on or off, but not when nothing changes', async () => {
  const capture = vi.fn(() => true)
  const engine = await startEngine({ usage: { capture, flush: async () => {} } as unknown as UsageEvents })
  updateConfig((config) => ({ ...config, aiOff: true }))
  for (const ai of [true, true, false]) await engine.call('/api/settings', { ai })
  expect(capture.mock.calls).toEqual([['ai turned on'], ['ai turned off']])
})

test('connects only known agents', async () => {
  const engine = await startEngine()
  expect(await engine.call('/api/hooks', { kind: 'other' })).toEqual([400, { error: 'Unknown agent.' }])
})
