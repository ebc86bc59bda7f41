import type { OpRule, Pack, SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { knex as example } from '../examples/sql-clients.ts'
import { definitions, isModelFile } from './models.ts'

const SCHEMA_VERBS = new Map([
  ['create', 'CREATE TABLE'],
  ['drop', 'DROP TABLE'],
])

const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\b(?:knex|db|trx)\(\s*['"](\w+)['"]\s*\)[^;]*?\.(insert|update|del|delete|upsert|increment|decrement)\s*\(/,
    target: (match) => `table:${match[1]}`,
    verb: (match) => sqlVerb(match[2] ?? ''),
    sql: true,
  },
  {
    kind: 'schema',
    // Kysely and Sequelize use the same names.
    re: /\.(create|alter|drop|rename)Table(?:IfExists|IfNotExists)?\(\s*['"](\w+)['"]/,
    target: (match) => `table:${match[2]}`,
    verb: (match) => SCHEMA_VERBS.get(match[1] ?? '') ?? 'ALTER TABLE',
    sql: true,
  },
]

const MIGRATION = /(?:^|\/)migrations?\/.+\.[jt]s$/
const TABLE = /\.createTable(?:IfNotExists)?\(\s*['"](\w+)['"]\s*,?/g
// `table.string('name')`
const COLUMN = /^[ \t]*\w+\s*\.\s*(?!foreign|index|unique|primary|drop)\w+\(\s*['"](\w+)['"]/gm

const tables = (text: string): SchemaTable[] =>
  definitions(text, TABLE).map(({ match, line, body }) => ({
    name: match[1] ?? '',
    source: 'Migration',
    line,
    fields: Array.from(body.matchAll(COLUMN), ([, column = '']) => column),
  }))

export const knex: Pack = {
  id: 'typescript/data/knex',
  name: 'Knex',
  libraries: { knex: ['Knex', 'orm'] },
  roles: [{ layer: 'data', imports: /^knex$/ }],
  ops,
  schema: { files: (path) => MIGRATION.test(path) || isModelFile(path), tables },
  example: { data: [example] },
}
