import type { RiskPlace } from '../../core/risk-model.ts'

/** A file's diff, as far as a risk is to find its place in it. */
interface FileHunks {
  file: string
  /** How many there are. */
  hunks: number
  /** Positions of those that the current step of a walkthrough is about. */
  step: readonly number[]
}

/**
 * The hunk that a risk belongs to in a file; none when it isn't about the file. One whose own hunks have gone goes to the
 * first, so that it isn't lost when the change has moved on.
 */
export function riskArea(places: readonly RiskPlace[], { file, hunks, step }: FileHunks): number | undefined {
  const own = places.filter((place) => place.file === file)
  if (own.length === 0 || hunks === 0) return undefined
  const areas = own.flatMap((place) => place.hunks).filter((at) => at >= 0 && at < hunks)
  const inStep = areas.filter((at) => step.includes(at))
  if (areas.length === 0) return 0
  return Math.min(...(inStep.length > 0 ? inStep : areas))
}

/** The line that a risk stands above in its hunk; 0 is above the hunk. */
export function riskAnchor(isOwnFile: boolean, line: number | undefined, lines: readonly number[]): number {
  return isOwnFile && line !== undefined && lines.includes(line) ? line : 0
}
