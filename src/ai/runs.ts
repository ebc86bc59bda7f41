import type { AiErrorState } from '../../common/records/ai.ts'
import { storyError } from './models/answer.ts'

export type RunState = { state: 'working'; partial?: unknown } | AiErrorState

/** Texts that are being written in the background, by a key of the caller's choice. */
export class Runs {
  readonly #states = new Map<string, RunState>()

  /** Returns undefined once the text is written. An error is kept until `forget`, or until the next attempt. */
  stateOf(key: string): RunState | undefined {
    return this.#states.get(key)
  }

  /** Resolves when writing has ended, even with an error. */
  start(key: string, write: (onPartial: (partial: unknown) => void) => Promise<unknown>): Promise<void> {
    const run: RunState = { state: 'working' }
    this.#states.set(key, run)
    return write((partial) => void Object.assign(run, { partial })).then(
      () => void this.#states.delete(key),
      (error) => void this.#states.set(key, { state: 'error', error: storyError(error) }),
    )
  }

  forget(key: string): void {
    this.#states.delete(key)
  }
}
