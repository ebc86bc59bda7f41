// Shared by the sample applications of all languages: names, groups of routes, imports of services, SQL.
import { groupBy } from '../../common/group-by.ts'
import type { ExampleContext, ExampleModel, ExampleRoute } from './example-contract.ts'

export const text = (...lines: readonly (string | readonly string[])[]): string =>
  `${lines.flat().join('\n').trimEnd()}\n`

export const indentedBy =
  (indent: string) =>
  (lines: readonly string[]): string[] =>
    lines.map((line) => line && `${indent}${line}`)

export const pascal = (name: string): string => name.charAt(0).toUpperCase() + name.slice(1)
export const camel = (name: string): string => name.charAt(0).toLowerCase() + name.slice(1)
/** Keeps consecutive capitals together. */
export const snake = (name: string): string => name.replace(/([a-z\d])([A-Z])/g, '$1_$2').toLowerCase()

export function named<T extends { name: string }>(items: readonly T[], name: string): T {
  const item = items.find((candidate) => candidate.name === name)
  if (!item) throw new Error(`The sample application has no "${name}".`)
  return item
}

/** By first path segment. */
export const routeGroups = (routes: readonly ExampleRoute[]): Map<string, ExampleRoute[]> =>
  groupBy(routes, ({ path }) => path.split('/')[1] ?? '')

export const subPath = ({ path }: ExampleRoute): string => `/${path.split('/').slice(2).join('/')}`

/** A route or a job. */
type Caller = { service: string }

export const serviceOf = (context: ExampleContext, caller: Caller) => named(context.spec.services, caller.service)

/** Without duplicates. */
export const serviceImports = (context: ExampleContext, file: string, callers: readonly Caller[]): string[] => [
  ...new Set(callers.map((caller) => context.importService(file, serviceOf(context, caller)))),
]

export const tableDefinitions = (models: readonly ExampleModel[]): string =>
  text(
    models
      .map(({ table, fields }) => {
        const columns = ['  id SERIAL PRIMARY KEY', ...fields.map((field) => `  ${field} TEXT`)]
        return `CREATE TABLE ${table} (\n${columns.join(',\n')}\n);`
      })
      .join('\n\n'),
  )
