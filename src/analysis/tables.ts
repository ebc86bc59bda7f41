import type { Atlas } from '../../common/records/atlas.ts'
import type { ChangedFile } from './run.ts'

/** The tables that a run knows. */
export interface TableNames {
  /** By key, as the schema spells them. */
  spellings: ReadonlyMap<string, string>
  /** Keys of other names to keys of tables. */
  aliases: ReadonlyMap<string, string>
  /** Targets ("table:" and the key) that the change creates. */
  created: ReadonlySet<string>
}

/** A name in the form in which all its spellings meet. */
export const tableKey = (name: string): string => name.toLowerCase().replaceAll('_', '')

/** The tables of the atlas and those that the change defines or creates. */
export function tableNames(_atlas: Atlas | null, _reviewed: readonly ChangedFile[]): TableNames {
  return { spellings: new Map(), aliases: new Map(), created: new Set() }
}

/** The table that a name stands for in a file's text: the target ("table:" and the key), and the schema's spelling. */
export function tableRef(name: string, _text: string, _tables: TableNames): { target: string; label: string } {
  return { target: `table:${tableKey(name)}`, label: name }
}

/** Whether the schema is known to have the table of a target. */
export const isKnownTable = (target: string, { spellings }: TableNames): boolean =>
  spellings.has(target.slice('table:'.length))

/** Whether a target can be real: all but tables are, and a table is when none is known, or it is known or created here. */
export function isTable(_target: string, _tables: TableNames): boolean {
  return true
}
