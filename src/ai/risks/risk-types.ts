import type { Risk, RiskCite, RiskKind } from '../../../common/records/risks.ts'
import { RISK_KINDS } from '../../../common/risk-kinds.ts'

/** The kinds that can block a merge. */
export const SERIOUS: ReadonlySet<RiskKind> = new Set(RISK_KINDS.filter((kind) => kind !== 'behavior'))

/** `snapped` is set if the model gave a wrong line number or none, and another line was used instead. */
export interface FoundCite extends RiskCite {
  snapped?: true
}

/** A reported risk without a verdict. */
export interface FoundRisk extends Omit<Risk, 'cite'> {
  cite: FoundCite[]
  /** Set for a "must" from the last review. It stays until a line shows that it is fixed. */
  standing?: true
}
