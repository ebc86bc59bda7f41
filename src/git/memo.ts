const results = new Map<string, unknown>()
const KEPT = 2000

/**
 * Remembers what was read at a fixed commit, which never changes: the key names the repository, the commit and the question.
 * A question that throws is asked again the next time.
 */
export function remember<T>(key: readonly unknown[], read: () => T): T {
  const name = JSON.stringify(key)
  if (results.has(name)) return results.get(name) as T
  const result = read()
  if (results.size > KEPT) results.delete(results.keys().next().value as string)
  results.set(name, result)
  return result
}
