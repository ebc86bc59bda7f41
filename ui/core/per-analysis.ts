import type { Analysis } from '../../common/records/analysis.ts'

/** Has something worked out once for each analysis, when it is first asked for: an analysis never changes. */
export function perAnalysis<T>(make: (analysis: Analysis) => T): (analysis: Analysis) => T {
  const made = new WeakMap<Analysis, T>()
  return (analysis) => {
    let value = made.get(analysis)
    if (value === undefined) {
      value = make(analysis)
      made.set(analysis, value)
    }
    return value
  }
}
