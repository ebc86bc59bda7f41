import { posix } from 'node:path'
import { appWriter } from '../../example-app.ts'
import type { ExampleModel } from '../../example-contract.ts'
import { indentedBy } from '../../example-text.ts'

const serviceFile = (module: string) => `src/services/${module}.ts`

export const indented = indentedBy('  ')

export const modelNames = (models: readonly ExampleModel[]): string => models.map(({ name }) => name).join(', ')

export function importLine(from: string, names: string, to: string): string {
  const path = posix.relative(posix.dirname(from), to).replace(/\.ts$/, '.js')
  return `import { ${names} } from '${path.startsWith('.') ? path : `./${path}`}';`
}

export const typescriptApp = appWriter({
  files: new Map(),
  moduleFile: serviceFile,
  head: (_module, imports) => [...imports, ''],
  service: (name, statements) => [
    `export async function ${name}(input: Record<string, unknown> = {}) {`,
    ...indented([...statements, 'return input;']),
    '}',
    '',
  ],
  importService: (file, service) => importLine(file, service.name, serviceFile(service.module)),
  call: ({ name }) => `${name}(input)`,
  callFrom: (_module, { name }) => `await ${name}(input);`,
  request: (url) => `await fetch('${url}', { method: 'POST', body: JSON.stringify(input) });`,
  name: (name) => name,
})
