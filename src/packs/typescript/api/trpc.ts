import type { EntryDefinition, Pack } from '../../contract.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { trpc as example } from '../examples/trpc.ts'
import { matchingLines } from '../lines.ts'

const REGISTERS = /[pP]rocedure\b[^;]{0,200}?\.(?:query|mutation|subscription)\(/
// `createOrder: protectedProcedure`, `export const createOrder = protectedProcedure`
const PROCEDURE = /^\s*(?:(?:export\s+)?const\s+)?([\w$]+)\s*[:=]\s*[\w$.]*[pP]rocedure\b/
// `place: withRole('admin')`. A function may return the procedure if its handler gets the usual arguments.
const BUILT = /^\s*([\w$]+)\s*:\s*[\w$.]+\(/
const HANDLER = /^(?:async\s*)?\(\s*\{[^{}]*\b(?:ctx|input)\b/
const ROOTS = new Map([
  ['query', 'Query'],
  ['mutation', 'Mutation'],
  ['subscription', 'Subscription'],
])
function entries(text: string): EntryDefinition[] {
  const procedures = text.includes('rocedure') ? matchingLines(text, PROCEDURE) : []
  const built = /[rR]outer\(\{/.test(text) ? matchingLines(text, BUILT) : []
  if (procedures.length === 0 && built.length === 0) return []
  // The kind of a procedure follows its input, which may be long.
  return methodCalls(text).flatMap((call): EntryDefinition[] => {
    const root = ROOTS.get(call.method)
    const first = call.before[0] ?? call
    const isNamed = /[pP]rocedure$/.test(call.owner)
    const isBuilt = !isNamed && HANDLER.test(call.args[0] ?? '')
    const procedure = (isNamed ? procedures : isBuilt ? built : []).findLast(({ line }) => line <= first.line)
    if (!root || !procedure) return []
    return [{ api: 'rpc', root, field: procedure.match[1] ?? '', line: procedure.line }]
  })
}

export const trpc: Pack = {
  id: 'typescript/api/trpc',
  name: 'tRPC',
  libraries: { '@trpc/server': ['tRPC', 'api'] },
  roles: [{ layer: 'entry', registers: REGISTERS, uses: /[pP]rocedure\b/ }],
  entries,
  example: { api: [example] },
}
