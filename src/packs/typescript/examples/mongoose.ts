import type { DataWriter } from '../../example-contract.ts'
import { text } from '../../example-text.ts'
import { importLine, modelNames } from './app.ts'

const MONGOOSE_MODELS = 'src/models.ts'

export const mongoose: DataWriter = {
  name: 'Mongoose',
  files(models) {
    const definitions = models.map(({ name, fields }) => {
      const schema = fields.map((field) => `${field}: String`).join(', ')
      return `export const ${name} = mongoose.model('${name}', new mongoose.Schema({ ${schema} }));`
    })
    return new Map([[MONGOOSE_MODELS, text("import mongoose from 'mongoose';", '', definitions)]])
  },
  imports: (file, models) => [importLine(file, modelNames(models), MONGOOSE_MODELS)],
  write: ({ name }, verb) =>
    verb === 'insert' ? `await ${name}.create(input);` : `await ${name}.updateOne({ _id: 1 }, input);`,
  read: ({ name }) => `await ${name}.find({});`,
}
