import type { Analysis } from '../../../common/records/analysis.ts'

/** Has something worked out once for each record, when it is first asked for. The records must never change. */
export function perRecord<K extends object, T>(make: (record: K) => T): (record: K) => T {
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

/** The same for analyses: there is always a new one. */
export function perAnalysis<T>(make: (analysis: Analysis) => T): (analysis: Analysis) => T {
  return perRecord(make)
}
