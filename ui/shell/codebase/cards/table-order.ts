import type { AtlasTable } from '../../../../common/records/atlas.ts'

export type TableKey = 'name' | 'writers' | 'readers' | 'source'

export interface TableSort {
  key: TableKey
  /** 1 is ascending, -1 descending. */
  dir: 1 | -1
}

const VALUES: Record<TableKey, (table: AtlasTable) => string | number> = {
  name: (table) => table.name,
  writers: (table) => table.writers.length,
  readers: (table) => table.readers.length,
  source: (table) => table.sources[0]?.file ?? '',
}

export function sortTables(tables: readonly AtlasTable[], { key, dir }: TableSort): AtlasTable[] {
  const value = VALUES[key]
  return tables.toSorted((a, b) => {
    const [one, other] = [value(a), value(b)]
    return one === other ? 0 : one < other ? -dir : dir
  })
}

/**
 * Returns the order after a click on a column's header. The current column is reversed; others start with names
 * ascending and counts descending.
 */
export function nextSort(sort: TableSort, key: TableKey): TableSort {
  if (sort.key === key) return { key, dir: sort.dir === 1 ? -1 : 1 }
  return { key, dir: key === 'name' || key === 'source' ? 1 : -1 }
}
