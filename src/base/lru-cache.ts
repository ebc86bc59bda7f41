import { detachedText } from './detached.ts'

/** A value in a linked list that is sorted by the last access. */
interface Kept<T> {
  name: string
  value: T
  size: number
  /** Value of `uses` at the last access. */
  used: number
  /** The same for the last access by a lasting job. */
  usedByLasting: number
  older?: Kept<T>
  newer?: Kept<T>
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

/** The same for lasting jobs. */
const lastingJobs: number[] = []
/** While one runs, it still needs the values of the one before. */
const MOST_LASTING_JOBS = 2
let isLastingJob = false

/** An LRU cache, limited by size in characters. */
export class LruCache<T> {
  readonly #most: number
  readonly #isSpare: boolean
  readonly #kept = new Map<string, Kept<T>>()
  // Not the first and last entries of the map: finding its first one takes long after many deletions.
  #oldest: Kept<T> | undefined
  #newest: Kept<T> | undefined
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
    this.#unlink(kept)
    this.#append(kept)
    if (isLastingJob) kept.usedByLasting = uses
    return kept.value
  }

  /** `size` is in characters. Returns the value. */
  keep(name: string, value: T, size: number): T {
    const own = this.#kept.get(name)?.name ?? detachedText(name)
    this.#forget(name)
    // It would only evict all others.
    if (size > this.#most) return value
    const kept = { name: own, value, size: size + name.length, used: 0, usedByLasting: isLastingJob ? uses + 1 : 0 }
    this.#kept.set(own, kept)
    this.#append(kept)
    this.#count(kept.size)
    while (this.#size > this.#most && this.#forgetOldest());
    if (!LruCache.#makeRoom(this.#isSpare)) this.#forget(name)
    return value
  }

  /**
   * Call this before a job that uses many values in turn. Values of the latest jobs aren't evicted and may exceed the
   * limits, up to `most` characters in all caches. Further ones aren't cached: each would replace the value that the next
   * job needs first, so that job would find none of them. The values of the latest `isLasting` jobs are kept however many
   * others follow.
   */
  static startJob(most: number, { isLasting = false } = {}): void {
    mostForJobs = most
    isLastingJob = isLasting
    if (isLasting && lastingJobs.push(uses) > MOST_LASTING_JOBS) lastingJobs.shift()
    if (jobs.push(uses) > MOST_JOBS) jobs.shift()
  }

  /** Limits the caches of this thread together to this many characters. */
  static limitAll(most: number): void {
    mostInAll = most
    LruCache.#makeRoom()
  }

  /** Call this when the thread is idle. Limits all caches to this size once, even if the latest jobs have used more. */
  static shrinkAll(most: number): void {
    const values = all.flatMap((cache) => Array.from(cache.#kept.values(), (kept) => ({ cache, kept })))
    for (const { cache, kept } of values.sort((a, b) => a.kept.used - b.kept.used)) {
      if (taken <= most) return
      if (!isOfLastingJob(kept)) cache.#forget(kept.name)
    }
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

  /** The last access of the oldest value, as a value of `uses`. */
  get usedAt(): number {
    return this.#oldest?.used ?? Number.POSITIVE_INFINITY
  }

  /**
   * Evicts the oldest value, unless a lasting job needs it: then it becomes the newest. Returns false if there are only
   * values of the latest jobs, unless `isAny`.
   */
  #forgetOldest(isAny = false): boolean {
    const oldest = this.#oldest
    if (!oldest || !(isAny || oldest.used <= (jobs[0] ?? Number.POSITIVE_INFINITY))) return false
    if (isAny || !isOfLastingJob(oldest)) this.#forget(oldest.name)
    else {
      this.#unlink(oldest)
      this.#append(oldest)
    }
    return true
  }

  #forget(name: string): void {
    const kept = this.#kept.get(name)
    if (!kept) return
    this.#kept.delete(name)
    this.#unlink(kept)
    this.#count(-kept.size)
  }

  #append(kept: Kept<T>): void {
    kept.used = ++uses
    kept.older = this.#newest
    kept.newer = undefined
    if (this.#newest) this.#newest.newer = kept
    else this.#oldest = kept
    this.#newest = kept
  }

  #unlink({ older, newer }: Kept<T>): void {
    if (older) older.newer = newer
    else this.#oldest = newer
    if (newer) newer.older = older
    else this.#newest = older
  }

  #count(size: number): void {
    this.#size += size
    taken += size
  }
}

const isOfLastingJob = ({ usedByLasting }: Kept<unknown>) =>
  usedByLasting > (lastingJobs[0] ?? Number.POSITIVE_INFINITY)

const longestUnused = () => all.reduce((first, memory) => (memory.usedAt < first.usedAt ? memory : first))
