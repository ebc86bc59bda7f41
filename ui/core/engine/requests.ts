import type { Address, BodyOf, EngineUrl, ReplyOf } from '../../../common/engine-api.ts'

/** The default error message. */
export const UNREACHABLE = "Couldn't reach Quillo"

/** A failed GET. The message can be shown to the user; `status` is 0 if there was no response. */
export class RequestError extends Error {
  readonly status: number
  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** Sends a GET request. Rejects with a `RequestError` on failure. */
export async function getJson<A extends Address>(url: EngineUrl<A>, failed = UNREACHABLE): Promise<ReplyOf<A>> {
  return (await get(url, failed)).json()
}

export async function getText(url: EngineUrl<Address>): Promise<string> {
  return (await get(url)).text()
}

async function get(path: string, failed = UNREACHABLE): Promise<Response> {
  const answer = await fetchAllowed(path).catch(() => {
    throw new RequestError(UNREACHABLE, 0)
  })
  if (answer.ok) return answer
  const { error } = await answer.json().catch(() => ({}))
  throw new RequestError(error || failed, answer.status)
}

/** If `ok` is false, `error` is a message for the user. `status` is 0 if there was no response. */
export type PostReply<T> = Omit<Partial<T>, 'ok' | 'status' | 'error'> & { ok: boolean; status: number; error?: string }

/**
 * Sends a POST request; never rejects. `failed` is the error message if the engine doesn't send one. If the engine isn't
 * running, the message also says so.
 */
export async function postJson<A extends Address>(
  url: EngineUrl<A>,
  body = {} as BodyOf<A>,
  failed = UNREACHABLE,
): Promise<PostReply<ReplyOf<A>>> {
  return send(
    url,
    { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) },
    failed,
  )
}

/** Sends a DELETE request; never rejects. `failed` is used like that of `postJson`. */
export function sendDelete(url: EngineUrl<Address>, failed?: string): Promise<PostReply<object>> {
  return send(url, { method: 'DELETE' }, failed)
}

async function send<T>(path: string, request: RequestInit, failed = UNREACHABLE): Promise<PostReply<T>> {
  try {
    const answer = await fetchAllowed(path, request)
    const { status } = answer
    const reply = await answer.json().catch(() => ({ error: failed }))
    const error: string | undefined = reply.error || (answer.ok ? undefined : failed)
    return { ...reply, ok: !error, status, ...(error && { error }) }
  } catch {
    return { ok: false, status: 0, error: withReason(failed) } as PostReply<T>
  }
}

function withReason(failed: string): string {
  if (failed === UNREACHABLE) return failed
  return failed.endsWith('.') ? `${failed} Quillo isn't running.` : `${failed}: Quillo isn't running`
}

/** A restarted engine refuses the page's old cookie, so get the new one and try again. */
async function fetchAllowed(path: string, request?: RequestInit): Promise<Response> {
  const answer = await fetch(path, request)
  return answer.status === 403 && (await greetEngine()) ? fetch(path, request) : answer
}

/** Whether the engine is running. The request also renews the cookie that the API requires. */
export async function greetEngine(): Promise<boolean> {
  const answer = await fetch('/', { cache: 'no-store' }).catch(() => undefined)
  return answer?.ok === true
}
