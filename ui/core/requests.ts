/** The engine's answer to a GET. Rejects with a sentence for the person. */
export async function getJson<T>(path: string): Promise<T> {
  const answer = await fetch(path).catch(() => {
    throw new Error('Couldn’t reach Quillo')
  })
  if (answer.ok) return answer.json()
  const { error } = await answer.json().catch(() => ({}))
  throw new Error(error ?? answer.statusText)
}

/** Whether an engine answers. If so, the page may talk to it from now on: the cookie that comes with `/` is its own. */
export async function greetEngine(): Promise<boolean> {
  const answer = await fetch('/', { cache: 'no-store' }).catch(() => undefined)
  return answer?.ok === true
}
