import type { AtlasTable } from '../../../../common/records/atlas.ts'
import { notShipped } from '../../files/shipped.ts'
import type { Lead, ReviewedChange } from './excerpts.ts'

const MOST_SOURCES = 2
const LONGEST_DEFINITION = 60
const MOST_LINES = 8
const MOST_WRITERS = 3
const AROUND_WRITE = 3
const MOST_FIELDS = 12

/** Keys and constraints, which decide whether races are possible and which rows are valid. */
const CONSTRAINT =
  /\b(?:primary\s*key|foreign\s*key|unique|references|index|constraint)\b|\bcheck\s*\(|@@?(?:id|unique|index)\b|@Primary(?:Key|Column)\b|\b(?:unique|primary_key)\s*=\s*True|ForeignKey\(|UniqueConstraint|\.(?:unique|primary)\(\)|\.references\(/i

/** Finds the keys and constraints of the tables that the change writes. */
export const tableDefinitions = (change: ReviewedChange): Lead[] =>
  writtenTables(change).flatMap(({ name, sources }) =>
    sources.slice(0, MOST_SOURCES).map(({ file, line }) => ({
      label: `how ${name} is defined (keys and constraints only)`,
      find() {
        const { to, only } = definitionAt(change.code.linesOf(file), line)
        return [{ file, from: line, to, only }]
      },
    })),
  )

/** Finds unchanged code that writes the same tables. */
export function otherWriters(change: ReviewedChange): Lead[] {
  const changed = new Set(change.files.order)
  return writtenTables(change).flatMap(({ name, fields, writers }) => {
    const listed = fields.length > 0 ? ` (fields: ${fields.slice(0, MOST_FIELDS).join(', ')})` : ''
    const others = writers.filter(({ file }) => !changed.has(file) && !notShipped(file))
    return others.slice(0, MOST_WRITERS).map(({ file, line }) => ({
      label: `also writes ${name}${listed}`,
      find: () => [{ file, from: line - AROUND_WRITE, to: line + AROUND_WRITE }],
    }))
  })
}

function writtenTables({ analysis, files, atlas }: ReviewedChange): AtlasTable[] {
  const changed = new Set(files.order)
  const written = analysis.ops.filter(({ kind, file }) => kind === 'write' && changed.has(file))
  const targets = new Set(written.map(({ target }) => target))
  return [...targets].flatMap((target) => atlas?.tables.find(({ key }) => target === `table:${key}`) ?? [])
}

/** Returns the last line of the definition that begins here, and its lines with keys and constraints. */
export function definitionAt(lines: readonly string[], line: number): { to: number; only: number[] } {
  const isOver = (at: number) => !lines[at]?.trim() && /^\S/.test(lines[at + 1] ?? '')
  const only = [line]
  let to = line
  while (to < Math.min(lines.length, line + LONGEST_DEFINITION - 1) && !isOver(to)) {
    if (only.length < MOST_LINES && CONSTRAINT.test(lines[to]!)) only.push(to + 1)
    to++
  }
  return { to, only }
}
