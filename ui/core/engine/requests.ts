/** What the person is told when no engine answers, or one that doesn't say what is wrong. */
export const UNREACHABLE = "Couldn't reach Quillo"

/** Why a GET wasn't answered, in a sentence for the person. `status` is 0 without an answer. */
export class RequestError extends Error {
  readonly status: number
  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** The engine's answer to a GET. Rejects with a `RequestError` unless it is a success. */
export async function getJson<T>(path: string, failed = UNREACHABLE): Promise<T> {
  return (await get(path, failed)).json()
}

/** The same for an answer in plain text. */
export async function getText(path: string): Promise<string> {
  return (await get(path)).text()
}

async function get(path: string, failed = UNREACHABLE): Promise<Response> {
  const answer = await fetch(path).catch(() => {
    throw new RequestError(UNREACHABLE, 0)
  })
  if (answer.ok) return answer
  const { error } = await answer.json().catch(() => ({}))
  throw new RequestError(error || failed, answer.status)
}

/** `ok` when what was asked is done; if not, `error` is a sentence for the person, and `status` is 0 without an answer. */
export type PostReply<T> = Partial<T> & { ok: boolean; status: number; error?: string }

/** Sends JSON to the engine. Never rejects. `failed` is the error where the engine has no sentence of its own. */
export async function postJson<T>(path: string, body: unknown = {}, failed = UNREACHABLE): Promise<PostReply<T>> {
  return send(
    path,
    { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) },
    failed,
  )
}

/** Has the engine remove something. Never rejects. */
export function sendDelete(path: string): Promise<PostReply<object>> {
  return send(path, { method: 'DELETE' })
}

async function send<T>(path: string, request: RequestInit, failed = UNREACHABLE): Promise<PostReply<T>> {
  try {
    const answer = await fetch(path, request)
    const { status } = answer
    const reply = await answer.json().catch(() => ({ error: failed }))
    const error: string | undefined = reply.error || (answer.ok ? undefined : failed)
    return { ...reply, ok: !error, status, ...(error && { error }) }
  } catch {
    return { ok: false, status: 0, error: failed } as PostReply<T>
  }
}

/** Whether an engine answers. If so, the page may talk to it from now on: the cookie that comes with `/` is its own. */
export async function greetEngine(): Promise<boolean> {
  const answer = await fetch('/', { cache: 'no-store' }).catch(() => undefined)
  return answer?.ok === true
}
