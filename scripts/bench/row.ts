import type { BenchInput } from './input.ts'

/** One line of the table: something of ours, and the least that its work could take. Both run on the same input. */
export interface Row {
  name: string
  measure(input: BenchInput): Promise<void>
  /** What `unavoidable` does, in words. */
  against: string
  unavoidable(input: BenchInput): Promise<void>
}
