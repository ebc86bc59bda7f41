import { type MountPrefix, quoted } from '../../contract.ts'
import { type Code, codeOf, partsBetween } from '../../shared/code.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { type MethodCall, methodCalls } from '../../shared/method-calls.ts'
import { pathIn } from '../../shared/path-values.ts'
import { partsOf, propertiesOf } from './routers.ts'

/** A method call; `each` is the variable of the loop around it if its list, `of`, isn't in the same text. */
export type LoopedCall = MethodCall & { each?: string; of?: string }

interface Loop {
  /** `route`, `{ path, router }` or `[path, router]` */
  variable: string
  /** As they are written; undefined if the list is unknown. */
  items?: readonly string[]
  list: string
  start: number
  end: number
}

const MOST_ITEMS = 100
const LONGEST_ARGUMENT = 200

const LOOP = /\bfor\s*\(\s*(?:const|let|var)\s+(?=[\w$[{])|\.\s*(?:forEach|map)\(\s*(?:async\s*)?\(?\s*(?=[\w$[{])/g
const NAME = /[\w$]*/y
const ITEMS = /^(?:Object\.(entries|values)\()?([\w$.]+)\)?$/
const LIST_BEFORE = /(?:\bObject\.(?:entries|values)\([\w$.]+\)|[\w$.]+)$/

function loopsIn(text: string): Loop[] {
  const code = codeOf(text, 'script')
  const { bare, pair } = code
  return Array.from(bare.matchAll(LOOP), ({ 0: found, index }): Loop[] => {
    const at = index + found.length
    NAME.lastIndex = at
    const after = (pair.get(at) ?? at - 1) + 1 || at
    const last = pair.has(at) ? after : at + (NAME.exec(bare)?.[0].length ?? 0)
    const variable = text.slice(at, last)
    const open = bare.indexOf('(', index)
    const close = pair.get(open)
    if (close === undefined) return []
    if (found.startsWith('.')) {
      const list = listBefore(code, index)
      return [{ variable, list, items: itemsOf(code, list), start: at, end: close }]
    }
    const [of = ''] = /^\s+of\s+/.exec(bare.slice(last, close)) ?? []
    if (!of) return []
    const start = close + 1 + bare.slice(close + 1).search(/\S|$/)
    const line = bare.indexOf('\n', start)
    const end = pair.get(start) ?? (line === -1 ? bare.length : line)
    const list = text.slice(last + of.length, close).trim()
    return [{ variable, list, items: itemsOf(code, list), start, end }]
  }).flat()
}

/** Returns the list on which `.forEach` is called. */
function listBefore({ text, bare, pair }: Code, dot: number): string {
  const before = bare.slice(Math.max(0, dot - LONGEST_ARGUMENT), dot).trimEnd()
  const end = Math.max(0, dot - LONGEST_ARGUMENT) + before.length
  if (bare[end - 1] === ']') return text.slice(pair.get(end - 1) ?? end, end)
  return LIST_BEFORE.exec(before)?.[0] ?? ''
}

function itemsOf(code: Code, list: string): string[] | undefined {
  if (list.startsWith('[')) return partsOf(list)
  const [, each, name = ''] = ITEMS.exec(list) ?? []
  const made = name && new RegExp(`(?<![\\w$.])${quoted(name)}\\s*(?::[^=\\n]{0,200})?=\\s*[[{]`).exec(code.bare)
  if (!made) return undefined
  const start = made.index + made[0].length
  const parts = partsBetween(code, start, code.pair.get(start - 1) ?? start)
  if (!each) return parts
  return parts.flatMap((part) => {
    const [key = '', value = key] = part.split(/\s*:\s*(.*)/s, 2)
    return each === 'values' ? value : `[${/^['"`]/.test(key) ? key : `'${key}'`}, ${value}]`
  })
}

/** Returns the value of `item.member`. */
function memberOf(item: string, member: string): string {
  if (!item.startsWith('{')) return `${item}.${member}`
  const part = partsOf(item).find((each) => new RegExp(`^['"]?${quoted(member)}['"]?\\s*(?::|$)`).test(each))
  return part?.split(/:\s*(.*)/s, 2)[1] ?? member
}

/** Returns the values of the variables in a loop: `{ path, router: orders }`, `[path, router]`. */
function valuesOf(variable: string, item: string): [name: string, value: string][] {
  if (/^[\w$]/.test(variable)) return [[variable, item]]
  if (variable.startsWith('[')) {
    const values = partsOf(item)
    return partsOf(variable).map((name, index) => [name, values[index] ?? name])
  }
  return partsOf(variable).map((part) => {
    const [member = '', name = member] = part.split(/\s*:\s*/, 2)
    return [name, memberOf(item, member)]
  })
}

// Other calls add no routes.
const REGISTERS = /^(?:use|route|register|get|post|put|patch|delete|all)$/

const STRING = String.raw`(?:'[^'\n]*'|"[^"\n]*"|${'`'}[^${'`'}]*${'`'})`
const WRITTEN = /^(['"`])(.*)\1$/s

function withValue(code: string, name: string, value: string): string {
  if (code.length > LONGEST_ARGUMENT || !code.includes(name)) return code
  const own = `${quoted(name)}(?:\\.([\\w$]+))?(?![\\w$])`
  const of = (member?: string) => (member ? memberOf(value, member) : value)
  return code
    .replace(new RegExp(`\\$\\{\\s*${own}\\s*\\}`, 'g'), (_, member?: string) => {
      const given = of(member)
      return WRITTEN.exec(given)?.[2] ?? `\${${given}}`
    })
    .replace(new RegExp(`${STRING}|(?<![\\w$.])${own}`, 'g'), (all, member?: string) =>
      /^['"`]/.test(all) ? all : of(member),
    )
}

const LISTS =
  /(?:\b(?:const|let|var)\s+([\w$]+)\s*(?::[^=\n]{0,200})?=|\bexport\s+default|\bmodule\.exports\s*=)\s*\[(?=\s*\{)/g

/** Finds routers in lists for other files: `export const routes = [{ path: '/orders', router: orders }]`. */
export function listedRouters(text: string): MountPrefix[] {
  const code = codeOf(text, 'script')
  const looped = new Set(loopsIn(text).map(({ list }) => list))
  return Array.from(code.bare.matchAll(LISTS), ({ 0: found, 1: on = 'default', index }) => {
    const start = index + found.length
    if (looped.has(on)) return []
    return partsBetween(code, start, code.pair.get(start - 1) ?? start).flatMap((item): MountPrefix[] => {
      const { path, prefix = path, ...others } = propertiesOf(item)
      const router = Object.values(others).find((value) => value && /^[\w$]+$/.test(value))
      const given = prefix && pathIn(text, prefix)
      return given && router ? [{ prefix: given, name: router, on }] : []
    })
  }).flat()
}

/** Returns the method calls, and for one in a loop a call with the values of each item. */
export const unrolledCalls = ofLastText((text): readonly LoopedCall[] => {
  const calls = methodCalls(text)
  const loops = calls.some(({ method }) => REGISTERS.test(method)) ? loopsIn(text) : []
  if (loops.length === 0) return calls
  return calls.flatMap((call): LoopedCall[] => {
    const loop =
      REGISTERS.test(call.method) && loops.findLast(({ start, end }) => start < call.start && call.end <= end)
    if (!loop) return [call]
    const { variable, list: of, items } = loop
    const uses = (name: string) => call.args.some((arg) => arg.length <= LONGEST_ARGUMENT && arg.includes(name))
    if (!items || items.length > MOST_ITEMS) return [uses(variable) ? { ...call, each: variable, of } : call]
    if (!valuesOf(variable, '').some(([name]) => uses(name))) return [call]
    return items.map((item) => ({
      ...call,
      args: call.args.map((arg) =>
        valuesOf(variable, item).reduce((code, [name, value]) => withValue(code, name, value), arg),
      ),
    }))
  })
})
