/** Remembers what was found in the text that was asked about last: one question about a text mostly follows another. */
export function ofLastText<T>(find: (text: string) => T): (text: string) => T {
  let last: { text: string; found: T } | undefined
  return (text) => {
    if (last?.text !== text) last = { text, found: find(text) }
    return last.found
  }
}
