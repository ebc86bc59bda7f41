import type { OpRule, Pack } from '../../contract.ts'
import { databaseSql } from '../examples/database-sql.ts'

const LIBRARIES = {
  'github.com/jmoiron/sqlx': ['sqlx', 'database'],
  'github.com/jackc/pgx': ['pgx', 'database'],
  'github.com/lib/pq': ['pq (Postgres)', 'database'],
  'github.com/go-sql-driver/mysql': ['MySQL driver', 'database'],
  'github.com/mattn/go-sqlite3': ['SQLite', 'database'],
  'modernc.org/sqlite': ['SQLite', 'database'],
  'github.com/Masterminds/squirrel': ['squirrel', 'database'],
  'github.com/doug-martin/goqu': ['goqu', 'database'],
  'github.com/uptrace/bun': ['Bun', 'orm'],
  'github.com/golang-migrate/migrate': ['golang-migrate', 'database'],
  'github.com/pressly/goose': ['goose', 'database'],
  'github.com/redis/go-redis': ['Redis', 'cache'],
  'go.mongodb.org/mongo-driver': ['MongoDB', 'database'],
} as const

const DATA_IMPORT =
  /^(?:database\/sql|entgo\.io\/ent|go\.mongodb\.org\/mongo-driver|github\.com\/(?:jmoiron\/sqlx|jackc\/pgx|Masterminds\/squirrel|doug-martin\/goqu|uptrace\/bun|go-pg\/pg|gobuffalo\/pop))(?:\/|$)/
/** Databases without SQL */
const STORES =
  /^(?:go\.etcd\.io\/(?:bbolt|etcd)|github\.com\/(?:asdine\/storm|boltdb\/bolt|cockroachdb\/pebble|dgraph-io\/badger|go-redis\/redis|gomodule\/redigo|redis\/go-redis|syndtr\/goleveldb|tidwall\/buntdb|timshannon\/(?:badger|bolt)hold))(?:\/|$)/

const BUILDER = String.raw`\b(?:sq|squirrel|goqu|psql|sb|qb|builder)`

const OPS: readonly OpRule[] = [
  {
    kind: 'write',
    re: new RegExp(String.raw`${BUILDER}\.(Insert|Update|Delete)\(\s*"(\w+)"`),
    target: ([, , table]) => `table:${table}`,
    verb: ([, method = '']) => method.toUpperCase(),
    sql: true,
  },
  {
    kind: 'read',
    re: new RegExp(String.raw`${BUILDER}\.Select\([^)]*\)\.From\(\s*"(\w+)"`),
    target: ([, table]) => `table:${table}`,
    verb: () => 'SELECT',
    sql: true,
  },
  {
    kind: 'write',
    re: /\.CopyFrom\(\s*\w+\s*,\s*pgx\.Identifier\{\s*"(\w+)"/,
    target: ([, table]) => `table:${table}`,
    verb: () => 'INSERT',
    sql: true,
  },
]

/** SQL itself is read in all languages. This pack adds query builders, whose lines contain no SQL. */
export const goSql: Pack = {
  id: 'go/data/sql',
  name: 'database/sql, sqlx and pgx',
  libraries: LIBRARIES,
  roles: [
    { layer: 'data', imports: DATA_IMPORT },
    { layer: 'data', imports: STORES },
    // A file that creates its tables
    { layer: 'data', registers: /"database\/sql"[\s\S]*?`[^`]*\bCREATE\s+TABLE\b/ },
    // Pop, GORM and XORM call it for the name of a model's table.
    { layer: 'data', registers: /^func \([^()]*\) TableName\(/m },
    // `ID int `db:"id"``
    { layer: 'data', uses: /`(?:[^`\n]*\s)?(?:bson|bun|db|gorm|pg|xorm):"/ },
    { layer: 'data', uses: /\.BeginTx\(|\bdb\.(?:Exec|Query|QueryRow)(?:Context)?\(/ },
  ],
  ops: OPS,
  example: { data: [databaseSql] },
}
