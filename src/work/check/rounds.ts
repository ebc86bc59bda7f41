/** Runs a job one at a time. Asked for while it runs, it runs exactly once more afterwards. */
export class Rounds {
  readonly #run: () => Promise<void>
  #running = false
  #again = false
  #stopped = false
  #waiting: (() => void)[] = []

  /** `run` never fails. */
  constructor(run: () => Promise<void>) {
    this.#run = run
  }

  /** Resolves when the round that this call started is over; at once when one was under way. */
  async ask(): Promise<void> {
    if (this.#stopped) return
    if (this.#running) {
      this.#again = true
      return
    }
    this.#running = true
    this.#again = false
    // Those who ask from now on wait for the next round. They aren't kept until the last round of all is over.
    const waiting = this.#waiting.splice(0)
    await this.#run()
    this.#running = false
    for (const resolve of waiting) resolve()
    if (this.#stopped) this.#release()
    else if (this.#again) void this.ask()
  }

  /** Resolves when a round is over that began after this call. */
  settled(): Promise<void> {
    return new Promise((resolve) => {
      this.#waiting.push(resolve)
      if (this.#stopped) this.#release()
      else void this.ask()
    })
  }

  /** Starts no further round; one under way still ends. */
  stop(): void {
    this.#stopped = true
    if (!this.#running) this.#release()
  }

  #release(): void {
    for (const resolve of this.#waiting.splice(0)) resolve()
  }
}
