import { messageOf } from '../../base/message-of.ts'

/** Wraps a task that no caller awaits: logs its errors, which would otherwise end the engine. */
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
