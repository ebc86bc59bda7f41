/** A failure that the person can mend: the message says all they need, and no trace is printed below it. */
export class Refusal extends Error {}

/** Does work whose failures are all written for the person, and makes them refusals. */
export async function refusing<T>(work: () => T | Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}
