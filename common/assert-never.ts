/**
 * Ends a `switch` that has a case for each member of a union: the compiler refuses the call as soon as there is a member
 * without one.
 */
export function assertNever(value: never): never {
  throw new Error(`Nothing is known of ${JSON.stringify(value)}`)
}
