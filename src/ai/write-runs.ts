import type { AiErrorState } from '../../common/records/ai.ts'
import { storyError } from './models/answer.ts'
import { Runs } from './runs.ts'

export interface WriteJob<T> {
  /** What there is, without asking a model. */
  read(): Promise<T | null>
  /** Whether that is of the change as it is now. */
  isCurrent?(text: T): boolean
  /** Whether nothing else can come of writing it. */
  isFinal?(text: T): boolean
  /** Has it written; `onPartial` takes what is there so far. */
  write(onPartial: (partial: T) => void): Promise<unknown>
  /** Whether it may be written, and anew although there is one. */
  go: boolean
  force: boolean
  /** What is given when nothing may be written: also an earlier text, or one that was to be written anew. */
  orLast?: boolean
}

export type WriteReply<T> =
  { state: 'ready'; text: T } | { state: 'working'; partial?: T } | { state: 'none' } | AiErrorState

/** Texts that are written in the background, by keys of their callers' own. */
export interface WriteRuns {
  /** Gives a text that takes long to write: the one there is, or word of the one that is being written. A failure is told once. */
  readOrWrite<T>(key: string, job: WriteJob<T>): Promise<WriteReply<T>>
  /** Has something written, unless it is being written or has failed; gives the failure as a sentence. */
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
      // Somebody else may have asked for it while we read.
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
