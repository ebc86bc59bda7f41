import { keeping, once } from '../../../common/once.ts'
import { quoted } from '../contract.ts'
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
  /** The function that creates the owner, such as `express`, if the chain begins with it. */
  maker?: string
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

// `const api = fastify.withTypeProvider<Zod>()` is the same router with other types.
const TYPED = /(?<![\w$.])([\w$]+)\s*=\s*([\w$]+)\s*\.\s*withTypeProvider\b/g

function callsIn(code: Code): MethodCall[] {
  const { text, bare, pair } = code
  const lineOf = lineCounter(text)
  const byEnd = new Map<number, MethodCall>()
  const typings = bare.includes('withTypeProvider') ? bare.matchAll(TYPED) : []
  const typed = new Map(Array.from(typings, ([, name = '', router = '']) => [name, router]))
  for (const { 0: call, 1: method = '', index } of bare.matchAll(METHOD_CALL)) {
    const start = index + call.length
    const end = pair.get(start - 1)
    if (end === undefined) continue
    const args = partsBetween(code, start, end)
    const { owner, ...chain } = ownerOf(code, index, byEnd)
    byEnd.set(end, { method, args, line: lineOf(index), start, end, owner: typed.get(owner) ?? owner, ...chain })
  }
  return [...byEnd.values()]
}

type Owner = Pick<MethodCall, 'owner' | 'maker' | 'before'>

const MOST_BEFORE = 30

function ownerOf({ bare, pair }: Code, dot: number, byEnd: ReadonlyMap<number, MethodCall>): Owner {
  let last = dot - 1
  while (/\s/.test(bare[last] ?? '')) last--
  if (bare[last] !== ')') {
    NAME_BEFORE.lastIndex = last + 1
    return { owner: NAME_BEFORE.exec(bare)?.[1] ?? '', before: [] }
  }
  const call = byEnd.get(last)
  if (call) return { owner: call.owner, maker: call.maker, before: [...call.before, call].slice(-MOST_BEFORE) }
  const made = near(bare, pair.get(last) ?? 0)
  const maker = CALLED.exec(made)?.[1] ?? ''
  return { owner: ASSIGNED.exec(made)?.[1] ?? maker, maker, before: [] }
}

const near = (bare: string, end: number) => bare.slice(Math.max(0, end - 200), end)

/** Identifies the routers of a text by their names at a position. Several functions may use the same name. */
export interface RouterNames {
  /** Returns the function that has the router as a parameter, or else the same as `held`. */
  on(router: string, index: number): string
  /** Returns "orders/router" for a variable of the function `orders`, and otherwise the name itself. */
  held(router: string, index: number): string
}

interface Registered {
  /** The function's parameter, and the router that registers the function. */
  router: string
  of: string
  start: number
  end: number
}

const FIRST_PARAMETER = /^(?:async\b)?[\s(]*([\w$]+)\b[^()]{0,99}\)?\s*=>/

const REGISTERS = /^(?:register|group|guard)$/

/** Finds functions that get a router where they are written: `register(async (api) => …)`, `group('/v1', (api) => …)`. */
export const registeredHere = ofLastText((text): readonly Registered[] =>
  methodCalls(text).flatMap(({ method, args, owner, start, end }) => {
    const plugin = (method === 'register' ? args[0] : args.at(-1)) ?? ''
    const [, router] = (REGISTERS.test(method) && FIRST_PARAMETER.exec(plugin)) || []
    return router ? [{ router, of: owner, start, end }] : []
  }),
)

interface RouterBinding {
  /** The function with this parameter. */
  given?: string
  /** The function with this variable. */
  within?: string
  /** The router that registers the function with this parameter. */
  of?: string
  start: number
  end: number
}

const DECLARES = /\b(?:const|let|var)\s+$/

export const routerNames = ofLastText((text): RouterNames => {
  const { bare, pair } = codeOf(text, 'script')
  const functionAt = functionsIn(text)
  // Returns the end of the function whose parameters begin at a position.
  const endOfFunction = (parameters: number) => {
    const after = (pair.get(parameters) ?? parameters) + 1
    const open = bare.indexOf('{', after)
    return /^[\s\w:=>.<|[\]]*$/.test(bare.slice(after, open)) ? pair.get(open) : undefined
  }
  const bindingsOf = keeping((router) => {
    const name = quoted(router)
    const given = `(?:\\bfunction\\s+([\\w$]+)|(?<![\\w$])([\\w$]+)\\s*(?::[^=\\n]{0,300})?=\\s*(?:async\\s*)?)\\s*(?:<[^()]{0,500}>\\s*)?\\((?=[^()]*(?<![\\w$])${name}\\b)`
    const binds = new RegExp(
      `${given}|(?<![\\w$.])${name}\\s*(?::[^=\\n]{0,300})?=(?![=>])(\\s*(?:await\\s+import|require)\\()?`,
      'g',
    )
    const registered: RouterBinding[] = registeredHere(text).filter((each) => each.router === router)
    const bound = Array.from(
      bare.matchAll(binds),
      ({ 0: all, 1: declared, 2: assigned, 3: isLoaded, index }): RouterBinding => {
        const given = declared ?? assigned
        if (given) {
          const end = endOfFunction(index + all.length - 1) ?? Number.POSITIVE_INFINITY
          return { given, start: index, end }
        }
        const isNew = !isLoaded && DECLARES.test(bare.slice(Math.max(0, index - 10), index))
        const fn = isNew ? functionAt(index) : undefined
        return { within: fn?.name, start: index, end: fn?.end ?? Number.POSITIVE_INFINITY }
      },
    )
    return registered.length > 0 ? [...bound, ...registered].sort((a, b) => a.start - b.start) : bound
  })
  const find = (router: string, index: number) =>
    bindingsOf(router).findLast(({ start, end }) => start < index && index < end)
  const held = (router: string, index: number): string => {
    const { within, of, start = 0 } = find(router, index) ?? {}
    if (of) return held(of, start)
    return within ? `${within}/${router}` : router
  }
  const on = (router: string, index: number): string => {
    const { given, of, start = 0 } = find(router, index) ?? {}
    return given ?? (of ? on(of, start) : held(router, index))
  }
  return { held, on }
})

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
