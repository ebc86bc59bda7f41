import { asList, asObject, asText, type JsonObject } from '../../../common/json-values.ts'
import { RUNNER_NAME } from '../../../common/model-servers.ts'
import type { LocalServer } from '../../../common/records/ai.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import { messageOf } from '../../base/message-of.ts'
import { contentIn, type Reply } from './completion.ts'
import { AI_OFF, aiIsOff } from './model-settings.ts'

type Runner = LocalModel['runner']

/** Servers that are always searched for, at their default addresses. */
const KNOWN: readonly Pick<LocalServer, 'runner' | 'baseUrl'>[] = [
  { runner: 'ollama', baseUrl: 'http://127.0.0.1:11434' },
  { runner: 'lmstudio', baseUrl: 'http://127.0.0.1:1234/v1' },
]
const PROBE_MS = 1500
const CANT_WRITE = /embed|bge-|rerank|whisper/i

const ANSWER_MS = 300_000
// The first request also loads the model.
const TEST_MS = 180_000
// Ollama's default is much smaller, and it silently cuts off the end of longer prompts.
const OLLAMA_CONTEXT = 32_768
const MAX_TOKENS = 8000

export function validBaseUrl(text: string): boolean {
  return URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol)
}

/** Returns the model servers that answer, at their default addresses and at the given ones. */
export async function findLocalServers(...custom: readonly string[]): Promise<LocalServer[]> {
  const named = [...new Set(custom)].filter(validBaseUrl)
  const probes = [...KNOWN, ...named.map((baseUrl) => ({ runner: 'custom' as const, baseUrl }))].map(probe)
  return (await Promise.all(probes)).flatMap((server) => server ?? [])
}

async function probe({ runner, baseUrl }: Pick<LocalServer, 'runner' | 'baseUrl'>): Promise<LocalServer | undefined> {
  try {
    const path = runner === 'ollama' ? '/api/tags' : '/models'
    const answer = await fetch(withoutSlash(baseUrl) + path, { signal: AbortSignal.timeout(PROBE_MS) })
    if (!answer.ok) return undefined
    const { models, data } = asObject(await answer.json())
    const entries = runner === 'ollama' ? models : data
    const ids = asList(entries).map((entry) => asObject(entry)[runner === 'ollama' ? 'name' : 'id'])
    return { runner, baseUrl, models: ids.filter((id) => typeof id === 'string' && !CANT_WRITE.test(id)) as string[] }
  } catch {
    return undefined
  }
}

/** Tests whether a model answers. `error` is a sentence for the user. */
export async function testLocal(
  { runner, baseUrl, model }: LocalModel,
  timeoutMs = TEST_MS,
): Promise<{ ok: true; ms: number } | { ok: false; error: string }> {
  const start = performance.now()
  try {
    await askLocal(
      runner,
      baseUrl,
      model,
      'Answer with exactly this JSON object and nothing else: {"ok": true}',
      timeoutMs,
    )
    return { ok: true, ms: Math.round(performance.now() - start) }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

/** Asks the user's own model server for JSON. Error messages are sentences for the user. */
export async function askLocal(
  runner: Runner,
  baseUrl: string,
  model: string,
  prompt: string,
  timeoutMs = ANSWER_MS,
  unwanted?: AbortSignal,
): Promise<string> {
  if (aiIsOff()) throw new Error(AI_OFF)
  const address = withoutSlash(baseUrl)
  const request = { model, messages: [{ role: 'user', content: prompt }] }
  const signal = AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(unwanted ? [unwanted] : [])])
  const ask = (path: string, more: object) => post(address + path, { ...request, ...more }, signal)
  try {
    // Use Ollama's own API: its OpenAI-compatible one can't increase the context size.
    if (runner === 'ollama') {
      const options = { num_ctx: OLLAMA_CONTEXT }
      const reply = checked(runner, await ask('/api/chat', { format: 'json', stream: false, options }))
      return asText(asObject(reply.message).content)
    }
    const json = { response_format: { type: 'json_object' } }
    const answer = await ask('/chat/completions', { max_tokens: MAX_TOKENS, ...json })
    // Some servers reject `response_format`. The prompt asks for JSON, too.
    const isRefused = answer.status === 400
    return contentIn(checked(runner, isRefused ? await ask('/chat/completions', { max_tokens: MAX_TOKENS }) : answer))
  } catch (error) {
    throw new Error(sentenceFor(error, { runner, address, model, timeoutMs }))
  }
}

async function post(address: string, body: object, signal: AbortSignal): Promise<Reply> {
  const headers = { 'content-type': 'application/json' }
  const answer = await fetch(address, { method: 'POST', headers, body: JSON.stringify(body), signal })
  const json = await answer.json().catch(() => signal.throwIfAborted())
  return { ok: answer.ok, status: answer.status, statusText: answer.statusText, json: asObject(json) }
}

function checked(runner: Runner, { ok, status, statusText, json }: Reply): JsonObject {
  const { error } = json
  if (ok && !error) return json
  const { message } = asObject(error)
  const said = [error, message, statusText].find((text) => text && typeof text === 'string')
  throw new Error(`${RUNNER_NAME[runner]}: ${said ?? status}`)
}

function sentenceFor(
  error: unknown,
  { runner, address, model, timeoutMs }: { runner: Runner; address: string; model: string; timeoutMs: number },
): string {
  const message = messageOf(error)
  // `fetch` has a timeout of its own, as long as `ANSWER_MS`, and reports it as a failed request.
  const { code } = asObject(error instanceof Error && error.cause)
  if (/timeout|aborted/i.test(message) || code === 'UND_ERR_HEADERS_TIMEOUT') {
    return `${model} didn't answer within ${Math.round(timeoutMs / 60_000)} minutes.`
  }
  if (!/fetch failed|ECONNREFUSED/.test(message)) return message
  return `Couldn't reach ${RUNNER_NAME[runner]} at ${address.replace(/^https?:\/\//, '')}.`
}

export const withoutSlash = (address: string): string => address.replace(/\/$/, '')
