import { messageOf } from '../../base/message-of.ts'
import { GitError } from '../../git/run/run-git.ts'

interface Failure {
  reason: string
  /** When to allow the next attempt. */
  until: number
}

/** Backs off from places that keep failing, so that they don't slow down the others. */
export class Backoff {
  readonly #onFailure: (place: string, reason: string) => void
  readonly #failures = new Map<string, Failure>()

  /** `onFailure` is called when a place fails for a new reason, not for each repetition. */
  constructor(onFailure: (place: string, reason: string) => void) {
    this.#onFailure = onFailure
  }

  /** Returns undefined on failure, and skips the place for ten times as long as the failed attempt took. */
  async attempt<T>(place: string, attempt: () => Promise<T>): Promise<T | undefined> {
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

  /** Returns why the last attempt at a place failed, or undefined if it succeeded. */
  failureOf(place: string): string | undefined {
    return this.#failures.get(place)?.reason
  }
}
