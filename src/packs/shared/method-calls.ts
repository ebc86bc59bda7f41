import { once } from '../../../common/once.ts'
import { type Code, codeOf, partsBetween, TYPE_ARGUMENTS } from './code.ts'
import { ofLastText } from './last-text.ts'
import { lineCounter } from './line-counter.ts'

/** `app.route('/orders').get(list)` has two. */
export interface MethodCall {
  method: string
  /** As written. */
  args: readonly string[]
  line: number
  /** Positions of the arguments. */
  start: number
  end: number
  /** The variable of the object: `app`, also in `const app = express().use(json)`. */
  owner: string
  /** Earlier calls in the chain, but only the last ones if it is very long. */
  before: readonly MethodCall[]
}

// Names with a capital, as in `express.Router()`, create an owner instead.
const METHOD_CALL = new RegExp(`\\.\\s*(?![A-Z])([\\w$]+)\\s*(?:${TYPE_ARGUMENTS})?\\(`, 'g')
const NAME_BEFORE = /(?<=([\w$]+))/y
const CALLED = /([\w$]+)\s*(?:<[^()]*>)?$/
const ASSIGNED = /([\w$]+)\s*(?::[^=;(){}]{1,80})?=\s*(?:await\s+)?(?:new\s+)?[\w$.]*(?:<[^()]*>)?$/

const known = new WeakMap<Code, readonly MethodCall[]>()

/** Returns the calls in the order in which they begin. */
export function methodCalls(text: string): readonly MethodCall[] {
  const code = codeOf(text, 'script')
  const calls = known.get(code) ?? callsIn(code)
  known.set(code, calls)
  return calls
}

function callsIn(code: Code): MethodCall[] {
  const { text, bare, pair } = code
  const lineOf = lineCounter(text)
  const byEnd = new Map<number, MethodCall>()
  for (const { 0: call, 1: method = '', index } of bare.matchAll(METHOD_CALL)) {
    const start = index + call.length
    const end = pair.get(start - 1)
    if (end === undefined) continue
    const args = partsBetween(code, start, end)
    byEnd.set(end, { method, args, line: lineOf(index), start, end, ...ownerOf(code, index, byEnd) })
  }
  return [...byEnd.values()]
}

type Owner = Pick<MethodCall, 'owner' | 'before'>

const MOST_BEFORE = 30

function ownerOf({ bare, pair }: Code, dot: number, byEnd: ReadonlyMap<number, MethodCall>): Owner {
  let last = dot - 1
  while (/\s/.test(bare[last] ?? '')) last--
  if (bare[last] !== ')') {
    NAME_BEFORE.lastIndex = last + 1
    return { owner: NAME_BEFORE.exec(bare)?.[1] ?? '', before: [] }
  }
  const call = byEnd.get(last)
  if (call) return { owner: call.owner, before: [...call.before, call].slice(-MOST_BEFORE) }
  const made = near(bare, pair.get(last) ?? 0)
  const maker = CALLED.exec(made)?.[1] ?? ''
  return { owner: ASSIGNED.exec(made)?.[1] ?? maker, before: [] }
}

const near = (bare: string, end: number) => bare.slice(Math.max(0, end - 200), end)

const FUNCTION =
  /\bfunction\s+([\w$]+)|(?<![\w$.])([\w$]+)\s*(?::[^=\n]{0,300})?=\s*(?:async\b\s*)?(?:function\b\s*)?(?=[(<])/g

interface NamedFunction {
  name: string
  /** As written. */
  parameters: string
  /** Positions of the braces around its body. */
  open: number
  end: number
}

/** Returns the innermost named function around a position. */
export const functionsIn = ofLastText((text): ((index: number) => NamedFunction | undefined) => {
  const { bare, pair } = codeOf(text, 'script')
  const all = once(() =>
    Array.from(bare.matchAll(FUNCTION), ({ 0: start, 1: declared, 2: held, index }): NamedFunction => {
      const first = bare.indexOf('(', index + start.length)
      const last = pair.get(first) ?? index
      const open = bare.indexOf('{', last)
      const parameters = bare.slice(first + 1, last)
      return { name: declared ?? held ?? '', parameters, open, end: pair.get(open) ?? open }
    }),
  )
  return (index) => all().findLast(({ open, end }) => open < index && index < end)
})
