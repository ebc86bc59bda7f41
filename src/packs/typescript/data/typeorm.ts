import { lineAt, type OpRule, type Pack, type SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { typeorm as example } from '../examples/typeorm.ts'
import { isModelFile, modelOf } from './models.ts'

const target = (match: RegExpExecArray) => `table:${modelOf(match[1] ?? '')}`
const verb = (match: RegExpExecArray) => sqlVerb(match[2] ?? '')

// Services, lists and pages have these methods too: the receiver's name has to say that it stands for a table.
const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\b(\w+(?:Model|Collection|Repository|Repo))\.(save|remove)\s*\(/,
    target,
    verb,
    weak: true,
  },
  {
    kind: 'write',
    re: /\b(\w+(?:Repository|Repo))\.(insert|update|delete|upsert|softDelete)\s*\(/,
    target,
    verb,
    weak: true,
  },
  {
    kind: 'read',
    re: /\b(\w+(?:Repository|Repo))\.(?:find|findOne|findBy|findOneBy|count|exists)\s*\(/,
    target,
    verb: () => 'SELECT',
    weak: true,
  },
]

// `@Entity('orders')`, `@Entity({ name: 'orders' })`; other decorators may follow.
const ENTITY =
  /@Entity\(\s*(?:['"](\w+)['"]|\{(?:[^{}]*\bname:\s*['"](\w+)['"])?[^{}]*\})?[^()]*\)\s*(?:@\w+\((?:[^()]|\([^()]*\))*\)\s*)*(?:export\s+)?class\s+(\w+)/g

const tables = (text: string): SchemaTable[] =>
  Array.from(text.matchAll(ENTITY), (match) => {
    const [, table, named = table, name = ''] = match
    return { name: named ?? name, source: 'TypeORM entity', line: lineAt(text, match.index), aliases: [name] }
  })

export const typeorm: Pack = {
  id: 'typescript/data/typeorm',
  name: 'TypeORM',
  libraries: { typeorm: ['TypeORM', 'orm'] },
  roles: [{ layer: 'data', imports: /^typeorm$/ }],
  ops,
  schema: { files: isModelFile, tables },
  example: { data: [example] },
}
