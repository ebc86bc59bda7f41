import type { OpRule, Pack, SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { drizzle as example } from '../examples/drizzle.ts'
import { definitions } from './models.ts'

const tableOf = (variable = '') => `table:${variable.replace(/(?<=.)(?:Table|Schema)$/, '')}`

// A chain often continues on a new line.
const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\.(insert|update|delete)\((?<=(?:\b(?:db|tx|trx|transaction|database|\w+Db)|^[ \t]*)\.\w+\()\s*(?:\w+\.)?(\w+)\s*\)/m,
    target: (match) => tableOf(match[2]),
    verb: (match) => sqlVerb(match[1] ?? ''),
    weak: true,
  },
  {
    kind: 'read',
    re: /\.query\.(\w+)\.(?:findMany|findFirst)\(/,
    target: (match) => tableOf(match[1]),
    verb: () => 'SELECT',
  },
  {
    kind: 'read',
    re: /\.from\((?<=(?:\bselect\([^()]*\)\s*|^[ \t]*)\.from\()\s*(?:\w+\.)?(\w+)\s*\)/m,
    target: (match) => tableOf(match[1]),
    verb: () => 'SELECT',
    weak: true,
  },
]

const FILES = /(?:^|\/)(?:schema|tables?)(?:\/.+)?\.[jt]s$|\.schema\.[jt]s$/i
const TABLE =
  /(?:\b([\w$]+)\s*=\s*(?:\w+\.)?)?\b(?:pg|mysql|sqlite)Table\(\s*['"](\w+)['"]\s*,\s*(?:(?:\([^()]*\)|\w+)\s*=>\s*\(?\s*)?\{/g

const plain = (name: string) => name.replaceAll('_', '').toLowerCase()

/** Leaves out the options of columns, which may be on lines of their own. */
function columns(text: string): string[] {
  const fields: string[] = []
  let depth = 0
  for (const line of text.split('\n')) {
    const [, field] = /^\s*(\w+)\s*:/.exec(line) ?? []
    if (field && depth === 0) fields.push(field)
    depth += (line.match(/[([{]/g)?.length ?? 0) - (line.match(/[)\]}]/g)?.length ?? 0)
  }
  return fields
}

const tables = (text: string): SchemaTable[] =>
  definitions(text, TABLE).map(({ match, line, body }) => {
    const [, variable = '', name = ''] = match
    const isOther = variable !== '' && plain(variable) !== plain(name)
    return { name, source: 'Drizzle table', line, fields: columns(body), ...(isOther && { aliases: [variable] }) }
  })

export const drizzle: Pack = {
  id: 'typescript/data/drizzle',
  name: 'Drizzle',
  libraries: { 'drizzle-orm': ['Drizzle', 'orm'] },
  roles: [{ layer: 'data', imports: /^drizzle-orm(?:\/.+)?$/ }],
  ops,
  schema: { files: (path) => FILES.test(path), tables },
  example: { data: [example] },
}
