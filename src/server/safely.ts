import { messageOf } from '../base/message-of.ts'

/** Prints how a task failed that nobody waits for. Without it, the failure would end the engine. */
export function safely(task: () => unknown): () => Promise<void> {
  return async () => {
    try {
      await task()
    } catch (error) {
      console.error(`[quillmap] ${messageOf(error)}`)
    }
  }
}
