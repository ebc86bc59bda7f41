import type { RiskPlace } from '../../core/risk-model.ts'

interface FileHunks {
  file: string
  /** Number of hunks. */
  hunks: number
  /** Indexes of the hunks in the current step of a walkthrough. */
  step: readonly number[]
}

/**
 * Returns the index of the hunk that shows a risk, or undefined if the risk isn't about the file. If its own hunks are
 * gone, it returns the first one, so that edits don't hide the risk.
 */
export function riskArea(places: readonly RiskPlace[], { file, hunks, step }: FileHunks): number | undefined {
  const own = places.filter((place) => place.file === file)
  if (own.length === 0 || hunks === 0) return undefined
  const areas = own.flatMap((place) => place.hunks).filter((at) => at >= 0 && at < hunks)
  const inStep = areas.filter((at) => step.includes(at))
  if (areas.length === 0) return 0
  return Math.min(...(inStep.length > 0 ? inStep : areas))
}

/** Returns the line above which a risk is shown. 0 is above the hunk. */
export function riskAnchor(isOwnFile: boolean, line: number | undefined, lines: readonly number[]): number {
  return isOwnFile && line !== undefined && lines.includes(line) ? line : 0
}
