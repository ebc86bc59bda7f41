import { AccountError } from './account-error.ts'

export interface Backend {
  /** Without a slash at the end. */
  url: string
  /** A publishable key, which only identifies the project. */
  key: string
  /** The timeout for a request. */
  waitMs: number
}

export interface BackendCall {
  /** Defaults to POST if there is a body, otherwise to GET. */
  method?: 'GET' | 'POST'
  body?: unknown
  token?: string
}

export interface BackendAnswer {
  ok: boolean
  status: number
  /** Null if the response is empty. If it isn't JSON, an object with the text as `message`. */
  json: unknown
}

export const unreachable = () =>
  new AccountError("Couldn't reach Quillo's servers. Check your connection and try again.", 503)

/** Sends a request to the account backend. Throws an `AccountError` if there is no response. */
export async function callBackend(backend: Backend, path: string, call: BackendCall = {}): Promise<BackendAnswer> {
  const { body, token, method = body === undefined ? 'GET' : 'POST' } = call
  const headers: Record<string, string> = { apikey: backend.key, 'content-type': 'application/json' }
  if (token) headers.authorization = `Bearer ${token}`
  try {
    const answer = await fetch(backend.url + path, {
      method,
      headers,
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: AbortSignal.timeout(backend.waitMs),
    })
    return { ok: answer.ok, status: answer.status, json: read(await answer.text()) }
  } catch {
    throw unreachable()
  }
}

function read(text: string): unknown {
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return { message: text }
  }
}
