/** Makes the compiler report a `switch` that doesn't handle every member of a union. */
export function assertNever(value: never): never {
  throw new Error(`Nothing is known of ${JSON.stringify(value)}`)
}
