import type { BenchInput } from './input.ts'

/** A benchmark: compares our code with the least work that is necessary, on the same input. */
export interface Row {
  name: string
  /** The unit of the results. Default: milliseconds. */
  unit?: string
  /** May return the result if not all of its run time should count. */
  measure(input: BenchInput): Promise<unknown>
  /** A description of `unavoidable`. */
  against: string
  unavoidable(input: BenchInput): Promise<unknown>
}
