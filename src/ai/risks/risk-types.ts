import type { Risk, RiskCite, RiskKind } from '../../../common/records/risks.ts'
import { RISK_KINDS } from '../../../common/risk-kinds.ts'

/** The kinds that may hold up a merge. */
export const SERIOUS: ReadonlySet<RiskKind> = new Set(RISK_KINDS.filter((kind) => kind !== 'behavior'))

/** A cite as it was read: `snapped` when the model's number was off, and the nearest line sent was taken. */
export interface FoundCite extends RiskCite {
  snapped?: true
}

/** A risk that is still to be judged. */
export interface FoundRisk extends Omit<Risk, 'cite'> {
  cite: FoundCite[]
  /** A "must" of the last version, which stays until a line shows it fixed. */
  standing?: true
}
