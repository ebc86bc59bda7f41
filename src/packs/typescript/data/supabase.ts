import type { OpRule, Pack } from '../../contract.ts'
import { supabase as example } from '../examples/sql-clients.ts'

const target = (match: RegExpExecArray) => `table:${match[1]}`
const select = () => 'SELECT'

// SQL verbs for the methods of Firestore.
const VERBS = new Map([
  ['add', 'INSERT'],
  ['set', 'UPSERT'],
])
const verb = ({ groups: { method = '' } = {} }: RegExpExecArray) => VERBS.get(method) ?? method.toUpperCase()

const ops: OpRule[] = [
  {
    kind: 'write',
    re: /\.from\(\s*['"](\w+)['"]\s*\)\s*\.(?<method>insert|update|upsert|delete)\(/,
    target,
    verb,
    sql: true,
  },
  { kind: 'read', re: /\.from\(\s*['"](\w+)['"]\s*\)\s*\.select\(/, target, verb: select, sql: true },
  {
    kind: 'write',
    re: /\b(?<method>add|set|update|delete)Doc\([^;]*?\b(?:collection|doc)\(\s*\w+\s*,\s*['"](?<table>\w+)['"]/,
    target: (match) => `table:${match.groups?.table}`,
    verb,
    sql: true,
  },
  {
    kind: 'write',
    re: /\.collection\(\s*['"](\w+)['"]\s*\)[^;]*?\.(?<method>add|set|update|delete)\(/,
    target,
    verb,
    sql: true,
  },
  {
    kind: 'read',
    re: /\b(?:getDocs?|onSnapshot)\([^;]*?\b(?:collection|doc|query)\(\s*\w+\s*,\s*['"](\w+)['"]/,
    target,
    verb: select,
    sql: true,
  },
]

export const supabase: Pack = {
  id: 'typescript/data/supabase',
  name: 'Supabase and Firestore',
  libraries: {
    '@supabase/supabase-js': ['Supabase', 'database'],
    firebase: ['Firebase', 'database'],
    'firebase-admin': ['Firebase Admin', 'database'],
  },
  ops,
  example: { data: [example] },
}
