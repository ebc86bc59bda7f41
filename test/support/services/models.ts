import { onTestFinished, vi } from 'vitest'
import type { LocalModel } from '../../../common/records/settings.ts'
import { updateConfig } from '../../../src/base/state/settings.ts'
import { type AnswerShape, answerTo, shapeIn } from './model-answers.ts'
import { type Asked, type Services, startServices } from './services.ts'

type Runner = LocalModel['runner']
type Service = 'openrouter' | 'hosted' | Runner

export interface ModelRequest {
  service: Service
  model: string
  prompt: string
  /** The type of response that the prompt requests. */
  shape: AnswerShape
  asked: Asked
}

/** Replaces a model's default response. */
export type Scene =
  /** Sends this text, or any other value as JSON. */
  | { says: unknown }
  /** Responds with an error status. */
  | { status: number; message?: string }
  /** Reports an error in a response with status 200. */
  | { fails: string; provider?: string }
  /** Uses all tokens for thinking. */
  | { thinks: true; provider?: string }
  /** Sends a page for people instead of JSON. */
  | { page: string; status?: number }
  /** Closes the connection after this many bytes. */
  | { breaksOff: number }
  | 'silence'

/** Requests whose responses are held back. */
export interface Held {
  waiting: ModelRequest[]
  /** Releases the first requests. Without a number, releases all and holds back no more. */
  letGo(count?: number): void
}

export interface PlayedModels {
  services: Services
  /** Values for the `OPENROUTER_` variables. */
  env: Record<string, string>
  /** The addresses of the local model servers, and the models that they list. */
  local: Record<Runner, string>
  offered: string[]
  /** Every valid request to a model, the oldest first. */
  asked: ModelRequest[]
  /** Texts that no model may receive. */
  secrets: string[]
  /** Invalid requests: those that a real service would refuse, or whose requested response has an unknown shape. */
  faults: string[]
  /** The size of a response's chunks, in bytes. */
  piece: number
  /** Sets the scenes of the next requests, in this order. */
  next(...scenes: Scene[]): void
  /** Sets the scene of every other request. Without a scene, the model sends its default response. */
  always(choose: (request: ModelRequest) => Scene | undefined): void
  /** Holds back requests from now on: before the response or, if it is streamed, after this many characters. */
  hold(after?: number): Held
}

const KEY = 'played-key'

/** Starts mock model services for one test, which fails if they receive an invalid request. */
export async function playModels(): Promise<PlayedModels> {
  return failingOnFaults(playModelsOn(await startServices()))
}

export function failingOnFaults(models: PlayedModels): PlayedModels {
  onTestFinished(() => {
    if (models.faults.length > 0) throw new Error(`The played models were asked wrongly:\n${models.faults.join('\n')}`)
  })
  return models
}

/** Configures a developer's key for this test, with a separate model for each kind of text. */
export function useKey({ env }: PlayedModels): void {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())
}

/** Selects a local model, like the settings do. */
export function useLocal({ local }: PlayedModels, runner: Runner, model = 'qwen'): void {
  updateConfig((config) => ({ ...config, ai: { provider: 'local', runner, baseUrl: local[runner], model } }))
}

/**
 * Adds mocks of OpenRouter, the local model servers and the hosted service for signed-in users. Also works outside
 * tests.
 */
export function playModelsOn(services: Services, isSignedIn?: (asked: Asked) => boolean): PlayedModels {
  const { url } = services
  const scenes: Scene[] = []
  let choose: (request: ModelRequest) => Scene | undefined = () => undefined
  let held: { waiting: ModelRequest[]; after?: number; goOn: Map<ModelRequest, () => void> } | undefined

  const models: PlayedModels = {
    services,
    env: {
      OPENROUTER_API_KEY: KEY,
      OPENROUTER_BASE_URL: `${url}/openrouter/v1`,
      OPENROUTER_MODEL: 'played/summary',
      OPENROUTER_FILE_MODEL: 'played/file',
      OPENROUTER_RISK_MODEL: 'played/risk',
    },
    local: { ollama: `${url}/ollama`, lmstudio: `${url}/lmstudio/v1`, custom: `${url}/custom/v1` },
    offered: ['qwen', 'nomic-embed-text'],
    asked: [],
    secrets: [],
    faults: [],
    piece: 1000,
    next: (...more) => void scenes.push(...more),
    always(decide) {
      choose = decide
    },
    hold(after) {
      const own = { waiting: [] as ModelRequest[], after, goOn: new Map<ModelRequest, () => void>() }
      held = own
      return {
        waiting: own.waiting,
        letGo(count) {
          if (count === undefined && held === own) held = undefined
          for (const request of own.waiting.splice(0, count ?? own.waiting.length)) own.goOn.get(request)?.()
        },
      }
    },
  }

  const wait = (request: ModelRequest) =>
    new Promise<void>((resolve) => {
      held!.waiting.push(request)
      held!.goOn.set(request, resolve)
    })

  async function answer(service: Service, asked: Asked): Promise<Response> {
    const { model, messages, stream } = asked.body as {
      model: string
      messages: { content: string }[]
      stream?: boolean
    }
    const prompt = messages[0]?.content ?? ''
    const shape = shapeIn(prompt)
    const faults = [
      ...faultsOf(service, asked),
      ...(shape ? [] : [`no known answer has the shape asked for in:\n${prompt}`]),
      ...models.secrets.filter((text) => JSON.stringify(asked).includes(text)).map((text) => `${text} arrived`),
    ].map((fault) => `${service}: ${fault}`)
    if (!shape || faults.length > 0) {
      models.faults.push(...faults)
      return refusal(service, 400, faults.join('; '))
    }
    const request = { service, model, prompt, shape, asked }
    models.asked.push(request)
    if (held && !(stream && held.after !== undefined)) await wait(request)

    const scene = scenes.shift() ?? choose(request) ?? { says: answerTo(prompt, shape) }
    if (scene === 'silence') return new Promise(() => {})
    if ('status' in scene && !('page' in scene)) return refusal(service, scene.status, scene.message ?? '')
    if ('page' in scene) return new Response(scene.page, { status: scene.status ?? 200 })
    if ('fails' in scene) {
      const error = { message: scene.fails, metadata: { provider_name: scene.provider } }
      const answer = { error: service === 'ollama' ? scene.fails : error }
      return stream ? new Response(eventOf(answer)) : Response.json(answer)
    }
    const says = 'says' in scene ? scene.says : 'thinks' in scene ? '' : answerTo(prompt, shape)
    const text = typeof says === 'string' ? says : JSON.stringify(says)
    const thinking = 'thinks' in scene ? 500 : 0
    const usage = {
      prompt_tokens: Math.ceil(prompt.length / 4),
      completion_tokens: Math.ceil(text.length / 4) + thinking,
      completion_tokens_details: { reasoning_tokens: thinking },
    }
    const provider = 'provider' in scene ? scene.provider : 'Played'
    const message = { role: 'assistant', content: text }
    const whole = service === 'ollama' ? { message } : { provider, choices: [{ message }], usage }
    const parts = stream ? events(text, { provider, usage }) : [JSON.stringify(whole)]
    const breaksOff = 'breaksOff' in scene ? scene.breaksOff : undefined

    async function* body() {
      let characters = 0
      let bytes = 0
      for (const part of parts) {
        if (stream && held?.after !== undefined && characters >= held.after) await wait(request)
        characters += DELTA
        const buffer = Buffer.from(part)
        for (let at = 0; at < buffer.length; at += models.piece) {
          const piece = buffer.subarray(at, at + models.piece)
          if (breaksOff !== undefined && bytes + piece.length > breaksOff) {
            yield piece.subarray(0, breaksOff - bytes)
            throw new Error('The connection ends here.')
          }
          bytes += piece.length
          yield piece
        }
      }
    }
    return new Response(ReadableStream.from(body()) as ReadableStream, {
      headers: { 'content-type': stream ? 'text/event-stream' : 'application/json' },
    })
  }

  services.on('POST /openrouter/v1/chat/completions', (asked) =>
    asked.headers.authorization === `Bearer ${KEY}`
      ? answer('openrouter', asked)
      : refusal('openrouter', 401, 'User not found.'),
  )
  services.on('GET /openrouter/v1/models', () => ({
    data: ['played/summary', 'played/file'].map((id) => ({
      id,
      pricing: { prompt: '0.000001', completion: '0.000002' },
    })),
  }))
  services.on('POST /functions/v1/ai/chat/completions', (asked) =>
    isSignedIn?.(asked) ? answer('hosted', asked) : refusal('hosted', 401, 'Who is it?'),
  )
  services.on('POST /ollama/api/chat', (asked) => answer('ollama', asked))
  services.on('GET /ollama/api/tags', () => ({ models: models.offered.map((name) => ({ name })) }))
  for (const service of ['lmstudio', 'custom'] as const) {
    services.on(`POST /${service}/v1/chat/completions`, (asked) => answer(service, asked))
    services.on(`GET /${service}/v1/models`, () => ({ data: models.offered.map((id) => ({ id })) }))
  }
  return models
}

/** Returns the reasons for which a real service would refuse the request. */
function faultsOf(service: Service, { headers, body }: Asked): string[] {
  const { response_format, max_tokens, format, stream, options } = body as {
    response_format?: { type?: string }
    max_tokens?: number
    format?: string
    stream?: boolean
    options?: { num_ctx?: number }
  }
  const isLocal = service !== 'openrouter' && service !== 'hosted'
  const rules: [boolean, string][] = [
    [headers['content-type'] === 'application/json', 'it was not sent as JSON'],
    [!isLocal || !headers.authorization, 'it brought an authorization'],
    [service === 'ollama' || max_tokens === (isLocal ? 8000 : 4000), `max_tokens was ${max_tokens}`],
    // A custom server may have refused this parameter before.
    [service === 'ollama' || service === 'custom' || response_format?.type === 'json_object', 'it didn’t ask for JSON'],
    [service !== 'ollama' || (format === 'json' && stream === false), 'it asked for a stream, or not for JSON'],
    [service !== 'ollama' || options?.num_ctx === 32_768, 'its context would be cut off'],
    [(service === 'hosted') === 'x-quillo-feature' in headers, 'the hosted service alone is told what it is for'],
  ]
  return rules.filter(([holds]) => !holds).map(([, fault]) => fault)
}

const refusal = (service: Service, status: number, message: string) =>
  Response.json({ error: service === 'ollama' ? message : { message, code: status } }, { status })

const DELTA = 16

const eventOf = (data: object) => `data: ${JSON.stringify(data)}\n\n`

/** A streamed response: keep-alive comments, the text in pieces, the token usage and the end. */
function* events(text: string, { usage, provider }: { usage: object; provider?: string }): Generator<string> {
  for (let at = 0; at < text.length; at += DELTA) {
    const delta = { content: text.slice(at, at + DELTA) }
    yield `: WORKING\n\n${eventOf({ provider, choices: [{ delta }] })}`
  }
  yield `${eventOf({ provider, choices: [{ delta: { content: '' } }], usage })}data: [DONE]\n\n`
}
