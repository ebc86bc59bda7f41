import type { OpRule, Pack, SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { prisma as example } from '../examples/prisma.ts'

const SOURCE = 'prisma model'

const opsOn = (client: string): OpRule[] => [
  {
    kind: 'write',
    re: new RegExp(
      String.raw`${client}\.(\w+)\.(create|createMany|createManyAndReturn|update|updateMany|upsert|delete|deleteMany)\s*\(`,
    ),
    target: (match) => `table:${match[1]}`,
    verb: (match) => sqlVerb(match[2] ?? ''),
  },
  {
    kind: 'read',
    re: new RegExp(
      String.raw`${client}\.(\w+)\.(?:findUnique(?:OrThrow)?|findFirst(?:OrThrow)?|findMany|count|aggregate|groupBy)\s*\(`,
    ),
    target: (match) => `table:${match[1]}`,
    verb: () => 'SELECT',
  },
]

const ops: OpRule[] = [
  // `this.prisma.order`, `prismaService.order`
  ...opsOn(String.raw`\b(?:prisma\w*|db|tx|client)`),
  // `this.orders.model.order`
  ...opsOn(String.raw`[\w)]`).map((rule) => ({ ...rule, weak: SOURCE, texts: /prisma/i })),
]

function tables(text: string): SchemaTable[] {
  const found: SchemaTable[] = []
  let model: { name: string; line: number; fields: string[]; table?: string } | undefined
  for (const [index, line] of text.split('\n').entries()) {
    if (!model) {
      const [, name] = /^\s*model\s+(\w+)\s*\{/.exec(line) ?? []
      if (name) model = { name, line: index + 1, fields: [] }
    } else if (/^\s*\}/.test(line)) {
      const { name, table, ...rest } = model
      found.push({ name: table ?? name, source: SOURCE, ...rest, ...(table && { aliases: [name] }) })
      model = undefined
    } else {
      const [, table] = /^\s*@@map\("(\w+)"\)/.exec(line) ?? []
      const [, field] = /^\s*(\w+)\s+\w/.exec(line) ?? []
      if (table) model.table = table
      if (field) model.fields.push(field)
    }
  }
  return found
}

export const prisma: Pack = {
  id: 'typescript/data/prisma',
  name: 'Prisma',
  markers: [[/(?:^|\/)schema\.prisma$/, 'Prisma schema', 'orm']],
  libraries: { '@prisma/client': ['Prisma', 'orm'], prisma: ['Prisma', 'orm'] },
  roles: [{ layer: 'data', imports: /^@prisma\/client$/, uses: /\bPrismaClient\b/ }],
  ops,
  schema: { files: (path) => path.endsWith('.prisma'), tables },
  example: { data: [example] },
}
