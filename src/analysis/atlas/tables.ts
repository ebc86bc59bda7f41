import type { AtlasTable } from '../../../common/records/atlas.ts'
import { addOnce } from '../../base/add-once.ts'
import type { FindIn } from '../../git/files/committed-files.ts'
import type { RemovedTable, SchemaTable } from '../../packs/contract.ts'
import { SCHEMAS } from '../../packs/registry.ts'
import { appliedPart } from '../../packs/shared/migrations.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { keysOfModel, tableKey } from '../effects/tables.ts'
import { roleOf } from '../reading/roles.ts'

type Step = SchemaTable | RemovedTable

/** Migrations are numbered, not always with leading zeros. Generated files come last. */
const { compare } = new Intl.Collator('en', { numeric: true })
const byPath = (a: { path: string }, b: { path: string }): number =>
  Number(IGNORE.test(a.path)) - Number(IGNORE.test(b.path)) || compare(a.path, b.path)
const isMigration = ({ source }: { source: string }): boolean => /migration$/i.test(source)

/** Returns the tables that schema files declare and no later migration drops, without their readers and writers. */
export function tablesOf(paths: readonly string[], find: FindIn): AtlasTable[] {
  const files = paths.filter(
    (path) => SCHEMAS.some((schema) => schema.files(path)) && roleOf(path, { own: [] }, '') !== 'test',
  )
  const found = find(files, 'tables', stepsIn).flatMap((steps, at) =>
    steps.length > 0 ? { path: files[at]!, steps } : [],
  )
  const tables = new Map<string, AtlasTable>()
  for (const { path, steps } of found.sort(byPath))
    for (const step of steps) {
      if ('source' in step) declare(tables, path, step)
      else remove(tables, step)
    }
  for (const table of tables.values()) joinModel(tables, table)
  return [...tables.values()]
}

/** Joins a model with the table that migrations create for it: `Order` and `orders`. */
function joinModel(tables: Map<string, AtlasTable>, { key, name, sources, fields, aliases = [] }: AtlasTable): void {
  if (sources.some(isMigration)) return
  const table = keysOfModel(name).flatMap((each) => (each === key ? [] : (tables.get(each) ?? [])))[0]
  if (!table?.sources.some(isMigration)) return
  table.sources.push(...sources)
  addOnce(table.fields, ...fields)
  table.aliases = [...new Set([...(table.aliases ?? []), name, ...aliases])]
  tables.delete(key)
}

function stepsIn(whole: string, path: string): Step[] {
  const text = appliedPart(whole, path)
  const readers = SCHEMAS.filter((schema) => schema.files(path))
  const steps = readers.flatMap((schema): Step[] => [
    ...schema.tables(text, path),
    ...(schema.removed?.(text, path) ?? []),
  ])
  return steps.sort((a, b) => a.line - b.line)
}

const tableNamed = (tables: Map<string, AtlasTable>, name: string): AtlasTable => {
  const key = tableKey(name)
  const table = tables.get(key) ?? { key, name, sources: [], fields: [], readers: [], writers: [] }
  tables.set(key, table)
  return table
}

function declare(
  tables: Map<string, AtlasTable>,
  file: string,
  { name, source, line, fields = [], aliases = [] }: SchemaTable,
): void {
  const table = tableNamed(tables, name)
  table.sources.push({ source, file, line })
  addOnce(table.fields, ...fields)
  const others = aliases.filter((alias) => tableKey(alias) !== table.key)
  if (others.length > 0) table.aliases = [...new Set([...(table.aliases ?? []), ...others])]
}

/** Keeps a dropped table that a model still declares. */
function remove(tables: Map<string, AtlasTable>, { name, to }: RemovedTable): void {
  const table = tables.get(tableKey(name))
  if (!table || (to && tableKey(to) === table.key)) return
  const old = table.sources.filter(isMigration)
  table.sources = table.sources.filter((source) => !isMigration(source))
  if (to) {
    const renamed = tableNamed(tables, to)
    renamed.sources.push(...old)
    addOnce(renamed.fields, ...table.fields)
  }
  if (table.sources.length === 0) tables.delete(table.key)
}
