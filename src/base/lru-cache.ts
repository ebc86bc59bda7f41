import { detachedText } from './detached.ts'

/** A value in a linked list that is sorted by the last access. */
interface Kept<T> {
  name: string
  value: T
  size: number
  /** Value of `uses` at the last access. */
  used: number
  /** The bits of the named jobs that have used it. */
  jobs: number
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

interface NamedJob {
  name: string
  bit: number
}

/** The latest two of each name, the latest last: while one runs, it still needs the values of the one before. */
let namedJobs: readonly NamedJob[] = []
const MOST_NAMED_JOBS = 30
/** The bit of the current job, or 0. */
let currentBit = 0
let openNames: ReadonlySet<string> = new Set()
/** The bits of all jobs with these names. */
let openBits = 0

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
    kept.jobs |= currentBit
    return kept.value
  }

  /** `size` is in characters. Returns the value. */
  keep(name: string, value: T, size: number): T {
    const own = this.#kept.get(name)?.name ?? detachedText(name)
    this.#forget(name)
    // It would only evict all others.
    if (size > this.#most) return value
    const kept = { name: own, value, size: size + name.length, used: 0, jobs: currentBit }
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
   * job needs first, so that job would find none of them. `name` is for `keepFor`.
   */
  static startJob(most: number, name?: string): void {
    mostForJobs = most
    if (jobs.push(uses) > MOST_JOBS) jobs.shift()
    currentBit = name === undefined ? 0 : addNamedJob(name)
    LruCache.#limitOpen()
  }

  /** Call this if the current job has failed. It may have used few values, so those of the one before are kept instead. */
  static dropJob(): void {
    namedJobs = namedJobs.filter(({ bit }) => bit !== currentBit)
    currentBit = 0
    findOpenBits()
  }

  /** Keeps the values of the latest jobs with these names, however many others follow. */
  static keepFor(names: readonly string[]): void {
    openNames = new Set(names)
    findOpenBits()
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
      if (!isOpen(kept)) cache.#forget(kept.name)
    }
  }

  /** The size of all caches of this thread, in characters. */
  static get used(): number {
    return taken
  }

  /** Leaves a quarter of the memory to the other jobs. Without any, they would take two or three times as long. */
  static #limitOpen(): void {
    // The bit of the current job may have been that of an earlier one.
    const known = bitsOf(namedJobs) & ~currentBit
    let left = Math.max(mostForJobs, mostInAll) * 0.75
    // The last caches belong to the highest layers, whose values take the longest to compute.
    for (const cache of all.toReversed()) {
      for (const kept of cache.#kept.values()) {
        kept.jobs &= known
        if (!isOpen(kept)) continue
        left -= kept.size
        if (left < 0) kept.jobs &= ~openBits
      }
    }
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
   * Evicts the oldest value, unless it is kept for a name: then it becomes the newest. Returns false if there are only
   * values of the latest jobs, unless `isAny`.
   */
  #forgetOldest(isAny = false): boolean {
    const oldest = this.#oldest
    if (!oldest || !(isAny || oldest.used <= (jobs[0] ?? Number.POSITIVE_INFINITY))) return false
    if (isAny || !isOpen(oldest)) this.#forget(oldest.name)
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

const isOpen = ({ jobs }: Kept<unknown>) => (jobs & openBits) !== 0

const bitsOf = (some: readonly NamedJob[]) => some.reduce((bits, { bit }) => bits | bit, 0)

function findOpenBits(): void {
  openBits = bitsOf(namedJobs.filter(({ name }) => openNames.has(name)))
}

/** Returns the job's bit. */
function addNamedJob(name: string): number {
  const before = namedJobs.findLast((job) => job.name === name)
  const others = namedJobs.filter((job) => job.name !== name || job === before)
  if (others.length === MOST_NAMED_JOBS) {
    const unneeded = others.findIndex((job) => !openNames.has(job.name))
    others.splice(Math.max(unneeded, 0), 1)
  }
  const taken = bitsOf(others)
  const bit = ~taken & (taken + 1)
  namedJobs = [...others, { name, bit }]
  findOpenBits()
  return bit
}

const longestUnused = () => all.reduce((first, memory) => (memory.usedAt < first.usedAt ? memory : first))
