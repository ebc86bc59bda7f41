import { quoted } from '../contract.ts'
import { codeOf, partsBetween } from '../shared/code.ts'
import { lineCounter } from '../shared/line-counter.ts'

/** A call in Python, with its arguments as they are written. */
export interface Call {
  /** What the pattern that found it names, in its order. */
  names: readonly string[]
  args: readonly string[]
  line: number
  start: number
  end: number
}

/** The calls that a pattern finds, which ends with their parenthesis; those in comments and texts don't count. */
export function callsOf(text: string, pattern: RegExp): Call[] {
  const code = codeOf(text, 'python')
  const lineOf = lineCounter(text)
  return Array.from(code.bare.matchAll(pattern), (match) => {
    const start = match.index + match[0].length
    const end = code.pair.get(start - 1) ?? start
    const line = lineOf(match.index + match[0].search(/\S/))
    return { names: match.slice(1), args: partsBetween(code, start, end), line, start, end }
  })
}

/** The argument that is given by one of these names, or else by its place. */
export function argumentOf({ args }: Pick<Call, 'args'>, names: string, place?: number): string | undefined {
  const form = new RegExp(`^(?:${names})\\s*=\\s*(?!=)`)
  const named = args.find((each) => form.test(each))
  if (named !== undefined) return named.replace(form, '')
  const placed = place === undefined ? undefined : args[place]
  return placed === undefined || /^\w+\s*=(?!=)/.test(placed) ? undefined : placed
}

const TEXT = /^([frbFRB]*)(['"])((?:(?!\2).)*)\2$/

/** A text that code gives, by itself or by constants of the file; a setting may hold what it begins with. */
export function textIn(text: string, code = ''): { prefix: string; setting?: string } | undefined {
  const constant = (name: string) =>
    new RegExp(`^\\s*${quoted(name)}\\s*(?::\\s*\\w+\\s*)?=\\s*['"]([^'"\\n]*)['"]`, 'm').exec(text)?.[1]
  const named = /^[\w.]+$/.exec(code)?.[0]
  if (named) {
    const value = constant(named)
    return value === undefined ? { prefix: '', setting: named.replace(/^.*\./, '') } : { prefix: value }
  }
  const [, kind = '', , written] = TEXT.exec(code) ?? []
  if (written === undefined) return undefined
  if (!/f/i.test(kind)) return { prefix: written }
  const path = written.replace(/\{(\w+)\}/g, (part, name: string) => constant(name) ?? part)
  const [start = '', setting] = /^\{(?:\w+\.)*(\w+)\}/.exec(path) ?? []
  // Two braces stand for one.
  const prefix = path.slice(start.length).replace(/\{\{|\}\}/g, ([brace = '']) => brace)
  return setting ? { prefix, setting } : { prefix }
}
