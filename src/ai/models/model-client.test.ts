import { expect, test, vi } from 'vitest'
import { playAccountBackend } from '../../../test/support/services/account-backend.ts'
import {
  type ModelRequest,
  type PlayedModels,
  playModels,
  type Scene,
  useKey,
  useLocal,
} from '../../../test/support/services/models.ts'
import { updateConfig } from '../../base/state/settings.ts'
import { askModel, type CallUsage } from './model-client.ts'
import { type ModelSettings, storySettings } from './model-settings.ts'
import { openrouterError } from './openrouter-error.ts'

const PROMPT = 'Answer with {"text": "..."}'
const ANSWER = '{"text":"The change needs `Answer` here."}'

async function withKey(): Promise<PlayedModels> {
  const models = await playModels()
  useKey(models)
  return models
}

/** Each test needs its own model name, since the client remembers what a model supports. */
const ask = (model: string, prompt = PROMPT, onText?: (text: string) => void) =>
  askModel(storySettings()!, prompt, model, undefined, onText)

const sent = ({ asked }: PlayedModels) => asked.map(({ asked: { body } }) => body as Record<string, unknown>)

test.each([
  [401, '', 'Your Quillo sign-in expired. Sign in again', 'OpenRouter rejected the key'],
  [
    402,
    "Key's total limit",
    'Quillo’s AI is unavailable right now; try again in a minute',
    'This OpenRouter key reached its spending limit',
  ],
  [402, 'Nothing left', 'Quillo’s AI is unavailable right now; try again in a minute', 'OpenRouter is out of credits'],
  [
    429,
    '',
    'Quillo’s AI is busy; try again in a minute',
    'OpenRouter is rate-limiting requests; try again in a minute',
  ],
  [400, "Quillo doesn't use x/y.", "Quillo doesn't use x/y", "OpenRouter: Quillo doesn't use x/y."],
  [404, 'No such model', "OpenRouter doesn't offer that model", "OpenRouter doesn't offer that model"],
  [500, 'User not found', 'OpenRouter rejected the key', 'OpenRouter rejected the key'],
  [500, '', 'OpenRouter: error 500', 'OpenRouter: error 500'],
])('explains a refusal (%i %s) to the user', (status, message, hosted, own) => {
  expect([openrouterError(status, message, true), openrouterError(status, message, false)]).toEqual([hosted, own])
})

test('asks for as little thinking as the model allows, and remembers it', async () => {
  const models = await withKey()
  const mayThink: Scene = { status: 400, message: 'Reasoning is mandatory' }
  models.next(mayThink, mayThink)
  expect(await ask('p/thinker')).toBe(ANSWER)
  await ask('p/thinker')
  expect(sent(models).map(({ reasoning }) => reasoning)).toEqual([
    { enabled: false },
    { effort: 'minimal', exclude: true },
    undefined,
    undefined,
  ])
  models.next({ status: 400, message: 'Too long' })
  await expect(ask('p/other')).rejects.toThrow('OpenRouter: Too long')
})

test('excludes providers that fail or only think', async () => {
  const models = await withKey()
  models.next({ fails: 'It broke', provider: 'One' }, { fails: 'It broke' })
  await expect(ask('p/breaks')).rejects.toThrow('OpenRouter: It broke')
  models.next({ thinks: true, provider: 'Two' })
  const usage: CallUsage[] = []
  expect(await askModel(storySettings()!, PROMPT, 'p/thinks', (each) => usage.push(each))).toBe(ANSWER)
  expect(usage).toMatchObject([
    { output: 500, thinking: 500 },
    { model: 'p/thinks', thinking: 0 },
  ])
  expect(sent(models).map(({ provider }) => provider)).toEqual([
    undefined,
    { ignore: ['One'] },
    undefined,
    { ignore: ['Two'] },
  ])

  // Later requests exclude the provider, too. "No endpoints" then means that no other one is left.
  models.next({ status: 404, message: 'No endpoints for this model' })
  const onlyThinks = 'thinks spent its whole answer thinking. Try again, or pick another model in Settings'
  await expect(ask('p/thinks')).rejects.toThrow(onlyThinks)
  models.next({ thinks: true, provider: '' })
  await expect(ask('q/thinks')).rejects.toThrow(onlyThinks)
})

test('hides secrets in prompts, and in errors', async () => {
  const models = await withKey()
  const secret = `ghp_${'a1B2'.repeat(9)}`
  const key = models.env.OPENROUTER_API_KEY!
  models.secrets.push(secret)
  await ask('p/a', `${PROMPT} ${secret}`)
  expect(models.asked[0]?.prompt).toContain('[hidden secret]')

  const log = vi.spyOn(console, 'log')
  models.next({ status: 418, message: `${key} and ${secret} at https://x.example/${key}` })
  await expect(ask('p/a')).rejects.toThrow('OpenRouter: [hidden secret] and [hidden secret] at https')
  expect(log.mock.lastCall?.[0]).toMatch(
    /^\[quillmap\] p\/a failed in .*\(418 \[hidden secret\] and \[hidden secret\] at …/,
  )
})

test('streams an answer, and keeps its text if the connection breaks', async () => {
  const models = await withKey()
  models.piece = 1
  const heard: string[] = []
  expect(await ask('p/a', PROMPT, (text) => heard.push(text))).toBe(ANSWER)
  expect(heard).toEqual([ANSWER.slice(0, 16), ANSWER.slice(0, 32), ANSWER])
  models.next({ breaksOff: 200 }, { breaksOff: 20 })
  expect(await ask('p/a', PROMPT, () => {})).toBe(ANSWER.slice(0, 32))
  await expect(ask('p/a', PROMPT, () => {})).rejects.toThrow("Couldn't reach OpenRouter")
  expect(sent(models)[0]).toMatchObject({ stream: true })
})

test("names the service that it can't reach", async () => {
  const models = await withKey()
  models.next('silence')
  await expect(askModel(storySettings()!, PROMPT, 'p/a', undefined, undefined, 50)).rejects.toThrow(
    "Couldn't reach OpenRouter",
  )
  await expect(askModel({ ...storySettings()!, apiKey: 'other' }, PROMPT, 'p/a')).rejects.toThrow(
    'OpenRouter rejected the key',
  )
  expect(models.asked).toHaveLength(1)
})

test("uses the user's sign-in for the hosted service, and renews it once", async () => {
  const { ai, url, mail: _, ...backend } = await playAccountBackend()
  const tokens = [backend.signIn('ada@example.com'), 'stale']
  const token = vi.fn(async (renew?: boolean) => {
    if (renew) tokens.pop()
    return tokens.at(-1) ?? null
  })
  const settings: ModelSettings = {
    apiKey: '',
    token,
    model: 'p/a',
    fileModel: 'p/b',
    baseUrl: `${url}/functions/v1/ai/`,
  }
  expect(await askModel(settings, PROMPT, 'p/b')).toBe(ANSWER)
  await askModel({ ...settings, feature: 'risks', compare: true }, PROMPT, 'p/a')
  expect(ai.asked.map(({ asked }) => [asked.headers['x-quillo-feature'], asked.headers['x-quillo-compare']])).toEqual([
    ['file', undefined],
    ['risks', '1'],
  ])

  backend.endSessions()
  await expect(askModel(settings, PROMPT, 'p/a')).rejects.toThrow('Your Quillo sign-in expired. Sign in again')
  await expect(askModel(settings, PROMPT, 'p/a')).rejects.toThrow('Sign in to Quillo to use AI')
  token.mockRejectedValueOnce(new Error('503'))
  await expect(askModel(settings, PROMPT, 'p/a')).rejects.toThrow("Couldn't reach Quillo's AI")
})

test('sends one request at a time to a local server, urgent ones first', async () => {
  const models = await playModels()
  useLocal(models, 'ollama')
  const held = models.hold()
  const settings = storySettings()!
  const names = (requests: ModelRequest[]) => requests.map(({ model }) => model)
  const answers = ['a', 'b'].map((model) => askModel(settings, PROMPT, model))
  answers.push(askModel({ ...settings, personWaits: true }, PROMPT, 'urgent'))
  for (const model of ['a', 'urgent', 'b']) {
    await expect.poll(() => names(held.waiting)).toEqual([model])
    held.letGo(1)
  }
  expect(await Promise.all(answers)).toEqual([ANSWER, ANSWER, ANSWER])

  // After the choice of another model, a request that hangs doesn't block the next one.
  const end = new AbortController()
  const unwanted = ['a', 'b'].map((model) => askModel({ ...settings, signal: end.signal }, PROMPT, model))
  const next = askModel(settings, PROMPT, 'c')
  await expect.poll(() => names(held.waiting)).toEqual(['a'])
  end.abort()
  for (const answer of unwanted) await expect(answer).rejects.toThrow('Another model was chosen. Try again')
  await expect.poll(() => names(held.waiting)).toEqual(['a', 'c'])
  held.letGo()
  expect(await next).toBe(ANSWER)

  updateConfig((config) => ({ ...config, aiOff: true }))
  await expect(askModel(settings, PROMPT, 'a')).rejects.toThrow('Quillo AI is off')
  expect(models.asked).toHaveLength(5)
})
