import type { BenchInput } from './input.ts'

/** One line of the table: something of ours, and the least that its work could take. Both run on the same input. */
export interface Row {
  name: string
  /** What its numbers count; milliseconds when left out. */
  unit?: string
  /** A number that comes back is the run's own milliseconds: not all of its time may count. */
  measure(input: BenchInput): Promise<unknown>
  /** What `unavoidable` does, in words. */
  against: string
  unavoidable(input: BenchInput): Promise<unknown>
}
