import type { AtlasTable } from '../../../common/records/atlas.ts'
import { addOnce } from '../../base/add-once.ts'
import type { FindIn } from '../../git/files/committed-files.ts'
import { SCHEMAS } from '../../packs/registry.ts'
import { tableKey } from '../effects/tables.ts'

/** Returns the tables that schema files declare, without their readers and writers. */
export function tablesOf(paths: readonly string[], find: FindIn): AtlasTable[] {
  const tables = new Map<string, AtlasTable>()
  const files = paths.filter((path) => SCHEMAS.some((schema) => schema.files(path)))
  const found = find(files, 'tables', (text, path) =>
    SCHEMAS.filter((schema) => schema.files(path)).flatMap((schema) => schema.tables(text, path)),
  )
  for (const [at, path] of files.entries())
    for (const { name, source, line, fields = [], aliases = [] } of found[at]!) {
      const key = tableKey(name)
      const table = tables.get(key) ?? { key, name, sources: [], fields: [], readers: [], writers: [] }
      tables.set(key, table)
      table.sources.push({ source, file: path, line })
      addOnce(table.fields, ...fields)
      const others = aliases.filter((alias) => tableKey(alias) !== key)
      if (others.length > 0) table.aliases = [...new Set([...(table.aliases ?? []), ...others])]
    }
  return [...tables.values()]
}
