import type { EntryDefinition, Pack } from '../../contract.ts'
import { trpc as example } from '../examples/trpc.ts'
import { matchingLines } from '../lines.ts'

const REGISTERS = /[pP]rocedure\b[^;]{0,200}?\.(?:query|mutation|subscription)\(/
const PROCEDURE = /^\s*([\w$]+)\s*:\s*[\w$.]*[pP]rocedure\b/
const KIND = /\.(query|mutation|subscription)\s*\(/
const ROOTS = new Map([
  ['query', 'Query'],
  ['mutation', 'Mutation'],
  ['subscription', 'Subscription'],
])
// A procedure says what it is after its input, which may be long.
const REACH = 40

function entries(text: string): EntryDefinition[] {
  const lines = text.split('\n')
  return matchingLines(text, PROCEDURE).flatMap(({ match, line }): EntryDefinition[] => {
    const [, kind = ''] = KIND.exec(lines.slice(line - 1, line - 1 + REACH).join('\n')) ?? []
    const root = ROOTS.get(kind)
    return root ? [{ api: 'rpc', root, field: match[1] ?? '', line }] : []
  })
}

export const trpc: Pack = {
  id: 'typescript/api/trpc',
  name: 'tRPC',
  libraries: { '@trpc/server': ['tRPC', 'api'] },
  roles: [{ layer: 'entry', registers: REGISTERS, imports: /^@trpc\/server/ }],
  entries,
  example: { api: [example] },
}
