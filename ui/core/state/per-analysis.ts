import { oncePer } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'

/** Memoizes a function of an analysis. */
export function perAnalysis<T>(make: (analysis: Analysis) => T): (analysis: Analysis) => T {
  return oncePer(make)
}
