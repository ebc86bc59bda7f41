import { messageOf } from '../../base/message-of.ts'

/** Prints how a task failed that nobody waits for. Without it, the failure would end the engine. */
export function logErrors<Given extends unknown[]>(
  task: (...given: Given) => unknown,
): (...given: Given) => Promise<void> {
  return async (...given) => {
    try {
      await task(...given)
    } catch (error) {
      console.error(`[quillmap] ${messageOf(error)}`)
    }
  }
}
