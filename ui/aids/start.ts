import { startImpactDetail } from './impact-detail.ts'
import { startRisks } from './risks/start.ts'

/** Puts what helps to read a change in place, and settings and setup. */
export function startAids(): void {
  startImpactDetail()
  startRisks()
}
