import { lineAt, type OpRule, type Pack, type SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { mongoose as example } from '../examples/mongoose.ts'
import { isModelFile, modelOf } from './models.ts'

const METHODS = [
  'insertOne',
  'insertMany',
  'updateOne',
  'updateMany',
  'deleteOne',
  'deleteMany',
  'findOneAndUpdate',
  'findByIdAndUpdate',
  'findByIdAndDelete',
]

const ops: OpRule[] = [
  {
    kind: 'write',
    re: new RegExp(`\\b(\\w+)\\.(${METHODS.join('|')})\\s*\\(`),
    target: (match) => `table:${modelOf(match[1] ?? '')}`,
    verb: (match) => sqlVerb(match[2] ?? ''),
    weak: true,
  },
]

const MODEL = /(?:\b(?:const|let)\s+([\w$]+)\s*=\s*)?(?:\bmongoose\.|(?<![\w$.]))model(?:<[^()]*>)?\(\s*['"](\w+)['"]/g

const tables = (text: string): SchemaTable[] =>
  Array.from(text.matchAll(MODEL), (match) => {
    const [, variable, name = ''] = match
    const line = lineAt(text, match.index)
    return { name, source: 'Mongoose model', line, ...(variable && { aliases: [variable] }) }
  })

export const mongodb: Pack = {
  id: 'typescript/data/mongodb',
  name: 'MongoDB and Mongoose',
  libraries: { mongoose: ['Mongoose', 'orm'], mongodb: ['MongoDB driver', 'database'] },
  roles: [{ layer: 'data', imports: /^(?:mongoose|mongodb)$/ }],
  ops,
  schema: { files: isModelFile, tables },
  example: { data: [example] },
}
