import { AccountError } from './account-error.ts'

/** The project that people sign in with. */
export interface Backend {
  /** Without a slash at its end. */
  url: string
  /** Publishable: it only says which project is called. */
  key: string
  /** How long an answer may take. */
  waitMs: number
}

export interface BackendCall {
  /** POST when there is a body, else GET. */
  method?: 'GET' | 'POST'
  body?: unknown
  /** The person's access token. */
  token?: string
}

export interface BackendAnswer {
  ok: boolean
  status: number
  /** The answer's JSON; null when it is empty, and an object with the text as `message` when it is no JSON. */
  json: unknown
}

export const unreachable = () =>
  new AccountError("Couldn't reach Quillo's servers. Check your connection and try again.", 503)

/** Calls the account backend; throws an `AccountError` when it doesn't answer. */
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
