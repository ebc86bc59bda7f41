import type { EntryDefinition } from '../../packs/contract.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'

const MOST_LINES = 40
// `orders.list`, `catchAsync(orders.list)`
const NAMED = /^(?:[\w$.]+\(\s*)*([\w$]+(?:\.[\w$]+)*)\s*\)*$/
const BOUND = /\.bind\([^()]*\)/g

/** Returns the last argument of a call like `router.get('/orders', isUser, orders.list)`, which is the handler. */
export function handlerArgument(lines: readonly string[], { root, line }: EntryDefinition): string | undefined {
  const text = lines.slice(line - 1, line + MOST_LINES).join('\n')
  const method = `\\.${root.toLowerCase()}(?:<[^()\\n]*>)?(?=\\()`
  // The methods of a path may be chained: `.route('/orders').get(list).post(add)`.
  const call = new RegExp(`^.*${method}|^.*\\.route\\([^()]*\\)[^]*?^[ \\t]*${method}`, 'm').exec(text)
  if (call?.index !== 0) return undefined
  const handed = parenthesesAt(text, call[0].length)?.all.slice(1, -1) ?? ''
  if (/=>|\bfunction\b/.test(handed)) return undefined
  const last = handed.replace(BOUND, '').trim().replace(/,$/, '').split(',').at(-1)
  return NAMED.exec(last?.trim() ?? '')?.[1]
}

// A call without arguments returns the handler: `adapt(orders.List())`.
const GIVEN = /[(,]\s*([A-Za-z_][\w.]*)(?=\s*(?:\(\)\s*)?[,)])/g

/** Returns the functions that a handler wraps: `orders.List` in `mayRead(orders.List, "orders")`. */
export function madeOf(lines: readonly string[], { handler, line }: EntryDefinition): string[] {
  const text = lines.slice(line - 1, line + MOST_LINES).join('\n')
  const call = text.indexOf(`${handler}(`)
  const handed = handler && call !== -1 ? parenthesesAt(text, call + handler.length)?.all : undefined
  return Array.from(handed?.matchAll(GIVEN) ?? [], ([, name = '']) => name)
}
