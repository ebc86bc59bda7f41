import type { OpRule, Pack, SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { sequelize as example } from '../examples/sequelize.ts'
import { definitions, isModelFile } from './models.ts'

const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\b([A-Z]\w*)\.(create|bulkCreate|update|destroy|upsert|findOrCreate)\(/,
    target: (match) => `table:${match[1]}`,
    verb: (match) => (match[2] === 'destroy' ? 'DELETE' : sqlVerb(match[2] ?? '')),
    weak: true,
  },
  {
    kind: 'read',
    re: /\b([A-Z]\w*)\.(?:findAll|findOne|findByPk|findById|findAndCountAll|count|find)\(/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'SELECT',
    weak: true,
  },
]

const DEFINE = /\bsequelize\.define\(\s*['"](\w+)['"]/g
const TABLE_NAME = /\btableName:\s*['"](\w+)['"]/

const tables = (text: string): SchemaTable[] =>
  definitions(text, DEFINE).map(({ match, line, body }) => {
    const [, model = ''] = match
    const [, table = model] = TABLE_NAME.exec(body) ?? []
    return { name: table, source: 'Sequelize model', line, aliases: [model] }
  })

export const sequelize: Pack = {
  id: 'typescript/data/sequelize',
  name: 'Sequelize',
  libraries: { sequelize: ['Sequelize', 'orm'] },
  roles: [{ layer: 'data', imports: /^sequelize(?:-typescript)?$/ }],
  ops,
  schema: { files: isModelFile, tables },
  example: { data: [example] },
}
