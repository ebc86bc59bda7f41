/** Returns the result of `run`, or undefined if it throws. */
export function attempt<T>(run: () => T): T | undefined {
  try {
    return run()
  } catch {
    return undefined
  }
}

/** Returns the result of `run`. If it throws, logs that the engine couldn't do `task`, and returns undefined. */
export function attemptTo<T>(task: string, run: () => T): T | undefined {
  try {
    return run()
  } catch (error) {
    logFailure(task, error)
    return undefined
  }
}

export const logFailure = (task: string, error: unknown): void =>
  console.warn(`[quillmap] couldn't ${task}:`, error instanceof Error ? error.stack : error)

/** Whether a promise is fulfilled. */
export const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  )
