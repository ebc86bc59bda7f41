import { expect, test } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { playModels } from '../../../test/support/services/models.ts'
import { readConfig } from '../../base/state/settings.ts'

test('saves a model once it has responded, and keeps settings that changed in the meantime', async () => {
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
  // A custom address isn't among the default ports, so it's only found because it was saved.
  const server = { runner: 'custom', baseUrl: models.local.custom, models: ['qwen'] }
  expect(await engine.call('/api/ai/local')).toEqual([200, { servers: expect.arrayContaining([server]) }])

  await engine.call('/api/ai', { provider: 'openrouter' })
  expect(readConfig().ai).toEqual({ provider: 'hosted' })
})
