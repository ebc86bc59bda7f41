import { lineAt, type OpRule, type Pack, type SchemaTable } from '../contract.ts'
import { removedTables } from './migrations.ts'

/** Only considers the method's name. */
export function sqlVerb(method: string): string {
  const name = method.toLowerCase()
  if (/create|insert|save/.test(name)) return 'INSERT'
  if (name.includes('upsert')) return 'UPSERT'
  if (/update|replace|write|crement/.test(name)) return 'UPDATE'
  return /del|remove/.test(name) ? 'DELETE' : method.toUpperCase()
}

// No table is called "the": "Select a plan from the list" is text for users.
const ARTICLE = '(?:an|the|your|our|my|their|its|this|that|these|those)'
const anyCase = (pattern: string) => pattern.replace(/[a-z]/g, (char) => `[${char}${char.toUpperCase()}]`)
// Words that can't be a table, and the database's own tables and values.
const NO_TABLE = `(?:${ARTICLE}|and|or|${anyCase('dual|information_schema')}|${anyCase('(?:pg|sqlite|current)_')}\\w+|system\\.\\w+)`
// Code may escape the backticks.
const QUOTE = '(?:\\\\?["`])?'
// In `public.{table}`, only the running code knows the table.
const TABLE = `(?!${QUOTE}${NO_TABLE}\\b)(?:${QUOTE}\\w+${QUOTE}\\.)?${QUOTE}(\\w+)${QUOTE}(?!\\w|\\.["\`]?[$%{])`
const table = (match: RegExpExecArray) => `table:${match[2]}`
const firstWord = (match: RegExpExecArray) => /\w+/.exec(match[1] ?? '')?.[0].toUpperCase() ?? ''
const writeVerb = (match: RegExpExecArray) => firstWord(match).replace('REPLACE', 'UPSERT')

// Only these words, because texts for users say "update or remove orders".
const ON_CONFLICT = '(?:\\s+(?:OR\\s+(?:REPLACE|IGNORE|ABORT|FAIL|ROLLBACK)|IGNORE))?'
// UPDATE is also part of locks, upserts, foreign keys and triggers, where no table follows.
const WRITE =
  `\\b((?:INSERT${ON_CONFLICT}|REPLACE)\\s+INTO|UPDATE${ON_CONFLICT}|DELETE\\s+FROM)` +
  // `ScanType.UPDATE` is code.
  '(?<!\\b(?:FOR|KEY|ON)\\s+\\1|\\.\\1)' +
  `\\s+(?!(?:SET|ON|OR|IGNORE|ONLY)\\b)${TABLE}(?:\\s+(?:AS\\s+)?\\w+)?\\s*(\\b(?:SET|VALUES|WHERE|SELECT)\\b|[(;]|$)`
// "Use it to select a plan from" is a sentence. In a statement, only certain words come before the first one.
const BEGINS =
  '(?<!\\b(?!(?:all|analyze|and|any|as|begin|do|else|except|exists|explain|for|in|intersect|not|or|query|return|some|then|union|when)\\b)[a-z]+\\s+)'
const WRITE_IN_ANY_CASE = new RegExp(BEGINS + WRITE, 'i')
// "Update profile" may be the label of a button.
const LABEL = /^(?:Update|Insert into|Delete from)\b/
const write = {
  source: WRITE_IN_ANY_CASE.source,
  exec(text: string) {
    const found = WRITE_IN_ANY_CASE.exec(text)
    return found && !found[3] && LABEL.test(found[0]) ? null : found
  },
}
const SHORT_WRITE = /\b(INSERT(?:\s+IGNORE)?|REPLACE\s+INTO)\s+(?:`?\w+`?\.)?`?(\w+)`?\s+(?:SET|VALUES)\b/
// `SELECT EXTRACT(YEAR FROM paid_at) FROM orders`
const FROM = `\\bFROM(?<!\\b${anyCase('(?:extract|trim|substring|overlay)')}\\s*\\([^()]*)`
// `import { select } from "d3"` isn't a query.
const READ =
  '\\b(SELECT)\\b(?<!^\\s*(?:import\\b|export\\s*\\{).*)' +
  `(?!\\s+(?:FROM|(?:a|${ARTICLE})\\s+(?!(?:FROM|AS)\\b)\\w))[^]*?${FROM}\\s+${TABLE}(?!\\w|\\s*\\()`
const SCHEMA = new RegExp(
  `\\b(CREATE|ALTER|DROP)\\s+TABLE\\s+(?:IF\\s+(?:NOT\\s+)?EXISTS\\s+)?(?:ONLY\\s+)?(?!IF\\b)${TABLE}`,
  'i',
)
// ClickHouse: `ALTER TABLE orders DELETE WHERE paid = 0`
const CHANGES_ROWS = new RegExp(`\\bALTER\\s+TABLE\\s+${TABLE}\\s+(?:ON\\s+CLUSTER\\s+\\S+\\s+)?(DELETE|UPDATE)\\s`)

const ops: OpRule[] = [
  { kind: 'write', re: new RegExp(WRITE), target: table, verb: writeVerb, sql: true },
  {
    kind: 'write',
    re: SHORT_WRITE,
    target: table,
    verb: writeVerb,
    sql: true,
  },
  { kind: 'read', re: new RegExp(READ), target: table, verb: firstWord, sql: true },
  {
    kind: 'write',
    re: CHANGES_ROWS,
    target: (match) => `table:${match[1]}`,
    verb: (match) => match[2] ?? '',
    sql: true,
  },
  { kind: 'schema', re: SCHEMA, target: table, verb: (match) => `${firstWord(match)} TABLE`, sql: true },
  // Other texts contain these words, too. In lower case, they only count for a known table.
  { kind: 'write', re: write, target: table, verb: writeVerb, sql: true, weak: true },
  { kind: 'read', re: new RegExp(BEGINS + READ, 'i'), target: table, verb: firstWord, sql: true, weak: true },
]

const CREATE_TABLE = new RegExp(
  `\\bCREATE\\s+(?:(?:FOREIGN|UNLOGGED|VIRTUAL)\\s+)?TABLE\\s+(?:IF\\s+NOT\\s+EXISTS\\s+)?${TABLE}\\s*(?:USING\\s+\\w+\\s*)?\\(`,
  'gi',
)
/** In code, a column may be at the start of a string. */
const COLUMN = /^(?:\\n|[\s"'`+])*(\w+)/
const CONSTRAINT = /^(?:PRIMARY|FOREIGN|UNIQUE|CONSTRAINT|CHECK)$/i

/** Splits a list at its commas. Returns undefined if it isn't closed before `end`. */
function listFrom(text: string, start: number, end: number): string[] | undefined {
  const parts: string[] = []
  let depth = 0
  let from = start
  for (let at = start; at < end; at++) {
    const char = text[at]
    if (char === '(') depth++
    else if (char === ')' && depth-- === 0) return [...parts, text.slice(from, at)]
    else if (char === ',' && depth === 0) {
      parts.push(text.slice(from, at))
      from = at + 1
    }
  }
  return undefined
}

/** Many applications create their tables when they start: `db.exec('CREATE TABLE IF NOT EXISTS orders (…)')`. */
const MAY_CREATE = /^(?!.*(?:^|[/._-])(?:spec|tests?)[/.]).+\.(?:[cm]?[jt]s|py|go|sql)$/

function tables(text: string, path: string): SchemaTable[] {
  // Comments and strings may contain commas and parentheses. In other languages, strings contain the SQL.
  const code = path.endsWith('.sql')
    ? text.replace(/'[^'\n]*'|--.*|\/\*[\s\S]*?(?:\*\/|$)/g, (left) => left.replace(/.+/g, ''))
    : text
  return [...code.matchAll(CREATE_TABLE)].flatMap((match, at, all): SchemaTable[] => {
    const columns = listFrom(code, match.index + match[0].length, all[at + 1]?.index ?? code.length)
    if (!columns) return []
    const fields = columns.flatMap((column) => COLUMN.exec(column)?.[1] ?? [])
    return [
      {
        name: match[1] ?? '',
        source: 'SQL migration',
        line: lineAt(code, match.index),
        fields: fields.filter((field) => !CONSTRAINT.test(field)),
      },
    ]
  })
}

export const sql: Pack = {
  id: 'shared/sql',
  name: 'SQL',
  markers: [[/(^|\/)flyway([^/]*\/|\.(conf|toml)$)/, 'Flyway', 'database']],
  roles: [
    // The application's own module for its database
    {
      layer: 'data',
      imports:
        /(?:^|[./])(?:(?:get_)?database|db|ent|drizzle|knex|prisma|redis|supabase)(?:[.-]?(?:client|service))?$/i,
    },
    { layer: 'data', uses: /\b(?:CREATE\s+TABLE|INSERT\s+INTO|DELETE\s+FROM|SELECT\s[^;]{1,200}?\sFROM)\s/ },
  ],
  ops,
  schema: { files: (path) => MAY_CREATE.test(path), tables, removed: removedTables },
}
