import type { EntryDefinition } from '../../packs/contract.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'

const MOST_LINES = 40
// `orders.list`, `catchAsync(orders.list)`, `orders.list.bind(orders)`
const NAMED = /^(?:[\w$.]+\(\s*)*([\w$]+(?:\.[\w$]+)*?)(?:\.bind\([^()]*\))?\s*\)*$/

/** The name of the handler that a call like `router.get('/orders', isUser, orders.list)` is given last. */
export function handedOver(lines: readonly string[], { root, line }: EntryDefinition): string | undefined {
  const text = lines.slice(line - 1, line + MOST_LINES).join('\n')
  const method = `\\.${root.toLowerCase()}(?:<[^()\\n]*>)?(?=\\()`
  // The methods of one path may stand in a chain.
  const call = new RegExp(`^.*${method}|^.*\\.route\\([^()]*\\)[^]*?^\\s*${method}`, 'm').exec(text)
  if (call?.index !== 0) return undefined
  const given = parenthesesAt(text, call[0].length)?.all.slice(1, -1) ?? ''
  if (/=>|\bfunction\b/.test(given)) return undefined
  const last = given.trim().replace(/,$/, '').split(',').at(-1)
  return NAMED.exec(last?.trim() ?? '')?.[1]
}
