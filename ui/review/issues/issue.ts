import type { PatternFinding } from '../../../common/records/findings.ts'
import type { Severity } from '../../kit/pieces/icons.ts'

/** Findings with the same concern and note. */
export interface Issue {
  /** Identifies the issue, and is stored when it is dismissed. */
  key: string
  concern: string
  note: string
  variant: string
  /** The worst severity of its findings. */
  sev: Severity
  patterns: PatternFinding[]
  locations: PatternFinding['locations']
  rules: NonNullable<PatternFinding['rules']>
  baseline: PatternFinding['baseline']
}
