import { quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { codeOf } from '../../packs/shared/code.ts'
import { bareCode } from '../calls/bare-code.ts'
import type { Use } from './uses.ts'

// `{ total } = `, `const order = `, `order, err := `, followed by `await this.orders.`
const ASSIGNED =
  /(?:\{([^{}]*)\}|(?<![\w$.])([\w$]+)(?:\s*,\s*(?:_|err|ok))?)\s*(?::[^=;{}()]{1,99}|:)?=\s*(?:await\s+)?(?:[\w$]+\s*[?!]?\.\s*)*$/
const LONGEST_ASSIGNMENT = 1000

/**
 * Returns the members that code reads from the result of a call, such as `order.total`; undefined if it may use the whole
 * result.
 */
export function membersOfResult(path: string, text: string, { as, line }: Use): readonly string[] | undefined {
  // In Python, they are the keys of a dictionary.
  if (path.endsWith('.py')) return undefined
  const code = bareCode(path, text)
  const start = code.split('\n', line - 1).join('\n').length
  const index = start + code.slice(start).search(new RegExp(`(?<![\\w$])${quoted(as)}\\(`))
  const end = index < start ? undefined : codeOf(code, languageOf(path).syntax).pair.get(index + as.length)
  if (end === undefined) return undefined
  const [, read] = /^\s*[?!]?\.\s*([\w$]+)/.exec(code.slice(end + 1, end + 1 + LONGEST_ASSIGNMENT)) ?? []
  // A method of a Go struct may use any field.
  if (read && path.endsWith('.go') && new RegExp(`^\\s*\\.\\s*${read}\\(`).test(code.slice(end + 1))) return undefined
  if (read) return /^(?:then|catch|finally)$/.test(read) ? undefined : [read]
  const [, taken, name] = ASSIGNED.exec(code.slice(Math.max(0, index - LONGEST_ASSIGNMENT), index)) ?? []
  // The strings in a template contain code: `v-if="order.total"`
  const written = /\.(?:vue|svelte)$/.test(path) ? text : code
  if (name && path.endsWith('.go') && new RegExp(`(?<![\\w.])${name}\\.\\w+\\(`).test(code)) return undefined
  if (name) return readFrom(written, name)
  if (taken === undefined || taken.includes('...')) return undefined
  return taken.split(',').flatMap((each) => {
    const [member, variable = member] = each.match(/[\w$]+/g) ?? []
    if (!member || !variable) return []
    const inner = readFrom(written, variable, 1) ?? []
    return inner.length > 0 ? inner.map((each) => `${member}.${each}`) : member
  })
}

/**
 * Returns the members that code reads from a variable; undefined if it uses the whole value more often than `declared`
 * times.
 */
function readFrom(code: string, variable: string, declared = 0): string[] | undefined {
  const form = `(?<![\\w$.])${quoted(variable)}(?![\\w$])\\s*(?:[?!]?\\.\\s*([\\w$]+)|(:?=(?!=)|,\\s*(?:_|err|ok)\\b))?`
  const places = Array.from(code.matchAll(new RegExp(form, 'g')))
  const whole = places.filter(([, member, assigned]) => !member && !assigned)
  return whole.length > declared ? undefined : places.flatMap(([, member]) => member ?? [])
}
