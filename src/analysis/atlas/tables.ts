import type { AtlasTable } from '../../../common/records/atlas.ts'

/** The tables that the schemas among the files declare, still without readers and writers. */
export function tablesOf(_paths: readonly string[], _read: (path: string) => string): AtlasTable[] {
  return []
}
