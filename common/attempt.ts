/** What it gives; undefined when it fails: for files that come and go, and texts that anybody wrote. */
export function attempt<T>(run: () => T): T | undefined {
  try {
    return run()
  } catch {
    return undefined
  }
}
