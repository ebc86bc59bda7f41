import { beforeEach, expect, test, vi } from 'vitest'
import type { LocalServer } from '../../../common/records/ai.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { type AiView, aiPaneHtml, aiTabsHtml, EMPTY_FORM, serverAddress } from './ai-panes.ts'

beforeEach(() => void vi.stubGlobal('navigator', { platform: 'MacIntel' }))

const ollama: LocalServer = { runner: 'ollama', baseUrl: 'http://127.0.0.1:11434', models: ['qwen', 'tiny'] }
const away: LocalServer = { runner: 'custom', baseUrl: 'http://10.0.0.5:8000/v1', models: ['big'] }
const saved = { runner: 'ollama', baseUrl: ollama.baseUrl, model: 'qwen', fileModel: 'qwen' } as const
const info = (more: Partial<SetupInfo>) => ({ hosted: null, local: null, aiOn: true, ...more }) as SetupInfo

const view = (more: Partial<AiView>): AiView => ({
  info: info({}),
  servers: [ollama],
  looking: false,
  tab: null,
  form: EMPTY_FORM,
  ...more,
})

const textOf = (markup: string) => markup.replace(/<[^>]*>/g, '|').replace(/\|[|\s]*/g, '|')

test.each([
  [' localhost:8080/v1 ', 'http://localhost:8080/v1'],
  ['https://models.example/v1', 'https://models.example/v1'],
  ['', ''],
])('completes the address of a model server: %o', (typed, address) => {
  expect(serverAddress(typed)).toBe(address)
})

test.each<[string, Partial<AiView>, string[], string[]]>([
  [
    'nothing runs',
    { servers: [] },
    ['No model server found on this Mac.', 'Look again', 'OPENROUTER_API_KEY'],
    ['Use this model'],
  ],
  [
    'a server without models',
    { servers: [{ ...ollama, runner: 'lmstudio', models: [] }] },
    ['Load a model in LM Studio, then look again.'],
    ['ollama pull'],
  ],
  [
    'the saved model is gone',
    { info: info({ local: { ...saved, model: 'gone' } }) },
    ['gone on Ollama · not responding', 'Start Ollama, then Retry.'],
    ['Use this model'],
  ],
  ['a server on this machine', {}, ['Nothing leaves this Mac.'], ['not responding']],
  ['a server elsewhere', { servers: [away] }, ['to 10.0.0.5:8000.'], ['Nothing leaves']],
  [
    'a model that was slow to answer',
    { form: { ...EMPTY_FORM, result: { ms: 41_200 } } },
    ['Answered in 41.2s · the first answer is slowest'],
    [],
  ],
  [
    'a model that failed',
    { form: { ...EMPTY_FORM, result: { error: 'Out of memory' } } },
    ['Try again', 'Out of memory'],
    ['Answered'],
  ],
])('picker: %s', (_, more, shown, hidden) => {
  const text = textOf(aiPaneHtml(view(more)).text)
  for (const part of shown) expect(text).toContain(part)
  for (const part of hidden) expect(text).not.toContain(part)
})

test('shows tabs only if Quillo AI is available', () => {
  expect(aiTabsHtml(view({}))).toBeUndefined()
  const hosted = { model: 'h/a', fileModel: 'h/b' }
  const both = view({ info: info({ hosted, local: saved }) })
  expect(aiTabsHtml(both)?.text).toContain('data-aitab="local" aria-selected="true"')
  expect(textOf(aiPaneHtml({ ...both, tab: 'hosted' }).text)).toContain('Use Quillo AI')
})
