import { type Declared, type Given, quoted, type TypedName } from '../contract.ts'
import { ofLastText } from '../shared/last-text.ts'
import { lineCounter } from '../shared/line-counter.ts'

const NAME = '[\\w$]+'
const QUOTED = `['"]([^'"\\n]+)['"]`
const REQUIRED = `require\\(\\s*${QUOTED}\\s*\\)`
const AS_DEFAULT = '^[ \\t]*(?:export\\s+default\\s|module\\.exports\\s*=)\\s*'

const ALL = new RegExp(`^[ \\t]*export\\s*\\*\\s*(?:as\\s+(${NAME})\\s+)?from\\s*${QUOTED}`, 'gm')
const LISTED = new RegExp(`^[ \\t]*export\\s*(?:type\\s*)?\\{([^{}]*)\\}(?:\\s*from\\s*${QUOTED})?`, 'gm')
// `export default new Orders(db)`, `export default class Orders`, `module.exports = withUser(place)`
const MADE = '(?:new\\s+|(?:async\\s+)?function\\s*\\*?\\s*|(?:abstract\\s+)?class\\s+|(?:[\\w$.]+\\(\\s*)+)?'
const WHOLE = new RegExp(`${AS_DEFAULT}(?:${REQUIRED}|${MADE}(${NAME}))`, 'gm')
const OBJECT = new RegExp(`${AS_DEFAULT}\\{([^{}]*)\\}`, 'gm')
const members = (owner: string) =>
  new RegExp(`^[ \\t]*${owner}\\.(${NAME})\\s*=\\s*(?:${REQUIRED}(?:\\.(${NAME}))?|(${NAME})\\s*;?[ \\t]*$)`, 'gm')
const MEMBER = members('(?:module\\.)?exports')
// `const Orders = module.exports`, then `Orders.list = require('./list')`
const EXPORTS_AS = new RegExp(`\\b(?:const|let|var)\\s+(${NAME})\\s*=\\s*(?:module\\.)?exports\\b`)
const IN_OBJECT = new RegExp(`^\\s*(?:(?:(${NAME})\\s*:|\\.\\.\\.)\\s*)?(?:${REQUIRED}|(${NAME}))\\s*$`)

/** Returns exports that are forwarded from other modules, or have another name than their declaration. */
export function given(text: string): Given[] {
  if (!/\bexport/.test(text)) return []
  const found: Given[] = []
  for (const [, name = '*', from] of text.matchAll(ALL)) found.push({ name, own: '*', from })
  for (const [, list = '', from] of text.matchAll(LISTED))
    for (const piece of list.split(',')) {
      const [own = '', name = own] = piece
        .trim()
        .replace(/^type\s+/, '')
        .split(/\s+as\s+/)
      if (own && (from || name !== own)) found.push({ name, own, from })
    }
  for (const [, from, own] of text.matchAll(WHOLE)) {
    if (from) found.push({ name: '*', own: '*', from }, { name: 'default', own: '*', from })
    else if (own && !/^(?:async|class|extends|function|new)$/.test(own)) found.push({ name: 'default', own })
  }
  for (const [, list = ''] of text.matchAll(OBJECT))
    for (const piece of list.split(',')) {
      const [, name, from, own = '*'] = IN_OBJECT.exec(piece) ?? []
      if (from || (name && name !== own)) found.push({ name: name ?? '*', own, from })
    }
  const [, owner] = EXPORTS_AS.exec(text) ?? []
  for (const [, name = '', from, member = '*', own = member] of [
    ...text.matchAll(MEMBER),
    ...(owner ? text.matchAll(members(quoted(owner))) : []),
  ])
    if (from || name !== own) found.push({ name, own, from })
  return found
}

// `export { place, list }`, `export const { place } = …`, `export default place`, `module.exports = {`, `exports.place = place`
const EXPORTED =
  /\bexport\s*(?:const|let|type|var)?\s*\{([^{}]*)\}|\b(?:export\s+default\s|export\s*=|exports\b[^=\n]{0,200}=)\s*(\{[\s\S]*?\n\}|.*)/g
const WITHIN_ANOTHER = /^\s+(?:private|const|let|var|async\s+function|function)\s/

/** Returns the names in export lists and exported values. */
export const exportedApart = ofLastText(
  (text): ReadonlySet<string> =>
    new Set([...text.matchAll(EXPORTED)].flatMap(([, listed = '', value = listed]) => value.match(/[\w$]+/g) ?? [])),
)

/** Returns functions, methods and names in export lists, besides exported declarations. */
export function sharedNames(text: string, functions: readonly Declared[]): string[] {
  const names = new Set(exportedApart(text))
  if (names.size === 0 && !/^export\b/m.test(text)) return []
  const lines = text.split('\n')
  for (const { name, line } of functions) {
    const start = lines[line - 1] ?? ''
    if (/^\s/.test(start) ? !WITHIN_ANOTHER.test(start) : /^(?:module\.)?exports?\b/.test(start)) names.add(name)
  }
  return [...names]
}

const TYPE = `(?:[\\w$]+\\.)*[A-Z][\\w$]*`
const TYPED = new RegExp(
  [
    `(?<![\\w$])(${NAME})\\s*(?:${[
      // `private orders: OrderService,`
      `(?:[?!]\\s*)?:\\s*(${TYPE})(?:<[^<>()\\n]*>)?(?=\\s*(?:[,)=;|]|$))`,
      // `orders = new OrderService(db)`, `orders = inject(OrderService)`, `orders = OrderService.create()`
      `=\\s*(?:await\\s+)?(?:new\\s+|[\\w$.]+\\(\\s*(?=${TYPE}\\s*[,)]))?(${TYPE})(?=\\s*[.(,)])`,
    ].join('|')})`,
    `\\bclass\\s+(${NAME})(?:<[^{}()]*>)?\\s+extends\\s+([\\w$.]+)`,
  ].join('|'),
  'gm',
)

const IMPLEMENTS = new RegExp(`\\bclass\\s+(${NAME})[^{}]{0,500}?\\simplements\\s+([^{}]{1,1000})`, 'g')

/** Finds the types of variables, and the classes and interfaces that a class extends or implements. */
export function types(text: string): TypedName[] {
  const lineOf = lineCounter(text)
  const typed = Array.from(text.matchAll(TYPED), (match): TypedName => {
    const [name = '', type = ''] = match.slice(1).filter(Boolean)
    return [name, type, lineOf(match.index)]
  })
  const implementing = Array.from(text.matchAll(IMPLEMENTS), ({ 1: name = '', 2: list = '', index }) => {
    const types = list.replace(/<[^<>]*>/g, '').split(',')
    return types.map((type): TypedName => [name, type.trim(), lineOf(index)])
  })
  return [...typed, ...implementing.flat()]
}

const PURE_TYPE = /^[ \t]*(?:export\s+)?(?:declare\s+)?(?:type|interface)\s+([\w$]+)/gm
const VALUE = /\b(?:const|let|var|class|enum|function)\s+([\w$]+)/g

export function pureTypes(text: string): string[] {
  const types = Array.from(text.matchAll(PURE_TYPE), ([, name = '']) => name)
  if (types.length === 0) return []
  // `const Role = z.enum(…)` and `type Role = …` share their name.
  const values = new Set(Array.from(text.matchAll(VALUE), ([, name = '']) => name))
  return types.filter((name) => !values.has(name))
}
