/** Removes characters at one or both ends of a text. */
export function trimmed(text: string, characters: string, at?: 'start' | 'end'): string {
  let [start, end] = [0, text.length]
  if (at !== 'end') while (start < end && characters.includes(text[start]!)) start++
  if (at !== 'start') while (end > start && characters.includes(text[end - 1]!)) end--
  return text.slice(start, end)
}
