import type { Interpreter } from '../../program/language.ts'
import { trimmed } from '../../program/trimmed.ts'
import { List, type PathText, Thing, type Value } from '../../program/values.ts'

const VERBS = /%[sdvq]/

/** Returns the result of `fmt.Sprintf`. */
export function formatted(run: Interpreter, [format = '', ...values]: readonly Value[]): PathText {
  const text = run.textOf(format)
  if (typeof text !== 'string') return text ?? ''
  const pieces = text.split(VERBS)
  return run.join(pieces.flatMap((piece, index) => (index === 0 ? [piece] : [values[index - 1] ?? new Thing(), piece])))
}

/** The functions of the package `strings` that occur in paths. */
const CHANGES: Readonly<Record<string, (text: string, other: string) => string>> = {
  ToUpper: (text) => text.toUpperCase(),
  ToLower: (text) => text.toLowerCase(),
  TrimSpace: (text) => text.trim(),
  TrimSuffix: (text, other) => (other && text.endsWith(other) ? text.slice(0, -other.length) : text),
  TrimPrefix: (text, other) => (text.startsWith(other) ? text.slice(other.length) : text),
  Trim: (text, other) => trimmed(text, other),
  TrimLeft: (text, other) => trimmed(text, other, 'start'),
  TrimRight: (text, other) => trimmed(text, other, 'end'),
}

/** Returns the result of a function like `strings.TrimSuffix`; undefined for others. */
export function changed(run: Interpreter, name: string, [text, other]: readonly Value[]): PathText | undefined {
  const change = CHANGES[name]
  if (!change) return undefined
  const [known, second] = [run.textOf(text), run.textOf(other)]
  return typeof known === 'string' ? change(known, typeof second === 'string' ? second : '') : (known ?? '')
}

/**
 * Returns the path of a route that grpc-gateway generates. It is written as the operations of a small stack machine, each
 * with an argument: `runtime.NewPattern(1, []int{2, 0, 1, 0, 4, 1, 5, 1}, []string{"orders", "id"}, "")`.
 */
export function gatewayPath(run: Interpreter, [, operations = null, names = null, verb]: readonly Value[]): PathText {
  const [codes, pool] = [operations, names].map((value) => {
    const list = run.force(value)
    return list instanceof List ? list.items.map((item) => run.force(item)) : []
  })
  const stack: string[] = []
  for (let at = 0; at < codes!.length; at += 2) {
    const argument = Number(codes![at + 1])
    const name = `${pool![argument]}`
    if (codes![at] === 1) stack.push('*')
    else if (codes![at] === 2) stack.push(name)
    else if (codes![at] === 3) stack.push('**')
    else if (codes![at] === 4) stack.push(stack.splice(-argument).join('/'))
    // `{name=orders/*}` contains the rest of its path.
    else if (codes![at] === 5) stack.push(`${stack.pop()}`.replace(/\*+/g, `{${name}}`))
  }
  const last = run.textOf(verb)
  return `/${stack.join('/')}${last ? `:${last}` : ''}`
}
