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
/** After so many values of the latest jobs, the search for an older one ends. The next one continues from there. */
const MOST_PROTECTED = 10

/** An LRU cache, limited by size in characters. */
export class LruCache<T> {
  readonly #most: number
  readonly #isSpare: boolean
  readonly #kept = new Map<string, Kept<T>>()
  #size = 0

  /** `isSpare`: the values are quick to get again, so they are evicted first if those of the latest jobs don't fit. */
  constructor(most: number, { isSpare = false } = {}) {
    this.#most = most
    this.#isSpare = isSpare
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
    while (this.#size > this.#most && this.#forgetOldest());
    if (!LruCache.#makeRoom(this.#isSpare)) this.#forget(name)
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
    LruCache.#makeRoom()
  }

  /** The size of all caches of this thread, in characters. */
  static get used(): number {
    return taken
  }

  /** Returns false if there isn't enough. */
  static #makeRoom(isForSpare = false): boolean {
    while (taken > mostInAll) {
      if (longestUnused().#forgetOldest()) continue
      if (taken <= mostForJobs) return true
      if (isForSpare || !all.some((cache) => cache.#isSpare && cache.#forgetOldest(true))) return false
    }
    return true
  }

  /** Approximate last access of the oldest entry, as a value of `uses`. */
  get oldest(): number {
    const [oldest] = this.#kept.values()
    return oldest?.placed ?? Number.POSITIVE_INFINITY
  }

  /** Returns false if it only finds values of the latest jobs, unless `isAny`. */
  #forgetOldest(isAny = false): boolean {
    let left = MOST_PROTECTED
    for (const [name, kept] of this.#kept) {
      if (kept.used === kept.placed) {
        if (isAny || kept.used <= (jobs[0] ?? Number.POSITIVE_INFINITY)) {
          this.#forget(name)
          return true
        }
        if (left-- === 0) return false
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
