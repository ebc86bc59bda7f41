import type { Pack } from '../../contract.ts'
import { pg } from '../examples/sql-clients.ts'

const CLIENTS =
  /^(?:@mikro-orm\/.+|objection|slonik|pg|postgres|mysql2(?:\/.+)?|better-sqlite3|@supabase\/supabase-js|firebase\/firestore|firebase-admin(?:\/.+)?)$/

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
  roles: [{ layer: 'data', imports: CLIENTS }],
  example: { data: [pg] },
}
