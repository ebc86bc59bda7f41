/** An error that the user can fix. It is printed without a stack trace. */
export class Refusal extends Error {}

/** Turns all errors of `work` into refusals, so their messages must be written for the user. */
export async function refusing<T>(work: () => T | Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}
