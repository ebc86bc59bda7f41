import { expect, test } from 'vitest'
import type { Atlas, RuleMatch } from '../../../common/records/atlas.ts'
import { atlasText } from './scan.ts'

const rule = { file: 'AGENTS.md', line: 1, section: '', text: '', stance: 'prefers', concern: '' } satisfies RuleMatch
const variants = ['Prisma', 'raw SQL'].map((label) => ({ id: label, label, count: 1, files: 1, examples: [] }))
const atlas: Atlas = {
  version: 5,
  reader: 'scan.ts',
  repo: 'shop',
  head: '0123456789abcdef',
  scannedAt: '',
  ms: 40,
  files: { total: 12, scanned: 12, code: 9 },
  languages: [],
  stack: [
    { name: 'React', kind: 'ui', evidence: '' },
    { name: 'Express', kind: 'api', evidence: '' },
  ],
  tables: [],
  dataAccess: { established: null, variants },
  effects: [],
  layers: [],
  graphql: { queries: [], mutations: [{ name: 'pay', file: 'a', line: 1 }], subscriptions: [], types: 0, files: [] },
  conventions: [
    { id: 'db', label: 'Database access', total: 2, variants, established: null, mixed: true, rules: [rule, rule] },
    { id: 'log', label: 'Logging', total: 9, variants, established: 'pino', mixed: false, rules: [rule] },
    { id: 'ids', label: 'IDs', total: 9, variants, established: 'uuid', mixed: false, rules: [] },
  ],
  rules: [],
  ruleFiles: [],
  profileSource: null,
}

test('summarizes an atlas', () => {
  expect(atlasText(atlas)).toBe(`shop @ 01234567 — 12 files (40 ms)
Stack:   React, Express
Tables:  none found
DB access: mixed: Prisma / raw SQL
GraphQL: 0 queries, 1 mutations
  Database access      mixed  (2 rules in AGENTS.md)
  Logging              established: pino  (1 rule in AGENTS.md)
  IDs                  established: uuid`)
})
