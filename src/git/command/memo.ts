const results = new Map<string, unknown>()
const KEPT = 2000

/**
 * Remembers what was read at a fixed commit, which never changes: the key names the repository, the commit and the question.
 * A question that throws is asked again the next time.
 */
export function remember<T>(key: readonly unknown[], read: () => T): T {
  const name = JSON.stringify(key)
  if (results.has(name)) return results.get(name) as T
  return keep(name, read())
}

/** The same for questions asked in the background. An empty answer may be a failure, so it is asked for again. */
export async function rememberText(key: readonly unknown[], ask: () => Promise<string>): Promise<string> {
  const name = JSON.stringify(key)
  const known = results.get(name)
  if (typeof known === 'string') return known
  const text = await ask()
  return text === '' ? text : keep(name, text)
}

function keep<T>(name: string, result: T): T {
  if (results.size > KEPT) results.delete(results.keys().next().value as string)
  results.set(name, result)
  return result
}
