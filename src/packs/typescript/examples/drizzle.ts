import type { DataWriter, ExampleModel } from '../../example-contract.ts'
import { camel, text } from '../../example-text.ts'
import { importLine } from './app.ts'

const DRIZZLE_SCHEMA = 'src/db/schema.ts'
const DRIZZLE_CLIENT = 'src/db/client.ts'
const plural = ({ name }: ExampleModel) => `${camel(name)}s`

export const drizzle: DataWriter = {
  name: 'Drizzle',
  files(models) {
    const tables = models.flatMap((model) => [
      `export const ${plural(model)} = pgTable('${model.table}', {`,
      "  id: serial('id').primaryKey(),",
      ...model.fields.map((field) => `  ${field}: text('${field}'),`),
      '});',
      '',
    ])
    return new Map([
      [DRIZZLE_SCHEMA, text("import { pgTable, serial, text } from 'drizzle-orm/pg-core';", '', tables)],
      [
        DRIZZLE_CLIENT,
        text(
          "import { drizzle } from 'drizzle-orm/node-postgres';",
          '',
          'export const db = drizzle(process.env.DATABASE_URL!);',
        ),
      ],
    ])
  },
  imports: (file, models) => [
    importLine(file, 'db', DRIZZLE_CLIENT),
    importLine(file, models.map(plural).join(', '), DRIZZLE_SCHEMA),
  ],
  write: (model, verb) =>
    verb === 'insert'
      ? `await db.insert(${plural(model)}).values(input);`
      : `await db.update(${plural(model)}).set(input);`,
  read: (model) => `await db.select().from(${plural(model)});`,
}
