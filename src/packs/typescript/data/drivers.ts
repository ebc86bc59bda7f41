import type { Pack } from '../../contract.ts'
import { pg } from '../examples/sql-clients.ts'

const CLIENTS =
  /^(?:@mikro-orm\/.+|objection|slonik|pg|postgres|mysql2(?:\/.+)?|better-sqlite3|@supabase\/supabase-js|firebase\/firestore|firebase-admin(?:\/.+)?)$/
/** The application's own client: `export const prisma = globalThis.prisma ?? new PrismaClient()` */
const CONNECTS =
  /^export\s+(?:default\b|const\s+\w+)[^;{}]{0,200}?\bnew\s+(?:Kysely|PrismaClient|Sequelize)\b|\bnew\s+DataSource\(/m

export const drivers: Pack = {
  id: 'typescript/data/drivers',
  name: 'SQL drivers and query builders',
  libraries: {
    slonik: ['Slonik', 'database'],
    pg: ['PostgreSQL driver', 'database'],
    postgres: ['postgres.js', 'database'],
    mysql2: ['MySQL driver', 'database'],
    'better-sqlite3': ['SQLite', 'database'],
  },
  roles: [
    { layer: 'data', imports: CLIENTS },
    { layer: 'data', registers: CONNECTS },
    { layer: 'data', imports: /^(?:ioredis|keyv|level|lowdb|nedb|redis|@upstash\/redis|@vercel\/kv)$/ },
  ],
  example: { data: [pg] },
}
