/** Runs a job one at a time. Requests during a run are combined into a single run after it. */
export class CoalescedRuns {
  readonly #run: () => Promise<void>
  #running = false
  #again = false
  #stopped = false
  #waiting: (() => void)[] = []

  /** `run` must not reject. */
  constructor(run: () => Promise<void>) {
    this.#run = run
  }

  /** Resolves when the run started by this call has ended, or immediately if one was already in progress. */
  async request(): Promise<void> {
    if (this.#stopped) return
    if (this.#running) {
      this.#again = true
      return
    }
    this.#running = true
    this.#again = false
    // Callers that arrive from now on wait for the next run. Resolve the earlier ones after this run, not after the last
    // one.
    const waiting = this.#waiting.splice(0)
    await this.#run()
    this.#running = false
    for (const resolve of waiting) resolve()
    if (this.#stopped) this.#release()
    else if (this.#again) void this.request()
  }

  /** Resolves after a complete run that started after this call. */
  nextRun(): Promise<void> {
    return new Promise((resolve) => {
      this.#waiting.push(resolve)
      if (this.#stopped) this.#release()
      else void this.request()
    })
  }

  /** Prevents further runs. A run in progress continues. */
  stop(): void {
    this.#stopped = true
    if (!this.#running) this.#release()
  }

  #release(): void {
    for (const resolve of this.#waiting.splice(0)) resolve()
  }
}
