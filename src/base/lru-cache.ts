interface Kept<T> {
  value: T
  size: number
  /** When it was last asked for, as a number that rises with every use. */
  used: number
  /** What `used` was when the value got its place in the order. */
  placed: number
}

/** What all memories of a thread may keep together, in characters: several large repositories would fill each of them. */
const MOST_IN_ALL = 192 * 1024 * 1024
const all: LruCache<unknown>[] = []
let taken = 0
let uses = 0

/** Remembers things by name, up to so many characters of them; what nobody asked for of late goes first. */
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
    // It moves up only when something has to go: a run asks for thousands of things, and mostly nothing does.
    kept.used = ++uses
    return kept.value
  }

  /** Keeps a value that takes `size` characters, and gives it back. */
  keep(name: string, value: T, size: number): T {
    this.#forget(name)
    const now = ++uses
    const kept = { value, size: size + name.length, used: now, placed: now }
    this.#kept.set(name, kept)
    this.#count(kept.size)
    while (this.#size > this.#most) this.#forgetOldest()
    while (taken > MOST_IN_ALL) longestUnused().#forgetOldest()
    return value
  }

  /** About when the oldest was last asked for. */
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
