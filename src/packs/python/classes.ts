import { lineCounter } from '../shared/line-counter.ts'
import { endOfBlock } from './blocks.ts'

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

/** Returns a class in another one, as if it were at the top level. */
export function innerClass(outer: PythonClass, name: string): PythonClass | undefined {
  const [start = '', indent = ''] = new RegExp(`^([ \\t]+)class[ \\t]+${name}[ \\t]*[(:]`, 'm').exec(outer.body) ?? []
  if (!start) return undefined
  const at = outer.body.indexOf(start)
  const above = outer.body.slice(0, at).split('\n').length - 1
  const end = endOfBlock(outer.body, indent, at + start.length)
  const body = outer.body.slice(at, end).replace(new RegExp(`^${indent}`, 'gm'), '')
  const [found] = classesOf(body)
  return found && { ...found, line: outer.line + above }
}

/** Returns the names that are assigned a value of the given form. */
export const assignedIn = (body: string, form: string): string[] =>
  [...body.matchAll(new RegExp(`^[ \\t]+(\\w+)\\s*${form}`, 'gm'))].map((match) => match[1] ?? '')
