import { type AppLanguage, appWriter } from '../../example-app.ts'
import { indentedBy, pascal, text } from '../../example-text.ts'

export const MODULE = 'example.com/shop'

const indented = indentedBy('\t')

/** Standard libraries come first. Paths with an alias (`pg "example.com/pg"`) already have quotes. */
function importBlock(paths: readonly string[]): string[] {
  if (!paths.length) return []
  const all = [...new Set(paths)].sort()
  const sorted = [...all.filter((path) => !path.includes('.')), ...all.filter((path) => path.includes('.'))]
  return ['import (', ...indented(sorted.map((path) => (path.includes('"') ? path : `"${path}"`))), ')', '']
}

export const goFile = (name: string, imports: readonly string[], lines: readonly string[]): string =>
  text(`package ${name}`, '', importBlock(imports), lines)

/** Ends with an empty line. */
export const block = (opening: string, lines: readonly string[]): string[] => [
  `${opening} {`,
  ...indented(lines),
  '}',
  '',
]

const call: AppLanguage['call'] = ({ module, name }) => `${module}.${pascal(name)}(payload)`

export const goApp = appWriter({
  files: new Map([['go.mod', text(`module ${MODULE}`, '', 'go 1.22')]]),
  moduleFile: (module) => `internal/${module}/service.go`,
  head: (module, imports, external) => [
    `package ${module}`,
    '',
    ...importBlock(external ? ['net/http', ...imports] : imports),
  ],
  service: (name, statements) =>
    block(`func ${name}(payload map[string]any) map[string]any`, [...statements, 'return payload']),
  importService: (_file, { module }) => `${MODULE}/internal/${module}`,
  call,
  callFrom: (module, service) => (service.module === module ? `${pascal(service.name)}(payload)` : call(service)),
  request: (url) => `http.Post("${url}", "application/json", nil)`,
  name: pascal,
})
