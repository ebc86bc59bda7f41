import { lineAt, type OpRule, type Pack, type SchemaTable } from '../../contract.ts'
import { mongoose as example } from '../examples/mongoose.ts'
import { callOn, isModelFile, modelOf, targetOfCall, verbOfCall } from './models.ts'

const METHODS = [
  'insertOne',
  'insertMany',
  'updateOne',
  'updateMany',
  'deleteOne',
  'deleteMany',
  'replaceOne',
  'bulkWrite',
  'findOneAndUpdate',
  'findOneAndReplace',
  'findOneAndDelete',
  'findByIdAndUpdate',
  'findByIdAndDelete',
]

const SOURCE = 'Mongoose model'

const ops: OpRule[] = [
  {
    kind: 'write',
    re: callOn(String.raw`\w+`, METHODS.join('|')),
    target: targetOfCall,
    verb: verbOfCall,
    weak: SOURCE,
  },
  {
    kind: 'write',
    // `Order.find({ paid: false }).remove()`
    re: /\b(\w+)\.find(?:One|ById)?\(.{0,300}\)\.(?:remove|deleteOne|deleteMany)\(/,
    target: (match) => `table:${modelOf(match[1] ?? '')}`,
    verb: () => 'DELETE',
    weak: SOURCE,
  },
  {
    kind: 'write',
    re: /\bnew\s+(?:\w+\.)*(\w+)\(.*\)\.save\(/,
    target: (match) => `table:${modelOf(match[1] ?? '')}`,
    verb: () => 'INSERT',
    weak: true,
  },
]

// NestJS: `@Schema({ collection: 'orders' }) export class Order`
const SCHEMA_CLASS = /@Schema\(\s*(\{(?:[^{}]|\{[^{}]*\})*\})?\s*\)\s*(?:export\s+)?class\s+(\w+)/g

const MODEL = /(?:\b(?:const|let)\s+([\w$]+)\s*=\s*)?(?:\bmongoose\.|(?<![\w$.]))model(?:<[^()]*>)?\(\s*['"](\w+)['"]/g

const tables = (text: string): SchemaTable[] => [
  ...Array.from(text.matchAll(MODEL), (match) => {
    const [, variable, name = ''] = match
    const aliases = [variable ?? [], modelOf(name)].flat().filter((alias) => alias !== name)
    return { name, source: SOURCE, line: lineAt(text, match.index), ...(aliases.length > 0 && { aliases }) }
  }),
  ...Array.from(text.matchAll(SCHEMA_CLASS), ({ 1: options = '', 2: model = '', index }) => {
    const [, name = model] = /\bcollection:\s*['"](\w+)['"]/.exec(options) ?? []
    return { name, source: SOURCE, line: lineAt(text, index), aliases: [...new Set([model, modelOf(model)])] }
  }),
]

// Editors have a class `Schema`, too.
const SCHEMA = /^(?=[\s\S]*['"]mongoose['"])[\s\S]*?\bnew\s+(?:mongoose\.)?Schema\s*[<(]/
const SCHEMA_FILE = /\.schema\.ts$|(?:^|\/)(?:collections|schemas)\/.+\.[jt]s$/

export const mongodb: Pack = {
  id: 'typescript/data/mongodb',
  name: 'MongoDB and Mongoose',
  libraries: { mongoose: ['Mongoose', 'orm'], mongodb: ['MongoDB driver', 'database'] },
  roles: [
    { layer: 'data', imports: /^(?:mongoose|mongodb)$/ },
    { layer: 'data', registers: SCHEMA },
  ],
  ops,
  schema: { files: (path) => isModelFile(path) || SCHEMA_FILE.test(path), tables },
  example: { data: [example] },
}
