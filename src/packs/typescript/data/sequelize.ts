import type { OpRule, Pack, SchemaTable } from '../../contract.ts'
import { sequelize as example } from '../examples/sequelize.ts'
import { callOn, definitions, isModelFile, ownRows, targetOfCall, verbOfCall } from './models.ts'

// A class isn't a member of an object: `this.Files` is a collection of its own.
const MODEL = String.raw`(?<!\bthis\.)[A-Z]\w*|\w+Model`

const ops: OpRule[] = [
  {
    kind: 'write',
    re: callOn(MODEL, 'create|bulkCreate|update|destroy|upsert|findOrCreate'),
    target: targetOfCall,
    verb: (match) => (match[1] === 'destroy' ? 'DELETE' : verbOfCall(match)),
    weak: true,
  },
  {
    kind: 'read',
    // Lists have a method `find`, too, but it takes a function.
    re: callOn(
      MODEL,
      String.raw`findAll|findOne|findByPk|findById|findAndCountAll|count|find(?!\(\s*(?:async\b|function\b|\(|\w+\s*=>))`,
    ),
    target: targetOfCall,
    verb: () => 'SELECT',
    weak: true,
  },
  {
    kind: 'schema',
    // For migrations. TypeORM uses the same names.
    re: /\bquery(?:Interface|Runner)\.(?:add|remove|drop|rename|change)Column\(\s*['"](\w+)['"]/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'ALTER TABLE',
    sql: true,
  },
]

const DEFINE = /\bsequelize\.define\(\s*['"](\w+)['"]/g
const TABLE_NAME = /\btableName:\s*['"](\w+)['"]/

// `@Table({ tableName: 'orders' }) class Order extends Model`
const DECORATED = /@Table\(/g
const NEXT_CLASS = /\bclass\s+(\w+)/
// `Order.init({ … }, { sequelize, modelName: 'order' })`, also in the class itself
const CLASS = /\bclass\s+(\w+)\s+extends\s+(?:\w+\.)?Model\b/
const INIT = /\b(\w+)\.init\(/g
const MODEL_NAME = /\bmodelName:\s*['"](\w+)['"]/

/** By default, the table of `order` is called `orders`. */
const pluralOf = (model: string): string => `${model.replace(/(?:ch|s|sh|x)$/, '$&e').replace(/(?<![aeiou])y$/, 'ie')}s`

function tables(text: string): SchemaTable[] {
  const named = (model: string, line: number, body: string): SchemaTable => {
    const [, name = model] = MODEL_NAME.exec(body) ?? []
    const [, table] = TABLE_NAME.exec(body) ?? []
    const aliases = new Set([model, name, ...(table ? [] : [pluralOf(name)])])
    return { name: table ?? name, source: 'Sequelize model', line, aliases: [...aliases] }
  }
  const defined = definitions(text, DEFINE).map(({ match, line, body }) => named(match[1] ?? '', line, body))
  const decorated = definitions(text, DECORATED).flatMap(({ match, line, body }) => {
    const [, model] = NEXT_CLASS.exec(text.slice(match.index + match[0].length + body.length)) ?? []
    return model ? named(model, line, body) : []
  })
  // Other libraries have models without this option.
  const [, own] = (/\bsequelize\b/.test(text) && CLASS.exec(text)) || []
  const begun = own
    ? definitions(text, INIT).map(({ match: [, on = own], line, body }) =>
        named(/^(?:super|this)$/.test(on) ? own : on, line, body),
      )
    : []
  return [...defined, ...decorated, ...begun]
}

export const sequelize: Pack = {
  id: 'typescript/data/sequelize',
  name: 'Sequelize',
  libraries: { sequelize: ['Sequelize', 'orm'] },
  roles: [{ layer: 'data', imports: /^sequelize(?:-typescript)?$/ }],
  ops,
  instances: ownRows,
  schema: { files: isModelFile, tables },
  example: { data: [example] },
}
