import type { OpRule, Pack } from '../../contract.ts'
import { kysely as example } from '../examples/sql-clients.ts'

// The string may contain an alias after the table's name.
const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\.(insert|update|delete|replace)(?:Into|Table|From)\(\s*['"](\w+)[^'"]*['"]/,
    target: (match) => `table:${match[2]}`,
    verb: (match) => (match[1] ?? '').toUpperCase(),
    sql: true,
  },
  {
    kind: 'read',
    re: /\.selectFrom\(\s*['"](\w+)[^'"]*['"]/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'SELECT',
    sql: true,
  },
]

export const kysely: Pack = {
  id: 'typescript/data/kysely',
  name: 'Kysely',
  libraries: { kysely: ['Kysely', 'orm'] },
  roles: [{ layer: 'data', imports: /^kysely$/ }],
  ops,
  example: { data: [example] },
}
