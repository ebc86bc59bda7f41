import type { DataWriter } from '../../example-contract.ts'
import { text } from '../../example-text.ts'
import { importLine, modelNames } from './app.ts'

const SEQUELIZE_MODELS = 'src/models/index.ts'

export const sequelize: DataWriter = {
  name: 'Sequelize',
  files(models) {
    const definitions = models.flatMap(({ name, table, fields }) => [
      `export const ${name} = sequelize.define('${name}', {`,
      ...fields.map((field) => `  ${field}: DataTypes.STRING,`),
      `}, { tableName: '${table}' });`,
      '',
    ])
    const client = [
      "import { DataTypes, Sequelize } from 'sequelize';",
      '',
      'export const sequelize = new Sequelize(process.env.DATABASE_URL!);',
      '',
    ]
    return new Map([[SEQUELIZE_MODELS, text(client, definitions)]])
  },
  imports: (file, models) => [importLine(file, modelNames(models), SEQUELIZE_MODELS)],
  write: ({ name }, verb) =>
    verb === 'insert' ? `await ${name}.create(input);` : `await ${name}.update(input, { where: { id: 1 } });`,
  read: ({ name }) => `await ${name}.findAll();`,
}
