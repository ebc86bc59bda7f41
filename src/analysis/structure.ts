import type { PatternFinding } from '../../common/records/findings.ts'
import type { ChangedFile } from './run.ts'

/** A finding before its title; `kw` are the words by which written rules may speak of it. */
export type UntitledFinding = Omit<PatternFinding, 'title'> & { kw?: readonly string[] }

/** Barrel files, new folders, and names unlike those beside them. */
export function checkStructure(_files: readonly ChangedFile[], _baseFiles: readonly string[]): UntitledFinding[] {
  return []
}
