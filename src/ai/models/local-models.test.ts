import { expect, test } from 'vitest'
import { playModels } from '../../../test/support/services/models.ts'
import { startServices } from '../../../test/support/services/services.ts'
import { askLocal, findLocalServers, testLocal } from './local-models.ts'

const PROMPT = 'Answer with {"text": "..."}'
const ANSWER = '{"text":"The change needs `Answer` here."}'

test('uses the API of each kind of server', async () => {
  const { local, next, asked } = await playModels()
  for (const runner of ['ollama', 'lmstudio', 'custom'] as const) {
    expect(await askLocal(runner, `${local[runner]}/`, 'qwen', PROMPT)).toBe(ANSWER)
  }
  // Some servers reject requests for JSON only.
  next({ status: 400 })
  expect(await askLocal('custom', local.custom, 'qwen', PROMPT)).toBe(ANSWER)
  expect(asked.at(-1)?.asked.body).toEqual({
    model: 'qwen',
    messages: [{ role: 'user', content: PROMPT }],
    max_tokens: 8000,
  })
})

test("explains in a sentence why a server doesn't answer", async () => {
  const { local, next, services } = await playModels()
  next({ status: 404, message: 'no such model' }, { fails: 'out of memory' }, 'silence', 'silence')
  await expect(askLocal('ollama', local.ollama, 'qwen', PROMPT)).rejects.toThrow('Ollama: no such model')
  await expect(askLocal('lmstudio', local.lmstudio, 'qwen', PROMPT)).rejects.toThrow('LM Studio: out of memory')
  await expect(askLocal('custom', local.custom, 'qwen', PROMPT, 50)).rejects.toThrow(
    "qwen didn't answer within 0 minutes.",
  )
  const slow = { runner: 'ollama', baseUrl: local.ollama, model: 'qwen' } as const
  expect(await testLocal(slow, 50)).toEqual({ ok: false, error: "qwen didn't answer within 0 minutes." })
  expect(await testLocal(slow)).toEqual({ ok: true, ms: expect.any(Number) })
  expect(services.asked).toHaveLength(5)
  await expect(askLocal('ollama', 'http://127.0.0.1:1', 'qwen', PROMPT)).rejects.toThrow(
    "Couldn't reach Ollama at 127.0.0.1:1.",
  )
})

test('finds servers that answer, with the models that can write text', async () => {
  const { local, services } = await playModels()
  services.on('GET /embeds/models', () => ({ data: [{ id: 'bge-m3' }, { id: 'Text-Embed' }, {}, null] }))
  services.on('GET /page/models', () => new Response('<html>'))
  const [embeds, page] = [`${services.url}/embeds`, `${services.url}/page`]
  const servers = await findLocalServers(`${local.custom}/`, embeds, page, 'file:///models', '')
  expect(servers.filter(({ runner }) => runner === 'custom')).toEqual([
    { runner: 'custom', baseUrl: `${local.custom}/`, models: ['qwen'] },
    { runner: 'custom', baseUrl: embeds, models: [] },
  ])
})

test('finds Ollama at its default address', async ({ skip }) => {
  const services = await startServices(11_434).catch(() => undefined)
  if (!services) return skip('Port 11434 is taken on this machine.')
  services.on('GET /api/tags', () => ({ models: [{ name: 'qwen' }] }))
  expect(await findLocalServers()).toContainEqual({
    runner: 'ollama',
    baseUrl: 'http://127.0.0.1:11434',
    models: ['qwen'],
  })
})
