import type { Pack } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { knex as example } from '../examples/sql-clients.ts'

export const knex: Pack = {
  id: 'typescript/data/knex',
  name: 'Knex',
  libraries: { knex: ['Knex', 'orm'] },
  roles: [{ layer: 'data', imports: /^knex$/ }],
  ops: [
    {
      kind: 'write',
      re: /\bknex\(\s*['"](\w+)['"]\s*\)[^;]*?\.(insert|update|del|delete|upsert)\s*\(/,
      target: (match) => `table:${match[1]}`,
      verb: (match) => sqlVerb(match[2] ?? ''),
    },
  ],
  example: { data: [example] },
}
