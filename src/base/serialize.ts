const last = new Map<string, Promise<unknown>>()

/** Runs `work` after all earlier work with the same name, even if that failed. */
export function serialize<T>(name: string, work: () => Promise<T>): Promise<T> {
  const result = (last.get(name) ?? Promise.resolve()).then(work)
  const end = result
    .catch(() => {})
    .then(() => {
      if (last.get(name) === end) last.delete(name)
    })
  last.set(name, end)
  return result
}
