import type { DataWriter } from '../../example-contract.ts'
import { camel, text } from '../../example-text.ts'
import { importLine } from './app.ts'

const PRISMA_CLIENT = 'src/db.ts'
const PRISMA_SOURCE = `datasource db {
  provider = "postgresql"
  url = env("DATABASE_URL")
}
`

export const prisma: DataWriter = {
  name: 'Prisma',
  files(models) {
    const schema = models.flatMap(({ name, table, fields }) => [
      `model ${name} {`,
      '  id Int @id @default(autoincrement())',
      ...fields.map((field) => `  ${field} String`),
      `  @@map("${table}")`,
      '}',
      '',
    ])
    return new Map([
      ['prisma/schema.prisma', text(PRISMA_SOURCE, schema)],
      [
        PRISMA_CLIENT,
        text("import { PrismaClient } from '@prisma/client';", '', 'export const prisma = new PrismaClient();'),
      ],
    ])
  },
  imports: (file) => [importLine(file, 'prisma', PRISMA_CLIENT)],
  write: ({ name }, verb) =>
    verb === 'insert'
      ? `await prisma.${camel(name)}.create({ data: input });`
      : `await prisma.${camel(name)}.update({ where: { id: 1 }, data: input });`,
  read: ({ name }) => `await prisma.${camel(name)}.findMany();`,
}
