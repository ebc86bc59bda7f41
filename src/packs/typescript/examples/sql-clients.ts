import type { DataWriter, ExampleModel } from '../../example-contract.ts'
import { tableDefinitions, text } from '../../example-text.ts'
import { importLine } from './app.ts'

type SqlClient = Pick<DataWriter, 'name' | 'read'> & {
  /** The client's variable, and the file that creates it. */
  client: string
  file: string
  lines: readonly string[]
  insert(model: ExampleModel): string
  update(model: ExampleModel): string
}

/** The tables are created by SQL migrations. */
const sqlClient = ({ name, client, file, lines, insert, update, read }: SqlClient): DataWriter => ({
  name,
  files: (models) =>
    new Map([
      ['migrations/001_init.sql', tableDefinitions(models)],
      [file, text(lines)],
    ]),
  imports: (service) => [importLine(service, client, file)],
  write: (model, verb) => (verb === 'insert' ? insert(model) : update(model)),
  read,
})

export const kysely = sqlClient({
  name: 'Kysely',
  client: 'db',
  file: 'src/db.ts',
  lines: [
    "import { Kysely, PostgresDialect } from 'kysely';",
    '',
    'export const db = new Kysely<any>({ dialect: new PostgresDialect({}) });',
  ],
  insert: ({ table }) => `await db.insertInto('${table}').values(input).execute();`,
  update: ({ table }) => `await db.updateTable('${table}').set(input).execute();`,
  read: ({ table }) => `await db.selectFrom('${table}').selectAll().execute();`,
})

export const knex = sqlClient({
  name: 'Knex',
  client: 'knex',
  file: 'src/db.ts',
  lines: ["import createKnex from 'knex';", '', "export const knex = createKnex({ client: 'pg' });"],
  insert: ({ table }) => `await knex('${table}').insert(input);`,
  update: ({ table }) => `await knex('${table}').where({ id: 1 }).update(input);`,
  read: ({ table }) => `await knex('${table}').select('*');`,
})

export const supabase = sqlClient({
  name: 'Supabase',
  client: 'supabase',
  file: 'src/supabase.ts',
  lines: [
    "import { createClient } from '@supabase/supabase-js';",
    '',
    'export const supabase = createClient(process.env.SUPABASE_URL!, process.env.SUPABASE_KEY!);',
  ],
  insert: ({ table }) => `await supabase.from('${table}').insert(input);`,
  update: ({ table }) => `await supabase.from('${table}').update(input).eq('id', 1);`,
  read: ({ table }) => `await supabase.from('${table}').select('*');`,
})

export const pg = sqlClient({
  name: 'SQL with pg',
  client: 'pool',
  file: 'src/db.ts',
  lines: ["import pg from 'pg';", '', 'export const pool = new pg.Pool();'],
  insert: ({ table, fields: [first] }) =>
    `await pool.query(\`INSERT INTO ${table} (${first}) VALUES ($1)\`, [input.${first}]);`,
  update: ({ table, fields: [first] }) =>
    `await pool.query(\`UPDATE ${table} SET ${first} = $1 WHERE id = $2\`, [input.${first}, 1]);`,
  read: ({ table }) => `await pool.query(\`SELECT * FROM ${table}\`);`,
})
