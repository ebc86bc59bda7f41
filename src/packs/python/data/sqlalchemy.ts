import { lineAt, type OpRule, type Pack, quoted, type SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { assignedIn, classesOf } from '../classes.ts'
import { sqlalchemy as example } from '../examples/sqlalchemy.ts'
import { assigned, looped, typed } from './rows.ts'

const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\b(?:db\.session|session|db|s)\.(?:add|merge)\(\s*(\w+)\(/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'INSERT',
    weak: true,
  },
  {
    kind: 'write',
    re: /\bsession\.(add|merge|delete)\(\s*([a-z_]\w*)\s*\)/,
    target: (match) => `table:${match[2]}`,
    verb: (match) => (match[1] === 'delete' ? 'DELETE' : 'INSERT'),
    weak: true,
  },
  {
    kind: 'write',
    re: /\b(insert|update|delete)\(\s*([A-Z]\w*)\s*\)/,
    target: (match) => `table:${match[2]}`,
    verb: (match) => sqlVerb(match[1] ?? ''),
    weak: true,
  },
  {
    kind: 'read',
    re: /\b(?:select|query)\(\s*([A-Z]\w*)/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'SELECT',
    weak: true,
  },
  {
    kind: 'read',
    re: /\b([A-Z]\w*)\.query\.(?:filter|filter_by|get|get_or_404|all|first|order_by|paginate)\(/,
    target: (match) => `table:${match[1]}`,
    verb: () => 'SELECT',
    weak: true,
  },
]

const snake = (name: string) => name.replace(/([a-z0-9])([A-Z])/g, '$1_$2').toLowerCase()

function tables(text: string): SchemaTable[] {
  const models = classesOf(text).flatMap(({ name, bases, line, body }): SchemaTable[] => {
    const stored = /\b__tablename__\s*=\s*['"](\w+)['"]/.exec(body)?.[1]
    if (!stored && !/\bdb\.Model\b|\bSQLModel\b[\s\S]*\btable\s*=\s*True\b/.test(bases)) return []
    return [
      {
        name: stored ?? snake(name),
        source: 'SQLAlchemy model',
        line,
        aliases: [name],
        fields: assignedIn(body, '(?::[^=\\n]*)?=\\s*(?:db\\.)?(?:Column|mapped_column|Field)\\('),
      },
    ]
  })
  const others = [...text.matchAll(/\bTable\(\s*['"](\w+)['"]\s*,\s*\w/g)].map((match) => ({
    name: match[1] ?? '',
    source: 'SQLAlchemy table',
    line: lineAt(text, match.index),
  }))
  return [...models, ...others]
}

const SELECTED = '[^#]*\\b(?:select|query)\\(\\s*MODEL\\s*\\)'
const QUERIED = 'MODEL\\.query\\.'

export const sqlalchemy: Pack = {
  id: 'python/data/sqlalchemy',
  name: 'SQLAlchemy',
  libraries: {
    sqlalchemy: ['SQLAlchemy', 'orm'],
    'flask-sqlalchemy': ['Flask-SQLAlchemy', 'orm'],
    sqlmodel: ['SQLModel', 'orm'],
    psycopg: ['psycopg', 'database'],
    psycopg2: ['psycopg2', 'database'],
    'psycopg2-binary': ['psycopg2', 'database'],
    asyncpg: ['asyncpg', 'database'],
  },
  roles: [{ layer: 'data', imports: /^(sqlalchemy|sqlmodel|flask_sqlalchemy|psycopg2?|asyncpg)(\.|$)/ }],
  ops,
  instances: {
    loads: [
      assigned('(?:\\w+\\.)*(?:session|db)\\.get\\(\\s*MODEL\\s*[,)]'),
      assigned(SELECTED),
      assigned(QUERIED),
      looped(SELECTED),
      looped(QUERIED),
      typed,
    ],
    saves: (name) =>
      new RegExp(`(?:session|\\bdb)\\.(?:commit|flush)\\(|\\.(?:add|merge)\\(\\s*${quoted(name)}\\s*\\)`),
  },
  schema: { files: (path) => path.endsWith('.py'), tables },
  example: { data: [example] },
}
