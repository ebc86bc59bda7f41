import { APP_SITE } from '../../../common/build-settings.ts'
import { asObject, asText, objectIn } from '../../../common/json-values.ts'
import { messageOf } from '../../base/message-of.ts'
import { HIDDEN, hideSecrets } from '../../base/secrets.ts'
import { StoryError } from './answer.ts'
import { contentIn, type Reply, readStream } from './completion.ts'
import { askLocal, withoutSlash } from './local-models.ts'
import { AI_OFF, aiIsOff, type ModelSettings, OPENROUTER_API, OTHER_WRITER } from './model-settings.ts'
import { openrouterError } from './openrouter-error.ts'
import { queueForServer } from './server-queue.ts'

export interface CallUsage {
  model: string
  ms: number
  /** In tokens, or 0 if unknown. `output` includes `thinking`. */
  input: number
  output: number
  thinking: number
}

/**
 * Asks a model for JSON, and returns its answer as text. Throws a `StoryError`. `onText` gets the whole text so far. It
 * is passed as an option, so that a comparison of models can measure each request.
 */
export type Complete = (
  settings: ModelSettings,
  prompt: string,
  model: string,
  onUsage?: (usage: CallUsage) => void,
  onText?: (soFar: string) => void,
) => Promise<string>

// OpenRouter reserves credit for this many tokens per request, so a higher limit fails on a nearly spent key.
const MAX_TOKENS = 4000
const ANSWER_MS = 120_000

/** Tried in order. Thinking takes most of the time, and the short answers don't need it, but some models require it. */
const REASONING = [{ enabled: false }, { effort: 'minimal', exclude: true }, undefined] as const

/** Index in `REASONING` of the last used setting, by model. */
const reasoningStep = new Map<string, number>()
/** Providers that think although it is turned off, by model. */
const overthinkers = new Map<string, ReadonlySet<string>>()

interface Call {
  settings: ModelSettings
  prompt: string
  model: string
  onUsage?: (usage: CallUsage) => void
  onText?: (soFar: string) => void
  timeoutMs: number
  /** Set on the second attempt, which is the last. */
  isSecond?: boolean
  avoid?: readonly string[]
}

/** All requests to models must go through this function, since it hides secrets in the prompt. */
export async function askModel(
  settings: ModelSettings,
  prompt: string,
  model: string,
  onUsage?: (usage: CallUsage) => void,
  onText?: (soFar: string) => void,
  timeoutMs?: number,
): Promise<string> {
  const masked = hideSecrets(prompt)
  const { local, baseUrl = '', personWaits = false, signal } = settings
  const checkWriter = () => {
    if (signal?.aborted) throw new StoryError(OTHER_WRITER)
  }
  const askOwnServer = (runner: NonNullable<typeof local>) => {
    checkWriter()
    return askLocal(runner, baseUrl, model, masked, timeoutMs, signal)
  }
  checkWriter()
  try {
    return local
      ? await queueForServer(withoutSlash(baseUrl), personWaits, () => askOwnServer(local))
      : await openrouter({ settings, prompt: masked, model, onUsage, onText, timeoutMs: timeoutMs ?? ANSWER_MS })
  } catch (error) {
    checkWriter()
    throw local ? new StoryError(messageOf(error)) : error
  }
}

/** Retries once, without a provider that failed or with a renewed sign-in. */
async function openrouter(call: Call): Promise<string> {
  if (aiIsOff()) throw new StoryError(AI_OFF)
  const { settings, model, isSecond, avoid = [] } = call
  const isHosted = settings.token !== undefined
  const start = performance.now()
  const skipped = [...new Set([...(overthinkers.get(model) ?? []), ...avoid])]
  const key = settings.token ? await reach(settings.token(), isHosted) : settings.apiKey
  if (!key) throw new StoryError('Sign in to Quillo to use AI')

  const { ok, status, statusText, json } = await climb(call, key, skipped)
  const failure = typeof json.error === 'string' ? { message: json.error } : asObject(json.error)
  const seconds = ((performance.now() - start) / 1000).toFixed(1)
  if (!ok || json.error) {
    const said = withoutKey(asText(failure.message), key)
    const sentence = ok ? troubleAtProvider(said, isHosted) : openrouterError(status, said || statusText, isHosted)
    const reason = (said || statusText).replace(/https?:\/\/\S+/g, '…').slice(0, 300)
    console.log(`[quillmap] ${model} failed in ${seconds} s: ${sentence} (${status} ${reason})`)
    if (ok && !isSecond) {
      const provider = asText(asObject(failure.metadata).provider_name) || asText(json.provider)
      return openrouter({ ...call, isSecond: true, avoid: provider ? [...avoid, provider] : avoid })
    }
    if (status === 401 && settings.token && !isSecond && (await reach(settings.token(true), isHosted))) {
      return openrouter({ ...call, isSecond: true })
    }
    // With excluded providers, 404 means that no other one is left, not that the model is unknown.
    throw new StoryError(status === 404 && skipped.length > 0 ? onlyThought(model) : sentence)
  }

  const { prompt_tokens: input, completion_tokens: output, completion_tokens_details: details } = asObject(json.usage)
  const { reasoning_tokens: thinking } = asObject(details)
  const thought = typeof thinking === 'number' ? `, ${thinking} of them thinking` : ''
  console.log(`[quillmap] ${model} answered in ${seconds} s: ${input ?? '?'} tokens in, ${output ?? '?'} out${thought}`)
  const usage = { input: countOf(input), output: countOf(output), thinking: countOf(thinking) }
  call.onUsage?.({ model, ms: Math.round(performance.now() - start), ...usage })

  const text = contentIn(json)
  if (text.trim() || usage.thinking === 0 || usage.thinking < usage.output - 8) return text
  const provider = asText(json.provider)
  if (!provider || isSecond) throw new StoryError(onlyThought(model))
  overthinkers.set(model, new Set([...skipped, provider]))
  console.log(`[quillmap] ${provider} ignored "thinking off" for ${model}; asking another provider`)
  return openrouter({ ...call, isSecond: true, avoid: [] })
}

/** Sends the request with as little thinking as the model allows. */
async function climb(call: Call, key: string, skipped: readonly string[]): Promise<Reply> {
  const { model, settings, onText } = call
  for (let step = reasoningStep.get(model) ?? 0; ; step++) {
    const answer = await reach(send(call, key, skipped, step), settings.token !== undefined)
    const { ok, status, statusText } = answer
    // Later requests to this model start with this setting.
    reasoningStep.set(model, step)
    if (ok && onText) {
      const json = await reach(readStream(answer, onText), settings.token !== undefined)
      return { ok, status, statusText, json }
    }
    const text = await answer.text().catch(() => '')
    const isRefused = status === 400 && step < REASONING.length - 1 && /reasoning|effort|thinking/i.test(text)
    if (!isRefused) return { ok, status, statusText, json: objectIn(text) }
  }
}

function send(call: Call, key: string, skipped: readonly string[], step: number): Promise<Response> {
  const { settings, prompt, model, onText, timeoutMs } = call
  const { token, baseUrl = OPENROUTER_API, feature, compare, fileModel } = settings
  const isForFiles = model === fileModel && model !== settings.model
  return fetch(`${withoutSlash(baseUrl)}/chat/completions`, {
    method: 'POST',
    headers: {
      authorization: `Bearer ${key}`,
      'content-type': 'application/json',
      'x-title': 'Quillo',
      'http-referer': APP_SITE,
      ...(token && { 'x-quillo-feature': feature ?? (isForFiles ? 'file' : 'story') }),
      ...(token && compare && { 'x-quillo-compare': '1' }),
    },
    body: JSON.stringify({
      model,
      messages: [{ role: 'user', content: prompt }],
      response_format: { type: 'json_object' },
      max_tokens: MAX_TOKENS,
      reasoning: REASONING[step],
      provider: skipped.length > 0 ? { ignore: skipped } : undefined,
      stream: onText ? true : undefined,
    }),
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(settings.signal ? [settings.signal] : [])]),
  })
}

async function reach<T>(answer: Promise<T>, isHosted: boolean): Promise<T> {
  try {
    return await answer
  } catch {
    throw new StoryError(isHosted ? "Couldn't reach Quillo's AI" : "Couldn't reach OpenRouter")
  }
}

function troubleAtProvider(said: string, isHosted: boolean): string {
  if (isHosted) return 'Quillo’s AI is unavailable right now; try again in a minute'
  return `OpenRouter: ${(said || 'the provider failed').slice(0, 120)}`
}

const onlyThought = (model: string) =>
  `${model.slice(model.lastIndexOf('/') + 1)} spent its whole answer thinking. Try again, or pick another model in Settings`

/** Some services repeat a rejected key in their error message. */
const withoutKey = (text: string, key: string) => hideSecrets(text.replaceAll(key, HIDDEN))

const countOf = (value: unknown): number => (typeof value === 'number' ? value : 0)
