import type { RemovedTable } from '../contract.ts'
import { lineCounter } from './line-counter.ts'

/** The part of a migration that reverts it. */
const REVERT = /^--\s*\+\s*\w+\s+Down\b|^def\s+downgrade\b|\bdown\s*[:(=]/m
const REVERTS = /\bdown\.sql$/

const NAME = String.raw`["'\`]?(?:\w+["'\`]?\.["'\`]?)?(\w+)["'\`]?`
const DROP = String.raw`(?:\bDROP\s+TABLE\s+(?:IF\s+EXISTS\s+)?|\.dropTable(?:IfExists)?\(\s*|\bop\.drop_table\(\s*)${NAME}`
const RENAME = String.raw`(?:\bALTER\s+TABLE\s+(?:IF\s+EXISTS\s+)?${NAME}\s+RENAME\s+TO\s+|(?:\.renameTable|\bop\.rename_table)\(\s*${NAME}\s*,\s*)${NAME}`
const REMOVED = new RegExp(`${DROP}|${RENAME}`, 'gi')

/** Returns the tables that a migration drops or renames. */
export function removedTables(text: string, path: string): RemovedTable[] {
  if (REVERTS.test(path) || !/drop|rename/i.test(text)) return []
  const lineOf = lineCounter(text)
  const forward = text.slice(0, REVERT.exec(text)?.index)
  return Array.from(forward.matchAll(REMOVED), ({ 1: dropped, 2: renamed, 3: moved, 4: to, index }) => ({
    name: dropped ?? renamed ?? moved ?? '',
    line: lineOf(index),
    ...(to && { to }),
  }))
}
