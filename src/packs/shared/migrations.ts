import type { RemovedTable } from '../contract.ts'
import { lineCounter } from './line-counter.ts'

const MIGRATION = /(?:^|\/)(?:migrations?|versions)\//
const REVERTS = /\bdown\.sql$/
const REVERTING_SQL = /^--\s*\+\s*\w+\s+Down\b/m
const REVERTING_CODE = /^def\s+downgrade\b|\bdown\s*[:(=]/m

/** Leaves out the part of a migration that reverts it. */
export function appliedPart(text: string, path: string): string {
  if (REVERTS.test(path)) return ''
  const isSql = path.endsWith('.sql')
  if (!isSql && !MIGRATION.test(path)) return text
  return text.slice(0, (isSql ? REVERTING_SQL : REVERTING_CODE).exec(text)?.index)
}

const NAME = String.raw`["'\`]?(?:\w+["'\`]?\.["'\`]?)?(\w+)["'\`]?`
const DROP = String.raw`(?:\bDROP\s+TABLE\s+(?:IF\s+EXISTS\s+)?|\.dropTable(?:IfExists)?\(\s*|\bop\.drop_table\(\s*)${NAME}`
const RENAME = String.raw`(?:\bALTER\s+TABLE\s+(?:IF\s+EXISTS\s+)?${NAME}\s+RENAME\s+TO\s+|(?:\.renameTable|\bop\.rename_table)\(\s*${NAME}\s*,\s*)${NAME}`
const REMOVED = new RegExp(`${DROP}|${RENAME}`, 'gi')

/** Other code may drop a table to create it again. */
const MIGRATES = /\.sql$|migrat|(?:^|\/)versions\//i

/** Returns the tables that a migration drops or renames. */
export function removedTables(text: string, path: string): RemovedTable[] {
  if (!MIGRATES.test(path) || !/drop|rename/i.test(text)) return []
  const lineOf = lineCounter(text)
  return Array.from(text.matchAll(REMOVED), ({ 1: dropped, 2: renamed, 3: moved, 4: to, index }) => ({
    name: dropped ?? renamed ?? moved ?? '',
    line: lineOf(index),
    ...(to && { to }),
  }))
}
