import { beforeEach, expect, test, vi } from 'vitest'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { projectStepHtml } from './project-step.ts'
import type { Setup } from './state.ts'

beforeEach(() => void vi.stubGlobal('navigator', { platform: 'MacIntel' }))

const hosted = { model: 'h/a', fileModel: 'h/b' }
const ownKey = { name: 'OPENROUTER_API_KEY', service: 'OpenRouter' }
const local = { runner: 'ollama', baseUrl: 'http://127.0.0.1:11434', model: 'qwen', fileModel: 'qwen' } as const

test.each<[string, Partial<SetupInfo>, string]>([
  ['there is no AI', {}, 'Nothing leaves this Mac unless you turn on AI summaries.'],
  ['AI texts are off', { hosted, ownKey, aiOn: false }, 'Nothing leaves this Mac unless you turn on AI summaries.'],
  [
    'a key is set for other tools',
    { hosted, ownKey },
    'on because OPENROUTER_API_KEY is set, and send diffs to OpenRouter.',
  ],
  ['Quillo AI is used', { hosted }, 'on, and send diffs through Quillo to OpenRouter.'],
  ['a local model is used', { hosted, ownKey, local }, 'on, written by qwen on Ollama.'],
])('says what leaves the machine when %s', (_, more, said) => {
  const info = { hosted: null, ownKey: null, local: null, aiOn: true, ...more } as SetupInfo
  const { text } = projectStepHtml({ typed: '' } as Setup, info, false)
  expect(text.replace(/<[^>]*>/g, '')).toContain(said)
})
