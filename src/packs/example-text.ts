// What the sample applications of all languages share: names, groups of routes, ways to the services, SQL.
import { groupBy } from '../../common/group-by.ts'
import type { ExampleContext, ExampleModel, ExampleRoute } from './example-contract.ts'

/** A file's text. */
export const text = (...lines: readonly (string | readonly string[])[]): string =>
  `${lines.flat().join('\n').trimEnd()}\n`

export const indentedBy =
  (indent: string) =>
  (lines: readonly string[]): string[] =>
    lines.map((line) => line && `${indent}${line}`)

export const pascal = (name: string): string => name.charAt(0).toUpperCase() + name.slice(1)
export const camel = (name: string): string => name.charAt(0).toLowerCase() + name.slice(1)
/** A run of capitals stays together. */
export const snake = (name: string): string => name.replace(/([a-z\d])([A-Z])/g, '$1_$2').toLowerCase()

export function named<T extends { name: string }>(items: readonly T[], name: string): T {
  const item = items.find((candidate) => candidate.name === name)
  if (!item) throw new Error(`The sample application has no "${name}".`)
  return item
}

/** The routes by their first segment. */
export const routeGroups = (routes: readonly ExampleRoute[]): Map<string, ExampleRoute[]> =>
  groupBy(routes, ({ path }) => path.split('/')[1] ?? '')

/** A route's path inside its group. */
export const subPath = ({ path }: ExampleRoute): string => `/${path.split('/').slice(2).join('/')}`

/** A route or a job. */
type Caller = { service: string }

export const serviceOf = (context: ExampleContext, caller: Caller) => named(context.spec.services, caller.service)

/** What a file writes to reach the services of its routes or jobs, each once. */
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
