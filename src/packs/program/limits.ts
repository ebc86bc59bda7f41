import { logFailure } from '../../../common/attempt.ts'
import type { Call } from './language.ts'

/** Without a new route. */
const MOST_STEPS = 20_000
/** A function may add the same routes again for another caller. */
const MOST_STEPS_FOR_ROUTE = 1000
const MOST_STEPS_OF_ALL = 3_000_000

const tooLong = new Error('The code takes too long to run')

/** Ends functions that take too long. */
export class Limits {
  #steps = 0
  #lastStep = Number.POSITIVE_INFINITY
  /** The code that has contributed to routes. */
  readonly #sites = new Set<string>()

  /** Counts an expression. */
  count(): void {
    if (++this.#steps > this.#lastStep) throw tooLong
  }

  /** Runs code with a limit of its own; returns undefined if it takes too long or fails. */
  limited<T>(run: () => T): T | undefined {
    const [first, last] = [this.#steps, this.#lastStep]
    this.#lastStep = Math.min(first + MOST_STEPS, MOST_STEPS_OF_ALL)
    try {
      return run()
    } catch (error) {
      // An error of any kind must only cost the routes of this function.
      if (error !== tooLong && !(error instanceof RangeError)) logFailure('run code that may add routes', error)
      return undefined
    } finally {
      this.#lastStep = last + this.#steps - first
    }
  }

  extend({ file, code }: Pick<Call, 'file' | 'code'>): void {
    const site = `${file}:${code.from}`
    const last = this.#sites.has(site) ? this.#lastStep + MOST_STEPS_FOR_ROUTE : this.#steps + MOST_STEPS
    this.#lastStep = Math.max(this.#lastStep, Math.min(last, MOST_STEPS_OF_ALL))
    this.#sites.add(site)
  }
}
