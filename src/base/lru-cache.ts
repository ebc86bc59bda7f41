interface Kept<T> {
  value: T
  size: number
  /** Value of `uses` at the last access. */
  used: number
  /** Value of `used` when the entry got its current position in the map. */
  placed: number
}

/**
 * In characters, for the caches of the main thread, and again for those of all analysis threads together: several large
 * repositories would fill each of them.
 */
export const CACHE_BUDGET = 128 * 1024 * 1024
let mostInAll = CACHE_BUDGET
const all: LruCache<unknown>[] = []
let taken = 0
let uses = 0

/** An LRU cache, limited by size in characters. */
export class LruCache<T> {
  readonly #most: number
  readonly #kept = new Map<string, Kept<T>>()
  #size = 0

  constructor(most: number) {
    this.#most = most
    all.push(this)
  }

  get(name: string): T | undefined {
    const kept = this.#kept.get(name)
    if (!kept) return undefined
    // Only evictions reorder the map. They are rare, but an analysis reads thousands of values.
    kept.used = ++uses
    return kept.value
  }

  /** `size` is in characters. Returns the value. */
  keep(name: string, value: T, size: number): T {
    this.#forget(name)
    const now = ++uses
    const kept = { value, size: size + name.length, used: now, placed: now }
    this.#kept.set(name, kept)
    this.#count(kept.size)
    while (this.#size > this.#most) this.#forgetOldest()
    LruCache.#makeRoom()
    return value
  }

  /** Limits the caches of this thread together to this many characters. */
  static limitAll(most: number): void {
    mostInAll = most
    LruCache.#makeRoom()
  }

  /** The size of all caches of this thread, in characters. */
  static get used(): number {
    return taken
  }

  static #makeRoom(): void {
    while (taken > mostInAll) longestUnused().#forgetOldest()
  }

  /** Approximate last access of the oldest entry, as a value of `uses`. */
  get oldest(): number {
    const [oldest] = this.#kept.values()
    return oldest?.placed ?? Number.POSITIVE_INFINITY
  }

  #forgetOldest(): void {
    for (const [name, kept] of this.#kept) {
      if (kept.used === kept.placed) {
        this.#forget(name)
        return
      }
      kept.placed = kept.used
      this.#kept.delete(name)
      this.#kept.set(name, kept)
    }
  }

  #forget(name: string): void {
    this.#count(-(this.#kept.get(name)?.size ?? 0))
    this.#kept.delete(name)
  }

  #count(size: number): void {
    this.#size += size
    taken += size
  }
}

const longestUnused = () => all.reduce((first, memory) => (memory.oldest < first.oldest ? memory : first))
