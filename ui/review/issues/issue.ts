import type { PatternFinding } from '../../../common/records/findings.ts'
import type { Severity } from '../../kit/pieces/icons.ts'

/** Findings about one concern that say the same. */
export interface Issue {
  /** Names it everywhere; dismissing stores it. */
  key: string
  concern: string
  note: string
  variant: string
  /** The worst of its findings. */
  sev: Severity
  patterns: PatternFinding[]
  locations: PatternFinding['locations']
  rules: NonNullable<PatternFinding['rules']>
  baseline: PatternFinding['baseline']
}
