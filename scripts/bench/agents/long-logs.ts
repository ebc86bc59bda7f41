import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { saveDiagnostics } from '../../../src/account/diagnostics.ts'
import { home } from '../../../src/base/state/home.ts'
import type { Row } from '../input/row.ts'

const LINES = '2026-03-01T09:00:00.000Z [quillmap] read the codebase of shop in 1.2s\n'.repeat(25_000)

/** Returns how long a report takes with a log of this size, in milliseconds. Only its end contains text. */
function report(folder: string, megabytes: number): number {
  const log = home('server.log')
  mkdirSync(home(), { recursive: true })
  writeFileSync(log, '')
  truncateSync(log, megabytes * 1_000_000 - LINES.length)
  writeFileSync(log, LINES, { flag: 'a' })
  const start = performance.now()
  saveDiagnostics(join(folder, 'reports'), {})
  return performance.now() - start
}

export const longLogs: Row = {
  name: 'a diagnostics report with logs of 500 MB',
  measure: async ({ folder }) => report(folder, 500),
  against: 'the same with logs of 2 MB',
  unavoidable: async ({ folder }) => report(folder, 2),
}
