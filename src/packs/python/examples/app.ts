import { appWriter } from '../../example-app.ts'
import { indentedBy, snake } from '../../example-text.ts'

export const indented = indentedBy('    ')

/** Begins with two empty lines. */
export const definition = (opening: readonly string[], body: readonly string[]): string[] => [
  '',
  '',
  ...opening,
  ...indented(body),
]

export const pythonApp = appWriter({
  files: new Map([
    ['app/__init__.py', ''],
    ['app/services/__init__.py', ''],
  ]),
  moduleFile: (module) => `app/services/${module}.py`,
  head: (_module, imports, external) => [...(external ? ['import httpx', ''] : []), ...imports, ''],
  service: (name, statements) => ['', `def ${name}(payload=None):`, ...indented([...statements, 'return payload']), ''],
  importService: (_file, { module, name }) => `from app.services.${module} import ${snake(name)}`,
  call: ({ name }) => `${snake(name)}(payload)`,
  callFrom: (_module, { name }) => `${snake(name)}(payload)`,
  request: (url) => `httpx.post("${url}", json=payload)`,
  name: snake,
})
