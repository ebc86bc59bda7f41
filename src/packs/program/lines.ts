interface Lines {
  /** Returns the line of a position, from 1. */
  (index: number): number
  /** Returns the position at which a line starts. */
  from(line: number): number
}

const MOST_TEXTS = 200
const known = new Map<string, Lines>()

/** Returns a function for the lines of a text, in which positions may come in any order. */
export function lineStarts(text: string): Lines {
  const found = known.get(text)
  if (found) return found
  const starts = [0]
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) starts.push(at + 1)
  const lineAt = (index: number) => {
    let [low, high] = [0, starts.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (starts[middle]! <= index) low = middle
      else high = middle - 1
    }
    return low + 1
  }
  const lines = Object.assign(lineAt, { from: (line: number) => starts[line - 1] ?? text.length + 1 })
  if (known.size >= MOST_TEXTS) known.clear()
  known.set(text, lines)
  return lines
}
