import { afterEach, expect, test, vi } from 'vitest'
import { scratchHome, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'
import { updateConfig } from '../../base/state/settings.ts'
import { keyNotice, ownKey, storySettings, useHostedAI, whereOf } from './model-settings.ts'

afterEach(() => {
  vi.unstubAllEnvs()
  useHostedAI(undefined)
})

const LOCAL = { provider: 'local', runner: 'ollama', baseUrl: 'http://127.0.0.1:11434', model: 'qwen' }

test("prefers a local model, then the user's own key, then the hosted service, unless AI is off", () => {
  const writer = (config: object) => {
    writeFiles(home(), { 'config.json': JSON.stringify(config) })
    return storySettings()
  }
  expect(writer({})).toBeUndefined()
  expect(writer({ ai: LOCAL })).toEqual({
    apiKey: '',
    model: 'qwen',
    fileModel: 'qwen',
    baseUrl: LOCAL.baseUrl,
    local: 'ollama',
  })

  const models = { model: 'h/a', fileModel: 'h/b', riskModel: 'h/c' }
  useHostedAI({ baseUrl: 'https://ai.example.com', token: async () => 'token', models: () => models })
  expect(writer({ ai: { ...LOCAL, model: '' } })).toMatchObject({ ...models, token: expect.any(Function) })
  vi.stubEnv('OPENROUTER_API_KEY', 'key')
  vi.stubEnv('OPENROUTER_MODEL', 'o/a')
  vi.stubEnv('OPENROUTER_BASE_URL', '')
  expect(writer({ ai: { provider: 'hosted' } })).toEqual({
    apiKey: 'key',
    model: 'o/a',
    fileModel: 'deepseek/deepseek-v4.1-flash',
    riskModel: 'o/a',
  })
  expect(writer({ ai: LOCAL })?.local).toBe('ollama')
  expect(writer({ ai: LOCAL, aiOff: true })).toBeUndefined()
  expect(writer({ ai: LOCAL, aiOff: 'true' })).toBeDefined()
})

test.each([
  ['http://localhost:1234/v1', 'this Mac'],
  ['http://[::1]:11434', 'this Mac'],
  ['http://10.0.0.5:8000/v1', '10.0.0.5:8000'],
  ['nowhere', 'nowhere'],
])('describes %s as %s', (address, place) => {
  expect(whereOf(address)).toBe(place)
})

test('points out a key that may be meant for other tools, while it is used', () => {
  scratchHome()
  vi.stubEnv('OPENROUTER_API_KEY', 'key')
  vi.stubEnv('OPENROUTER_BASE_URL', '')
  expect(keyNotice()).toMatch(/^AI texts are on, for OPENROUTER_API_KEY is set: diffs go to OpenRouter\. Turn them off/)
  vi.stubEnv('OPENROUTER_BASE_URL', 'https://ai.example/v1')
  expect(ownKey()?.service).toBe('ai.example')
  updateConfig((config) => ({ ...config, aiOff: true }))
  expect(keyNotice()).toBeUndefined()
})
