import { lineCounter } from '../shared/line-counter.ts'

export type PythonClass = { name: string; bases: string; line: number; body: string }

/** The outermost classes; each body goes on to the next one, so it holds the class's own inner classes. */
export function classesOf(text: string): PythonClass[] {
  const lineOf = lineCounter(text)
  const starts = [...text.matchAll(/^class\s+(\w+)\s*(?:\(([^)]*)\)|:)/gm)]
  return starts.map((match, index) => ({
    name: match[1] ?? '',
    bases: match[2] ?? '',
    line: lineOf(match.index),
    body: text.slice(match.index, starts[index + 1]?.index),
  }))
}

/** The first word of every line of a body that assigns what the form describes. */
export const assignedIn = (body: string, form: string): string[] =>
  [...body.matchAll(new RegExp(`^[ \\t]+(\\w+)\\s*${form}`, 'gm'))].map((match) => match[1] ?? '')
