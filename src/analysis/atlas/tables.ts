import type { AtlasTable } from '../../../common/records/atlas.ts'
import { SCHEMAS } from '../../packs/registry.ts'
import { tableKey } from '../effects/tables.ts'
import { addOnce } from '../reading/run.ts'

/** The tables that the schemas among the files declare, still without readers and writers. */
export function tablesOf(paths: readonly string[], read: (path: string) => string): AtlasTable[] {
  const tables = new Map<string, AtlasTable>()
  for (const path of paths) {
    const schemas = SCHEMAS.filter((schema) => schema.files(path))
    if (schemas.length === 0) continue
    const text = read(path)
    for (const { name, source, line, fields = [], aliases = [] } of schemas.flatMap((each) =>
      each.tables(text, path),
    )) {
      const key = tableKey(name)
      const table = tables.get(key) ?? { key, name, sources: [], fields: [], readers: [], writers: [] }
      tables.set(key, table)
      table.sources.push({ source, file: path, line })
      addOnce(table.fields, ...fields)
      const others = aliases.filter((alias) => tableKey(alias) !== key)
      if (others.length > 0) table.aliases = [...new Set([...(table.aliases ?? []), ...others])]
    }
  }
  return [...tables.values()]
}
