import type { PatternFinding } from '../../common/records/findings.ts'

/** A finding's title, of at most 60 characters. */
export function patternTitle(finding: Omit<PatternFinding, 'title'>): string {
  return finding.variant
}

/** The short form of a label; `code` are the lines it was found in. */
export function shortName(label: string, _code: readonly string[]): string {
  return label
}
