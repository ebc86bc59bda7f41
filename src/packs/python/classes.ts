import { lineCounter } from '../shared/line-counter.ts'

export type PythonClass = { name: string; bases: string; line: number; body: string }

/** Returns top-level classes. A body continues up to the next class, and includes inner classes. */
export function classesOf(text: string): PythonClass[] {
  const lineOf = lineCounter(text)
  const starts = [...text.matchAll(/^class\s+(\w+)\s*[(:]/gm)]
  return starts.map(({ 0: start, 1: name = '', index }, nth) => {
    const body = text.slice(index, starts[nth + 1]?.index)
    const [, bases = ''] = /^\(([^)]*)\)/.exec(body.slice(start.length - 1)) ?? []
    return { name, bases, line: lineOf(index), body }
  })
}

/** Returns the names that are assigned a value of the given form. */
export const assignedIn = (body: string, form: string): string[] =>
  [...body.matchAll(new RegExp(`^[ \\t]+(\\w+)\\s*${form}`, 'gm'))].map((match) => match[1] ?? '')
