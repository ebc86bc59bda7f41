import { lineAt, type OpRule, type Pack, quoted, type SchemaTable } from '../../contract.ts'
import { sqlVerb } from '../../shared/sql.ts'
import { assignedIn, classesOf } from '../classes.ts'
import { sqlalchemy as example } from '../examples/sqlalchemy.ts'
import { MIGRATION } from './alembic.ts'
import { assigned, looped, typed } from './rows.ts'

const SESSION = String.raw`[sS]ession|\bdb`
const MODEL = String.raw`(?:[a-z_]\w*\.)*(?<model>[A-Z]\w*)`

const rule = (kind: 'read' | 'write', form: string): OpRule => ({
  kind,
  re: new RegExp(form),
  target: ({ groups }) => `table:${groups?.model}`,
  verb({ groups }) {
    if (kind === 'read') return 'SELECT'
    const call = groups?.call ?? ''
    return call === 'update' || call === 'delete' ? sqlVerb(call) : 'INSERT'
  },
  weak: true,
})

const ops: OpRule[] = [
  rule('write', String.raw`(?:${SESSION}|\bs)\.(?:(?:add|merge)\(|add_all\(\s*\[)\s*(?:\w+\.)*(?<model>\w+)\(`),
  rule('write', String.raw`(?:${SESSION})\.(?<call>add|merge|delete)\(\s*(?<model>[a-z_]\w*)\s*\)`),
  rule('write', String.raw`(?:\b|_)(?<call>insert|update|delete)\(\s*${MODEL}\s*\)`),
  rule('write', String.raw`\bquery\(\s*${MODEL}\b[^#]*\.(?<call>update|delete)\(`),
  rule('write', String.raw`\b(?<model>[A-Z]\w*)\.query\.[^#]*\.(?<call>update|delete)\(`),
  rule('read', String.raw`\b(?:select|query)\(\s*${MODEL}`),
  rule(
    'read',
    String.raw`\b(?<model>[A-Z]\w*)\.query\.(?:filter|filter_by|get|get_or_404|all|first|order_by|paginate)\(`,
  ),
]

const snake = (name: string) => name.replace(/([a-z0-9])([A-Z])/g, '$1_$2').toLowerCase()

function tables(text: string): SchemaTable[] {
  const models = classesOf(text).flatMap(({ name, bases, line, body }): SchemaTable[] => {
    const stored = /\b__tablename__\s*(?::[^=\n]*)?=\s*['"](\w+)['"]/.exec(body)?.[1]
    // Only `table=True` identifies a table of SQLModel: the base classes may be the application's own.
    if (!stored && !/\bdb\.Model\b|\btable\s*=\s*True\b/.test(bases)) return []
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

const SELECTED = '[^#]*\\b(?:select|query)\\(\\s*(?:[a-z_]\\w*\\.)*MODEL\\s*\\)'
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
  roles: [
    {
      layer: 'data',
      imports:
        /^(sqlalchemy|sqlmodel|flask_sqlalchemy|peewee|playhouse|psycopg2?|asyncpg|pymongo|motor|mongoengine|tortoise)(\.|$)/,
    },
    // `self.order_collection.find_one(`: only one file of a package may import the client.
    { layer: 'data', uses: /_collection\.\w+\(/ },
  ],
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
    sign: /\.(?:commit|flush|add|merge)\(/,
  },
  // Migrations repeat the tables that they edit, as they were then.
  schema: { files: (path) => path.endsWith('.py') && !MIGRATION.test(path), tables },
  example: { data: [example] },
}
