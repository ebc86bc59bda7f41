import type { PatternFinding } from '../../common/records/findings.ts'
import type { Run } from './run.ts'

/**
 * How the change compares with the repository's habits and written rules. The map's files are flagged with what doesn't
 * merely follow them.
 */
export function checkPatterns(_run: Run): PatternFinding[] {
  return []
}
