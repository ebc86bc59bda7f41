import { lineAt, type OpRule, type Pack, type SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { typeorm as example } from '../examples/typeorm.ts'
import { callOn, isModelFile, targetOfCall, verbOfCall } from './models.ts'

// Services and lists have the same methods, so the receiver must be named like a repository.
const REPOSITORY = String.raw`\w+(?:Repository|Repo)`
const WRITES = 'insert|update|delete|upsert|softDelete'

// `db.getRepository(Order).save(order)`, `db.manager.save(Order, order)`
const onEntity = (methods: string) =>
  new RegExp(
    String.raw`(?:\bgetRepository\(\s*(?:\w+,\s*)?([A-Z]\w*)\s*\)\s*\.|[mM]anager\.(?=\w+\(\s*([A-Z]\w*)\s*[,)]))(${methods})\s*\(`,
  )
const entity = (match: RegExpExecArray) => `table:${match[1] ?? match[2]}`

const ops: OpRule[] = [
  {
    kind: 'write',
    re: callOn(String.raw`\w+(?:Model|Collection|Repository|Repo)`, 'save|remove'),
    target: targetOfCall,
    verb: verbOfCall,
    weak: true,
  },
  { kind: 'write', re: callOn(REPOSITORY, WRITES), target: targetOfCall, verb: verbOfCall, weak: true },
  {
    kind: 'read',
    re: callOn(REPOSITORY, 'find|findOne|findBy|findOneBy|count|exists'),
    target: targetOfCall,
    verb: () => 'SELECT',
    weak: true,
  },
  {
    kind: 'write',
    re: onEntity(`save|remove|${WRITES}`),
    target: entity,
    verb: (match) => sqlVerb(match[3] ?? ''),
    weak: true,
  },
  {
    kind: 'read',
    re: onEntity(String.raw`(?:find|count|exist|createQueryBuilder)\w*`),
    target: entity,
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
