import type { DataWriter, ExampleModel } from '../../example-contract.ts'
import { tableDefinitions } from '../../example-text.ts'
import { goFile, MODULE } from './app.ts'

export function insertStatement({ table, fields }: ExampleModel): string {
  const parameters = fields.map((_field, index) => `$${index + 1}`)
  return `INSERT INTO ${table} (${fields.join(', ')}) VALUES (${parameters.join(', ')})`
}
export const updateStatement = ({ table, fields }: ExampleModel) =>
  `UPDATE ${table} SET ${fields[0]} = $1 WHERE id = $2`
export const selectStatement = ({ table, fields }: ExampleModel) => `SELECT id, ${fields.join(', ')} FROM ${table}`

const payload = (field: string | undefined) => `payload["${field}"]`

export const databaseSql: DataWriter = {
  name: 'database/sql',
  files: (models) =>
    new Map([
      ['internal/db/db.go', goFile('db', ['database/sql'], ['var DB *sql.DB'])],
      ['migrations/0001_tables.sql', tableDefinitions(models)],
    ]),
  imports: () => [`${MODULE}/internal/db`],
  write: (model, verb) =>
    verb === 'insert'
      ? `db.DB.Exec("${insertStatement(model)}", ${model.fields.map(payload).join(', ')})`
      : `db.DB.Exec("${updateStatement(model)}", ${payload(model.fields[0])}, ${payload('id')})`,
  read: (model) => `db.DB.Query("${selectStatement(model)}")`,
}
