/** A range of lines to show, with the marked ones in it. */
export interface LineWindow {
  from: number
  to: number
  marks: number[]
}

/** A gap of one hidden line would take as much space as the line itself. */
const SMALLEST_GAP = 2

/** Returns the lines around marked ones. Ranges that are close to each other are merged. */
export function windowsAround(marks: Iterable<number>, total: number, around = 3): LineWindow[] {
  const windows: LineWindow[] = []
  const lines = [...new Set(marks)].filter((line) => line >= 1 && line <= total).sort((a, b) => a - b)
  for (const line of lines) {
    const from = Math.max(1, line - around)
    const to = Math.min(total, line + around)
    const last = windows.at(-1)
    if (last && from <= last.to + SMALLEST_GAP) {
      last.to = to
      last.marks.push(line)
    } else windows.push({ from, to, marks: [line] })
  }
  return windows
}

const SHORTEST_WORD = 4

/** Returns the lines that contain the name of an operation, or the last fixed part of a route. */
export function linesNaming(lines: readonly string[], name: string, limit = 12): number[] {
  const part = name.includes('/') ? name.split('/').findLast((each) => each && !/^[:{[*]/.test(each)) : name
  const word = part?.replace(/\W/g, '') ?? ''
  if (word.length < SHORTEST_WORD) return []
  const pattern = new RegExp(`\\b${word}\\b`)
  return lines.flatMap((line, at) => (pattern.test(line) ? at + 1 : [])).slice(0, limit)
}
