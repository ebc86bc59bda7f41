import type { DiffHunk } from '../../../common/records/diff.ts'
import type { Risk, RiskCite, RiskKind } from '../../../common/records/risks.ts'
import type { FileKind } from '../../../common/records/story.ts'
import type { Area, LinesSent } from '../files/sent.ts'

/** The kinds that may hold up a merge. */
export const SERIOUS: ReadonlySet<RiskKind> = new Set(['security', 'data', 'money', 'breaks'])

export const KINDS: ReadonlySet<RiskKind> = new Set([...SERIOUS, 'behavior'])

/** The changed files that one review looks at. */
export interface ReviewedFiles {
  /** Their paths, in the order a request runs through them. */
  order: readonly string[]
  hunks: ReadonlyMap<string, readonly DiffHunk[]>
  kinds: ReadonlyMap<string, FileKind>
  /** Those that are new. */
  added: ReadonlySet<string>
}

/** The diffs as a model sees them, each line with its number. */
export interface NumberedDiffs {
  text: string
  areas: Area[]
  sent: LinesSent
}

/** Unchanged code around the change, each line with its number. */
export interface ContextPack {
  text: string
  sent: LinesSent
  /** Cite forms of the lines that use what the change altered. */
  callers: ReadonlySet<string>
}

/** The unchanged code that decides whether reported risks are real. */
export interface Evidence {
  text: string
  sent: LinesSent
}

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
