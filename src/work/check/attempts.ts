import { messageOf } from '../../base/message-of.ts'
import { GitError } from '../../git/run/run-git.ts'

interface Failure {
  reason: string
  /** When it may be tried again. */
  until: number
}

/** Keeps a place at which something fails time and again from holding up the others. */
export class Attempts {
  readonly #onFailure: (place: string, reason: string) => void
  readonly #failures = new Map<string, Failure>()

  /** `onFailure` hears of each failure once, however often it repeats. */
  constructor(onFailure: (place: string, reason: string) => void) {
    this.#onFailure = onFailure
  }

  /** Undefined when it fails. The place is then left alone for ten times as long as the attempt took. */
  async at<T>(place: string, attempt: () => Promise<T>): Promise<T | undefined> {
    const before = this.#failures.get(place)
    const began = performance.now()
    if (before && began < before.until) return undefined
    try {
      const result = await attempt()
      this.#failures.delete(place)
      return result
    } catch (error) {
      const reason = error instanceof GitError ? error.reason : messageOf(error)
      const now = performance.now()
      this.#failures.set(place, { reason, until: now + 10 * (now - began) })
      if (reason !== before?.reason) this.#onFailure(place, reason)
      return undefined
    }
  }

  /** Why it failed at a place the last time; undefined when it didn't. */
  reasonAt(place: string): string | undefined {
    return this.#failures.get(place)?.reason
  }
}
