import type { AiErrorState } from '../../common/records/ai.ts'
import { storyError } from './models/answer.ts'

/** Something that is being written in the background, with what is there of it so far, or why it could not be. */
export type RunState = { state: 'working'; partial?: unknown } | AiErrorState

/** What is written in the background, by keys of the callers' own. */
export class Runs {
  readonly #states = new Map<string, RunState>()

  /** Nothing once it is written: then it lies wherever the writer put it. A failure stays until it is forgotten or tried again. */
  stateOf(key: string): RunState | undefined {
    return this.#states.get(key)
  }

  /** Begins to write, and resolves when that is over, however it ended. */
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
