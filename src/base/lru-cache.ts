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

/** The values of `uses` when the latest jobs started. */
const jobs: number[] = []
/** Enough for several changes that are analyzed in turn. */
const MOST_JOBS = 4
let mostForJobs = 0

/** An LRU cache, limited by size in characters. */
export class LruCache<T> {
  readonly #most: number
  readonly #isStrict: boolean
  readonly #kept = new Map<string, Kept<T>>()
  #size = 0

  /** With `isStrict`, `most` also applies to the values of the latest jobs; see `startJob`. */
  constructor(most: number, { isStrict = false } = {}) {
    this.#most = most
    this.#isStrict = isStrict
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
    const fits = this.#makeRoom() || !this.#isStrict
    if (!fits || !LruCache.#makeRoomInAll()) this.#forget(name)
    return value
  }

  /**
   * Call this before a job that uses many values in turn. Values of the latest jobs aren't evicted and may exceed the
   * limits, up to `most` characters in all caches. Further ones aren't cached: each would replace the value that the next
   * job needs first, so that job would find none of them.
   */
  static startJob(most: number): void {
    mostForJobs = most
    if (jobs.push(uses) > MOST_JOBS) jobs.shift()
  }

  /** Limits the caches of this thread together to this many characters. */
  static limitAll(most: number): void {
    mostInAll = most
    LruCache.#makeRoomInAll()
  }

  /** The size of all caches of this thread, in characters. */
  static get used(): number {
    return taken
  }

  static #makeRoomInAll(): boolean {
    while (taken > mostInAll) if (!longestUnused().#forgetOldest()) return taken <= mostForJobs
    return true
  }

  #makeRoom(): boolean {
    while (this.#size > this.#most) if (!this.#forgetOldest()) return false
    return true
  }

  /** Approximate last access of the oldest entry, as a value of `uses`. */
  get oldest(): number {
    const [oldest] = this.#kept.values()
    return oldest?.placed ?? Number.POSITIVE_INFINITY
  }

  /** Returns false if only values of the latest jobs are left. */
  #forgetOldest(): boolean {
    for (const [name, kept] of this.#kept) {
      if (kept.used === kept.placed) {
        const isEvicted = kept.used <= (jobs[0] ?? Number.POSITIVE_INFINITY)
        if (isEvicted) this.#forget(name)
        return isEvicted
      }
      kept.placed = kept.used
      this.#kept.delete(name)
      this.#kept.set(name, kept)
    }
    return false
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
