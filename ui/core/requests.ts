/** What the person is told when no engine answers. */
export const UNREACHABLE = "Couldn't reach Quillo"

/** The engine's answer to a GET. Rejects with a sentence for the person unless it is a success. */
export async function getJson<T>(path: string): Promise<T> {
  const answer = await fetch(path).catch(() => {
    throw new Error(UNREACHABLE)
  })
  if (answer.ok) return answer.json()
  const { error } = await answer.json().catch(() => ({}))
  throw new Error(error || answer.statusText)
}

/** `ok` when what was asked is done; if not, `error` is a sentence for the person, and `status` is 0 without an answer. */
export type PostReply<T> = Partial<T> & { ok: boolean; status: number; error?: string }

/** Sends JSON to the engine. Never rejects. */
export async function postJson<T>(path: string, body: unknown = {}): Promise<PostReply<T>> {
  try {
    const answer = await fetch(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    const { status, statusText } = answer
    const reply = await answer.json().catch(() => ({ error: UNREACHABLE }))
    const error: string | undefined = reply.error || (answer.ok ? undefined : statusText || UNREACHABLE)
    return { ...reply, ok: !error, status, ...(error && { error }) }
  } catch {
    return { ok: false, status: 0, error: UNREACHABLE } as PostReply<T>
  }
}

/** Whether an engine answers. If so, the page may talk to it from now on: the cookie that comes with `/` is its own. */
export async function greetEngine(): Promise<boolean> {
  const answer = await fetch('/', { cache: 'no-store' }).catch(() => undefined)
  return answer?.ok === true
}
