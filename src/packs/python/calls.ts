import { quoted } from '../contract.ts'
import { codeOf, partsBetween } from '../shared/code.ts'
import { isFromElsewhere } from '../shared/http.ts'
import { ofLastText } from '../shared/last-text.ts'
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

/** A text that code gives, by itself or by constants; what other files explain stands in it as a name. */
export function textIn(text: string, code = ''): string | undefined {
  const parts = code.split(/\s*\+\s*(?=[\w'"])/)
  const pieces = parts.map((part) => {
    if (/^[\w.]+$/.test(part)) return valueIn(text, part)
    const [, kind = '', , written] = TEXT.exec(part) ?? []
    if (written === undefined || !/f/i.test(kind)) return written
    // Two braces stand for one, and what one holds is code.
    return written
      .replace(/(?<!\{)\{([\w.]+)\}/g, (_, name: string) => valueIn(text, name) ?? `|${name}|`)
      .replace(/\{\{|\}\}/g, ([brace = '']) => brace)
  })
  return pieces.includes(undefined) ? undefined : pieces.join('')
}

/** By text, what its constants hold. */
const constantsIn = ofLastText((_: string) => new Map<string, string | undefined>())

function valueIn(text: string, name: string): string | undefined {
  const known = constantsIn(text)
  if (known.has(name)) return known.get(name)
  // One that is made of itself would have no end.
  known.set(name, undefined)
  const assigned = `^[ \\t]*${quoted(name)}\\s*(?::\\s*\\w+\\s*)?=\\s*(\\w*(['"]).*\\2)[ \\t]*(?:#.*)?$`
  const code = new RegExp(assigned, 'm').exec(text)?.[1]
  known.set(name, textIn(text, code) ?? (isFromElsewhere(text, name) ? `|${name}|` : undefined))
  return known.get(name)
}
