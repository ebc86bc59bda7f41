/** V8 stores shorter substrings as copies, and longer ones as views that keep the whole text in memory. */
const SHORTEST_VIEW = 13

/** Copies a string that may be a part of a longer text, or joined from several ones. */
export const detachedText = (text: string): string =>
  text.length < SHORTEST_VIEW ? text : (JSON.parse(JSON.stringify(text)) as string)

/**
 * Returns a function that copies plain data, maps and sets, so that it can outlive the texts that its strings were cut
 * from. Equal strings are stored once.
 */
export function createDetacher(): <T>(value: T) => T {
  const copies = new Map<string, string>()

  function copyText(text: string): string {
    if (text.length < SHORTEST_VIEW) return text
    let copy = copies.get(text)
    if (copy === undefined) {
      copy = detachedText(text)
      copies.set(copy, copy)
    }
    return copy
  }

  function copyOf(value: unknown): unknown {
    if (typeof value === 'string') return copyText(value)
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map(copyOf)
    if (value instanceof Map) return new Map(Array.from(value, ([key, item]) => [copyOf(key), copyOf(item)]))
    if (value instanceof Set) return new Set(Array.from(value, copyOf))
    // Assigning `__proto__` to an object without such a member would replace its prototype.
    const copy: Record<string, unknown> = { ...value }
    for (const name in copy) copy[name] = copyOf(copy[name])
    return copy
  }
  return <T>(value: T) => copyOf(value) as T
}
