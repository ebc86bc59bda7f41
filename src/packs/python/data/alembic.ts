import { lineAt, type OpRule, type Pack, type SchemaTable } from '../../contract.ts'
import { removedTables } from '../../shared/migrations.ts'
import { alembic as example } from '../examples/sqlalchemy.ts'

export const MIGRATION = /(^|\/)(alembic|migrations)\/versions\/[^/]+\.py$/

const tableVerbs: Record<string, string> = { create: 'CREATE TABLE', drop: 'DROP TABLE' }

const ops: OpRule[] = [
  {
    kind: 'schema',
    re: /\bop\.(create|drop|rename)_table\(\s*['"](\w+)['"]/,
    target: (match) => `table:${match[2]}`,
    verb: ({ 1: operation = '' }) => tableVerbs[operation] ?? 'ALTER TABLE',
    sql: true,
  },
  {
    kind: 'schema',
    re: /\bop\.(?:add_column|drop_column|alter_column)\(\s*['"](\w+)['"]/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'ALTER TABLE',
    sql: true,
  },
  {
    kind: 'schema',
    // The first argument is the name of the index or constraint, the second one the table.
    re: /\bop\.create_(?:index|foreign_key|unique_constraint|check_constraint)\(\s*['"][^'"]*['"]\s*,\s*['"](\w+)['"]/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'ALTER TABLE',
    sql: true,
  },
]

function tables(text: string): SchemaTable[] {
  return [...text.matchAll(/\bop\.create_table\(\s*['"](\w+)['"]/g)].map((match) => {
    // The call ends at a parenthesis on its own line, or before the next call.
    const [call = ''] = text.slice(match.index).split(/\n[ \t]*(?:\)|op\.)/, 1)
    return {
      name: match[1] ?? '',
      source: 'Alembic migration',
      line: lineAt(text, match.index),
      fields: [...call.matchAll(/\bColumn\(\s*['"](\w+)['"]/g)].map((column) => column[1] ?? ''),
    }
  })
}

export const alembic: Pack = {
  id: 'python/data/alembic',
  name: 'Alembic',
  libraries: { alembic: ['Alembic', 'database'] },
  ops,
  schema: {
    files: (path) => MIGRATION.test(path),
    tables,
    removed: removedTables,
  },
  example: { data: [example] },
}
