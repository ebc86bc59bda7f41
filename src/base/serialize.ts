const last = new Map<string, Promise<unknown>>()

/** Does the work once all earlier work under the same name has ended, however that went. */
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
