const indentOf = (line: string): number => line.search(/\S|$/)

const CLOSES = /^\s*[)\]}]/
const GOES_ON = /[([{:]\s*$|=>\s*$/

/** The line after the body of a function, by the indentation. */
export function endOfBody(lines: readonly string[], line: number): number {
  const indent = indentOf(lines[line - 1] ?? '')
  for (let at = line; at < lines.length; at++) {
    const text = lines[at]!
    if (!text.trim() || indentOf(text) > indent) continue
    if (indentOf(text) < indent) return at + 1
    // Parameters close where the function began, and so does the body.
    if (CLOSES.test(text) && !GOES_ON.test(text)) return at + 2
    if (!CLOSES.test(text) && !/^\s*\{/.test(text)) return at + 1
  }
  return lines.length + 1
}
