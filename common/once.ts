export function once<T>(make: () => T): () => T {
  let made: { value: T } | undefined
  return () => {
    made ??= { value: make() }
    return made.value
  }
}

/** Memoizes a function of a path. */
export function keeping<T>(find: (path: string) => T): (path: string) => T {
  const known = new Map<string, T>()
  return (path) => {
    if (!known.has(path)) known.set(path, find(path))
    return known.get(path)!
  }
}

/** Memoizes a function of an object, which must be immutable. The cache doesn't keep the object alive. */
export function oncePer<K extends object, T>(make: (key: K) => T): (key: K) => T {
  const known = new WeakMap<K, { value: T }>()
  return (key) => {
    let found = known.get(key)
    if (!found) {
      found = { value: make(key) }
      known.set(key, found)
    }
    return found.value
  }
}
