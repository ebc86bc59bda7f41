/** A set of indexes, usually of edges. It is stored as bits, so that large sets are merged quickly. */
export class EdgeSet implements ReadonlySet<number> {
  readonly #words: Uint32Array

  /** Can hold indexes below `size`. */
  constructor(size: number, positions: Iterable<number> = []) {
    this.#words = new Uint32Array(Math.ceil(size / 32))
    for (const at of positions) this.add(at)
  }

  add(at: number): void {
    this.#words[at >> 5]! |= 1 << (at & 31)
  }

  /** Adds another set of the same size. Returns whether it contained anything new. */
  join(other: EdgeSet): boolean {
    let grown = false
    for (let word = 0; word < this.#words.length; word++) {
      const before = this.#words[word]!
      this.#words[word] = before | other.#words[word]!
      grown ||= this.#words[word] !== before
    }
    return grown
  }

  has(at: number): boolean {
    return ((this.#words[at >> 5] ?? 0) & (1 << (at & 31))) !== 0
  }

  get size(): number {
    return [...this].length
  }

  *[Symbol.iterator](): Generator<number, undefined> {
    for (let word = 0; word < this.#words.length; word++) {
      for (let bits = this.#words[word]!; bits; bits &= bits - 1) yield word * 32 + 31 - Math.clz32(bits & -bits)
    }
  }

  keys(): Generator<number, undefined> {
    return this[Symbol.iterator]()
  }

  values(): Generator<number, undefined> {
    return this[Symbol.iterator]()
  }

  *entries(): Generator<[number, number], undefined> {
    for (const at of this) yield [at, at]
  }

  forEach(run: (at: number, same: number, set: ReadonlySet<number>) => void): void {
    for (const at of this) run(at, at, this)
  }
}
