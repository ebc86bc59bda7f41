import type { AiErrorState } from '../../common/records/ai.ts'
import { storyError } from './models/answer.ts'
import { Runs } from './runs.ts'

export interface WriteJob<T> {
  /** Returns the existing text, without asking a model. */
  read(): Promise<T | null>
  /** Whether the text is about the current version of the change. Default: true. */
  isCurrent?(text: T): boolean
  /** Whether writing the text again can't change it, even with `force`. Default: false. */
  isFinal?(text: T): boolean
  /** `onPartial` must be called with the text so far. */
  write(onPartial: (partial: T) => void): Promise<unknown>
  /** `go` allows writing a text, and `force` also replaces an existing one. */
  go: boolean
  force: boolean
  /** Whether to return an outdated text if nothing may be written. */
  orLast?: boolean
}

export type WriteReply<T> =
  { state: 'ready'; text: T } | { state: 'working'; partial?: T } | { state: 'none' } | AiErrorState

/** Texts that are written in the background, by a key of the caller's choice. */
export interface WriteRuns {
  /** Returns the existing text, or starts writing it and returns the progress. An error is only returned once. */
  readOrWrite<T>(key: string, job: WriteJob<T>): Promise<WriteReply<T>>
  /** Starts writing, unless that is in progress or has failed. Returns the error as a sentence. */
  writeOnce(key: string, write: () => Promise<unknown>): string | undefined
}

export function createWriteRuns(): WriteRuns {
  const runs = new Runs()

  function replyOf<T>(key: string): WriteReply<T> | undefined {
    const run = runs.stateOf(key)
    if (run?.state === 'error') runs.forget(key)
    return run as WriteReply<T> | undefined
  }

  return {
    async readOrWrite<T>(key: string, job: WriteJob<T>): Promise<WriteReply<T>> {
      const known = replyOf<T>(key)
      if (known) return known
      const { read, isCurrent = () => true, isFinal = () => false, write, go, force, orLast } = job
      let text: T | null
      try {
        text = await read()
      } catch (error) {
        return { state: 'error', error: storyError(error) }
      }
      if (text && (isFinal(text) || (!force && isCurrent(text)))) return { state: 'ready', text }
      if (!go) return text && orLast ? { state: 'ready', text } : { state: 'none' }
      // Another request may have started writing in the meantime.
      const other = replyOf<T>(key)
      if (other) return other
      void runs.start(key, write)
      return { state: 'working' }
    },
    writeOnce(key, write) {
      if (!runs.stateOf(key)) void runs.start(key, write)
      const run = runs.stateOf(key)
      return run?.state === 'error' ? run.error : undefined
    },
  }
}
