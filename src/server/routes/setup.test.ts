import { expect, test, vi } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import type { UsageEvents } from '../../account/usage-events.ts'
import { testLocal } from '../../ai/models/model-settings.ts'
import { readConfig, updateConfig } from '../../base/settings.ts'
import { withPreferences } from './setup.ts'

vi.mock(import('../../ai/models/model-settings.ts'), async (original) => ({
  ...(await original()),
  testLocal: vi.fn(),
}))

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
  const engine = await startEngine()
  const choice = { runner: 'ollama', baseUrl: 'http://127.0.0.1:11434', model: ' qwen ' }
  expect(await engine.call('/api/ai', { ...choice, baseUrl: 'file:///x' })).toEqual([
    400,
    { error: 'Pick a server and a model.' },
  ])
  vi.mocked(testLocal).mockResolvedValueOnce({ ok: false, error: 'No.' })
  expect(await engine.call('/api/ai', choice)).toEqual([502, { error: 'No.' }])
  expect(readConfig().ai).toBeUndefined()

  vi.mocked(testLocal).mockImplementationOnce(async () => {
    await engine.call('/api/settings', { usage: false })
    return { ok: true, ms: 12 }
  })
  expect(await engine.call('/api/ai', choice)).toEqual([200, { ok: true, ms: 12 }])
  expect(await engine.call('/api/setup')).toMatchObject([
    200,
    { local: { model: 'qwen', fileModel: 'qwen' }, prefs: { usage: false, editor: 'auto' }, aiOn: true, repos: [] },
  ])
  await engine.call('/api/ai', { provider: 'openrouter' })
  expect(readConfig().ai).toEqual({ provider: 'hosted' })
  expect(await engine.call('/api/hooks', { kind: 'other' })).toEqual([400, { error: 'Unknown agent.' }])
})

test('stories are asked for when AI texts are turned on, not each time they are on', async () => {
  const capture = vi.fn(() => true)
  const engine = await startEngine({ usage: { capture, flush: async () => {} } as unknown as UsageEvents })
  updateConfig((config) => ({ ...config, aiOff: true }))
  for (const ai of [true, true, false]) await engine.call('/api/settings', { ai })
  expect(capture.mock.calls).toEqual([['ai turned on'], ['ai turned off']])
})
