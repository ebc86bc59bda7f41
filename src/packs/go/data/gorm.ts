import { type OpRule, type Pack, quoted, type SchemaTable } from '../../contract.ts'
import { gorm as example } from '../examples/gorm.ts'
import { snake, storedStructs, XORM_TAG } from './structs.ts'

const LIBRARIES = {
  'gorm.io/gorm': ['GORM', 'orm'],
  'gorm.io/driver/postgres': ['GORM Postgres', 'database'],
  'gorm.io/driver/mysql': ['GORM MySQL', 'database'],
  'gorm.io/driver/sqlite': ['GORM SQLite', 'database'],
  'github.com/jinzhu/gorm': ['GORM (v1)', 'orm'],
} as const

// A function may return the database: `GetDB().Create(&order)`
const RECEIVER = String.raw`\b(?:\w*[dD][bB](?:\((?:ctx)?\))?|tx|Tx|orm|gdb|conn)`
const NARROWING =
  'WithContext|Model|Where|Not|Or|Table|Session|Debug|Omit|Select|Clauses|Unscoped|Preload|Joins|Scopes|Order|Limit|Offset|Distinct|Group|Having'
const ARGUMENTS = String.raw`\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)`
// The text may include continuation lines, and Go breaks a chain after the dot.
const DOT = String.raw`\.\s*`
const chainTo = (operations: string) =>
  new RegExp(String.raw`${RECEIVER}(?:${DOT}(?:${NARROWING})${ARGUMENTS})*${DOT}(?:${operations})\(`)

const STRUCT = String.raw`&?(?:\[\])?(?:\w+\.)?([A-Z]\w*)\{`
const MODEL_STRUCT = new RegExp(String.raw`${DOT}Model\(\s*${STRUCT}`)
const MODEL_VARIABLE = /\.\s*Model\(\s*&?([a-z_]\w*)\s*\)/
const TABLE_NAME = /\.\s*Table\(\s*"(\w+)"/
const FIRST_ARGUMENT = new RegExp(String.raw`^\s*(?:${STRUCT}|&?([a-z_]\w*)\s*[,)])`)

function target({ input, index, 0: chain }: RegExpExecArray): string {
  const [, named] = MODEL_STRUCT.exec(input) ?? TABLE_NAME.exec(input) ?? MODEL_VARIABLE.exec(input) ?? []
  if (named) return `table:${named}`
  const [, type, variable] = FIRST_ARGUMENT.exec(input.slice(index + chain.length)) ?? []
  return `table:${type ?? variable ?? 'gorm'}`
}

const chained = (kind: 'write' | 'read', verb: string, operations: string): OpRule => ({
  kind,
  re: chainTo(operations),
  target,
  verb: () => verb,
  weak: true,
})

const OPS: readonly OpRule[] = [
  chained('write', 'INSERT', 'Create|CreateInBatches|FirstOrCreate'),
  chained('write', 'UPDATE', 'Save|Update|Updates|UpdateColumn|UpdateColumns'),
  chained('write', 'DELETE', 'Delete'),
  chained('read', 'SELECT', 'Find|First|Last|Take|Pluck|Count|Scan|FindInBatches'),
  {
    kind: 'schema',
    re: /\.AutoMigrate\(\s*&?(?:\w+\.)?([A-Z]\w*)\{/,
    target: ([, type]) => `table:${type}`,
    verb: () => 'ALTER TABLE',
    weak: true,
  },
]

/** Returns GORM's default name. */
const gormTable = (struct: string) => plural(snake(struct))

function plural(word: string): string {
  if (word.endsWith('ics')) return word
  if (/[^aeiou]y$/.test(word)) return `${word.slice(0, -1)}ies`
  return /(?:[sxz]|[cs]h)$/.test(word) ? `${word}es` : `${word}s`
}

const MODELS = /gorm\.Model|gorm:"|TableName\(\)/
const HAS_KEY = /^\s*gorm\.Model\b|\bgorm:"[^"]*(?:primary_?key|index|unique)/im
/** Embeds another struct, or has a field that is the key by default. */
const MAY_HAVE_KEY = /^[ \t]+(?:ID[ \t]|\*?(?:\w+\.)?[A-Z]\w*[ \t]*(?:`|$))/m
// Structs for the results of queries only name their columns.
const DESCRIBES_COLUMN = /\bgorm:"(?!-|column:\w+;?")/
const BASE = /^(?:Base|Common|Base\w*Model\w*|Model)$/

function isModel(struct: string, body: string): boolean {
  if (BASE.test(struct)) return false
  return HAS_KEY.test(body) || (DESCRIBES_COLUMN.test(body) && MAY_HAVE_KEY.test(body))
}

const tables = (text: string): SchemaTable[] =>
  MODELS.test(text) && !XORM_TAG.test(text) ? storedStructs(text, isModel, 'GORM model', gormTable) : []

// A list counts as well, because loops take rows from it.
const LOADS = [
  /^\s*var\s+(?<name>\w+)\s+(?:\[\])?\*?(?:\w+\.)?(?<model>[A-Z]\w*)\s*$/,
  /\b(?<name>[a-z]\w*)\s+(?:\[\]\*?|\*)(?:\w+\.)?(?<model>[A-Z]\w*)(?=[,)])/,
]

export const gorm: Pack = {
  id: 'go/data/gorm',
  name: 'GORM',
  libraries: LIBRARIES,
  roles: [
    { layer: 'data', imports: /^(?:gorm\.io|github\.com\/jinzhu\/gorm)(?:\/|$)/ },
    // `db.WithContext(ctx).Table("orders")`: only one file of a package may import the library.
    { layer: 'data', uses: /\.Table\(/ },
  ],
  ops: OPS,
  instances: {
    loads: LOADS,
    saves: (name) => new RegExp(String.raw`\.(?:Save|Updates?)\(\s*&?${quoted(name)}\s*[,)]`),
    sign: /\.(?:Save|Updates?)\(/,
  },
  schema: { files: (path) => path.endsWith('.go') && !path.endsWith('_test.go'), tables },
  example: { data: [example] },
}
