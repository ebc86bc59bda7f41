import type { EntryDefinition } from '../../packs/contract.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'

const MOST_LINES = 40
// `orders.list`, `catchAsync(orders.list)`
const NAMED = /^(?:[\w$.]+\(\s*)*([\w$]+(?:\.[\w$]+)*)\s*\)*$/
const BOUND = /\.bind\([^()]*\)/g

/** The name of the handler that a call like `router.get('/orders', isUser, orders.list)` is given last. */
export function handlerArgument(lines: readonly string[], { root, line }: EntryDefinition): string | undefined {
  const text = lines.slice(line - 1, line + MOST_LINES).join('\n')
  const method = `\\.${root.toLowerCase()}(?:<[^()\\n]*>)?(?=\\()`
  // The methods of one path may stand in a chain.
  const call = new RegExp(`^.*${method}|^.*\\.route\\([^()]*\\)[^]*?^[ \\t]*${method}`, 'm').exec(text)
  if (call?.index !== 0) return undefined
  const handed = parenthesesAt(text, call[0].length)?.all.slice(1, -1) ?? ''
  if (/=>|\bfunction\b/.test(handed)) return undefined
  const last = handed.replace(BOUND, '').trim().replace(/,$/, '').split(',').at(-1)
  return NAMED.exec(last?.trim() ?? '')?.[1]
}

// What is called without arguments makes the handler: `adapt(orders.List())`.
const GIVEN = /[(,]\s*([A-Za-z_][\w.]*)(?=\s*(?:\(\)\s*)?[,)])/g

/** What a handler is made of: `orders.List` in `mayRead(orders.List, "orders")`. */
export function madeOf(lines: readonly string[], { handler, line }: EntryDefinition): string[] {
  const text = lines.slice(line - 1, line + MOST_LINES).join('\n')
  const call = text.indexOf(`${handler}(`)
  const handed = handler && call !== -1 ? parenthesesAt(text, call + handler.length)?.all : undefined
  return Array.from(handed?.matchAll(GIVEN) ?? [], ([, name = '']) => name)
}
