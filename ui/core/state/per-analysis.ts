import type { Analysis } from '../../../common/records/analysis.ts'

/** Memoizes a function of an object, which must be immutable. The cache doesn't keep the object alive. */
export function oncePer<K extends object, T>(make: (record: K) => T): (record: K) => T {
  const made = new WeakMap<K, T>()
  return (record) => {
    let value = made.get(record)
    if (value === undefined) {
      value = make(record)
      made.set(record, value)
    }
    return value
  }
}

/** The same for functions of an analysis. */
export function perAnalysis<T>(make: (analysis: Analysis) => T): (analysis: Analysis) => T {
  return oncePer(make)
}
