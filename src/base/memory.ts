interface Kept<T> {
  value: T
  size: number
}

/** Remembers things by name, up to so many characters of them; what was asked for longest ago goes first. */
export class Memory<T> {
  readonly #most: number
  readonly #kept = new Map<string, Kept<T>>()
  #size = 0

  constructor(most: number) {
    this.#most = most
  }

  get(name: string): T | undefined {
    const kept = this.#kept.get(name)
    if (!kept) return undefined
    // The latest used stand last.
    this.#kept.delete(name)
    this.#kept.set(name, kept)
    return kept.value
  }

  /** Keeps a value that takes `size` characters, and gives it back. */
  keep(name: string, value: T, size: number): T {
    this.#forget(name)
    this.#kept.set(name, { value, size: size + name.length })
    this.#size += size + name.length
    for (const oldest of this.#kept.keys()) {
      if (this.#size <= this.#most) break
      this.#forget(oldest)
    }
    return value
  }

  #forget(name: string): void {
    this.#size -= this.#kept.get(name)?.size ?? 0
    this.#kept.delete(name)
  }
}
