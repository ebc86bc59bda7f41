import type { OpRule, Pack, SchemaTable } from '../../contract.ts'
import { removedTables } from '../../shared/migrations.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { knex as example } from '../examples/sql-clients.ts'
import { definitions } from './models.ts'

const SCHEMA_VERBS = new Map([
  ['create', 'CREATE TABLE'],
  ['drop', 'DROP TABLE'],
])

const QUERY = String.raw`\b(?:knex|db|trx)(?:<[\w\[\]]+>)?\(\s*['"](\w+)(?:\s+as\s+\w+)?['"]\s*\)`
const WRITE = String.raw`[^;]*?\.(insert|update|del|delete|upsert|increment|decrement)\s*\(`
// A query that goes on may still write.
const READ = String.raw`[^;]*(?:\.(?:first|select|pluck|count|max|min|sum)\w*\(|(?<=\bawait\b.*);\s*$)`

const ops: OpRule[] = [
  {
    kind: 'write',
    re: new RegExp(QUERY + WRITE),
    target: (match) => `table:${match[1]}`,
    verb: (match) => sqlVerb(match[2] ?? ''),
    sql: true,
  },
  {
    kind: 'read',
    re: new RegExp(`${QUERY}(?!${WRITE})${READ}`),
    target: (match) => `table:${match[1]}`,
    verb: () => 'SELECT',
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
  schema: { files: (path) => /(?<!\.(?:spec|test))\.[cm]?[jt]s$/.test(path), tables, removed: removedTables },
  example: { data: [example] },
}
