import { expect, test } from 'vitest'
import { stackOf } from './stack.ts'

test('only lists technologies that the application itself uses', () => {
  const files: Record<string, string> = {
    'docs/package.json': '{ "dependencies": { "next": "1" } }',
    'pyproject.toml': 'dependencies = ["flask>=3"]\n[project.optional-dependencies]\npostgres = ["psycopg2>=2"]\n',
    'go.mod': 'require (\n\tgorm.io/gorm v1.25.0\n\tgithub.com/jackc/pgx/v5 v5.5.0 // indirect\n)\n',
    'migrations/1.sql': 'CREATE TABLE "orders" ("serialized_cart" TEXT);',
  }
  const stack = stackOf(Object.keys(files), (paths, _, read) => paths.map((path) => read(files[path] ?? '', path)))
  expect(stack.map(({ name }) => name)).toEqual(['Flask', 'psycopg2', 'GORM', 'Go', 'Python'])
})
