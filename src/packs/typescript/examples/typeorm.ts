import type { DataWriter, ExampleModel } from '../../example-contract.ts'
import { camel, text } from '../../example-text.ts'
import { importLine, indented, modelNames } from './app.ts'

const ENTITIES = 'src/entities.ts'
const TYPEORM_CLIENT = 'src/db.ts'
const repository = ({ name }: ExampleModel) => `${camel(name)}Repository`

export const typeorm: DataWriter = {
  name: 'TypeORM',
  files(models) {
    const entities = models.flatMap(({ name, table, fields }) => [
      `@Entity('${table}')`,
      `export class ${name} {`,
      ...indented(['@PrimaryGeneratedColumn()', 'id!: number;']),
      ...fields.flatMap((field) => ['', ...indented(['@Column()', `${field}!: string;`])]),
      '}',
      '',
    ])
    return new Map([
      [ENTITIES, text("import { Column, Entity, PrimaryGeneratedColumn } from 'typeorm';", '', entities)],
      [
        TYPEORM_CLIENT,
        text(
          "import { DataSource } from 'typeorm';",
          '',
          "export const dataSource = new DataSource({ type: 'postgres' });",
        ),
      ],
    ])
  },
  imports: (file, models) => [
    importLine(file, 'dataSource', TYPEORM_CLIENT),
    importLine(file, modelNames(models), ENTITIES),
    '',
    ...models.map((model) => `const ${repository(model)} = dataSource.getRepository(${model.name});`),
  ],
  write: (model, verb) =>
    verb === 'insert' ? `await ${repository(model)}.insert(input);` : `await ${repository(model)}.update(1, input);`,
  read: (model) => `await ${repository(model)}.find();`,
}
