import { keeping } from '../../../common/once.ts'
import { quoted } from '../contract.ts'
import { ofLastText } from './last-text.ts'

const MOST_LEVELS = 6

const CONSTANT = /^[A-Z][A-Z\d_]*$/

/** Returns "/orders" for `PATHS.orders` if the text contains `const PATHS = { orders: '/orders' }`. */
function memberIn(text: string, name: string): string | undefined {
  const [object = '', ...members] = name.replace(/^this\./, '').split('.')
  const made = new RegExp(`(?<![\\w$.])${quoted(object)}\\s*(?::[^=\\n]*)?=\\s*(?:Object\\.freeze\\(\\s*)?\\{`).exec(
    text,
  )
  if (!made || members.length === 0) return undefined
  const path = members.map((member) => `(?<![\\w$])${quoted(member)}['"]?\\s*:\\s*`).join('\\{[^]{0,3000}?')
  return new RegExp(`${path}(['"\`])([^'"\`\\n]*)\\1`).exec(text.slice(made.index))?.[2]
}

/** Returns `${config.path}/orders` for `ORDERS` if the text contains `ORDERS = config.path + '/orders'`. */
function sumIn(text: string, name: string): string | undefined {
  const assigned = `(?<![\\w$])${quoted(name)}\\s*(?::\\s*string\\s*)?=\\s*((?:'[^'\\n]*'|"[^"\\n]*"|[\\w$.]+)(?:\\s*\\+\\s*(?:'[^'\\n]*'|"[^"\\n]*"|[\\w$.]+))+)`
  const sum = new RegExp(assigned).exec(text)?.[1]
  if (!sum || !/['"]\//.test(sum)) return undefined
  return Array.from(sum.matchAll(PIECES), ([piece, written]) => written?.slice(1, -1) ?? `\${${piece}}`).join('')
}

/** Returns the path that a text assigns to a name, with the values of other names in it. */
function constantIn(text: string, name: string, levels = MOST_LEVELS): string | undefined {
  const own = name.replace(/^.*\./, '')
  // Variables with other strings are rarely paths.
  const start = CONSTANT.test(own) ? '' : '(?=/|\\$\\{)'
  const assigned = `(?<![\\w$])${quoted(own)}\\s*(?::\\s*string\\s*)?=\\s*(['"\`])${start}([^'"\`\\n]*)\\1`
  const value = sumIn(text, own) ?? new RegExp(assigned).exec(text)?.[2] ?? memberIn(text, name)
  return value?.replace(/\$\{\s*([\w$.]+)\s*\}/g, (part, other: string, at: number) =>
    levels > 0 ? (constantIn(text, other, levels - 1) ?? (at === 0 ? `|${other}|` : part)) : part,
  )
}

/** A name from another file: `|routes.orders|`. */
export const NAME_IN_PATH = /\|([\w$.]+)\|/g

/** Whether a name certainly comes from another file. Other variables may contain anything. */
export function isFromElsewhere(text: string, name: string): boolean {
  const [first = ''] = name.split('.')
  return CONSTANT.test(first) || isImported(text)(first)
}

const isImported = ofLastText((text) => {
  const mayRequire = text.includes('require(')
  return keeping((name) => {
    const word = `(?<![\\w$.])${quoted(name)}(?![\\w$])`
    const required = `|\\b(?:const|let|var)\\b[^;=]{0,500}?${word}[^;=]{0,500}=\\s*require\\(`
    return new RegExp(`^(?:import|from)\\b[^;='"]{0,2000}?${word}${mayRequire ? required : ''}`, 'm').test(text)
  })
})

const valuesIn = ofLastText((text) =>
  keeping((name) => constantIn(text, name) ?? (isFromElsewhere(text, name) ? `|${name}|` : undefined)),
)
const valueIn = (text: string, name: string) => valuesIn(text)(name)

const TEXT = String.raw`'(?:\\.|[^'\\])*'|"(?:\\.|[^"\\])*"|${'`'}(?:\\.|[^${'`'}\\])*${'`'}`
// `formats.join('|')`
const CALL = String.raw`[\w$.]+\([^()\n]*\)`
const PIECES = new RegExp(String.raw`(${TEXT})|(${CALL})|[\w$.]+`, 'g')
const PIECE = `(?:${TEXT}|${CALL}|[\\w$.]+)`
const SUM = new RegExp(String.raw`^(?!${CALL}$)${PIECE}(?:\s*\+\s*${PIECE})*$`)
// `env.BASE || '/api'`, `config.get('base') ?? '/api'`, `config.get<string>('base', '/api')`
const OTHERWISE = /^[\w$.]+(?:(?:<\w+>)?\([^()\n]*\))?\s*(?:\|\||\?\?)\s*(?=\S)/
const WITH_DEFAULT = new RegExp(String.raw`^[\w$.]+\.get\w*(?:<\w+>)?\(\s*(?:${TEXT})\s*,\s*(${TEXT})\s*\)$`)
// `base === '/' ? '/:id' : base + '/:id'`
const CHOICE = new RegExp(
  String.raw`^[\w$.!]+(?:\s*[!=]==?\s*${PIECE})?\s*\?\s*(${PIECE}(?:\s*\+\s*${PIECE})*)\s*:\s*(?=\S)`,
)

// `('/orders')`
const IN_PARENTHESES = new RegExp(String.raw`^\(\s*(${TEXT})\s*\)$`)

/** Returns the last alternative that isn't empty. */
function chosen(code: string): string {
  const [condition = '', first = ''] = CHOICE.exec(code) ?? []
  const last = code.slice(condition.length)
  return /^(['"`])\1$/.test(last) ? first || last : last.replace(OTHERWISE, '').replace(WITH_DEFAULT, '$1')
}

/** Evaluates a string that may contain constants; returns undefined for other code. */
export function pathIn(text: string, given = ''): string | undefined {
  const code = chosen(given.replace(IN_PARENTHESES, '$1'))
  if (!SUM.test(code)) return undefined
  const isName = /^[\w$.]+$/.test(code)
  const pieces = Array.from(code.matchAll(PIECES), ([piece, written, called]) => {
    const name = piece.replace(/\(.*/s, '')
    // A name at the start of a path is a prefix, not a parameter.
    const unknown = () => (code.startsWith(piece) ? `|${name}|` : `:${name.replace(/^.*\./, '')}`)
    if (called) return unknown()
    if (!written) return valueIn(text, piece) ?? (isName ? undefined : unknown())
    return written
      .slice(1, -1)
      .replace(
        /\$\{\s*([\w$.]+)\s*\}/g,
        (part, name: string, at: number) => valueIn(text, name) ?? (at === 0 ? `|${name}|` : part),
      )
  })
  return pieces.includes(undefined) ? undefined : pieces.join('')
}
