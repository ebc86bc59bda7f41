export interface Commit {
  id: string
  parents: readonly string[]
  /** In milliseconds. */
  committedAt: number
  subject: string
  /** As printed by git. */
  line: string
}

/** One line for each commit. `%m` is "-" if the commit is only listed as the parent of another one. */
export const COMMIT_FORMAT = '--format=%m%H %P%x09%ct %s'

/** Parses the output of `git log` with `COMMIT_FORMAT`. `edge`: the commits that are only listed as parents. */
export function parseCommits(text: string): { commits: Commit[]; edge: Commit[] } {
  const found = { commits: [] as Commit[], edge: [] as Commit[] }
  for (const line of text.split('\n').filter(Boolean)) {
    const [, mark, id = '', listed = '', seconds, subject = ''] = /^(.)(\w+) ([^\t]*)\t(\d+) ?(.*)$/s.exec(line) ?? []
    const parents = listed.split(' ').filter(Boolean)
    const commit = { id, parents, committedAt: Number(seconds) * 1000, subject: subject.trim(), line }
    found[mark === '-' ? 'edge' : 'commits'].push(commit)
  }
  return found
}

/** Part of a repository's history. Its methods return undefined if they would need the rest to be sure. */
export class CommitGraph {
  readonly #commits: readonly Commit[]
  /** By id. Parents that are missing in `#commits` follow after them. */
  readonly #positions: ReadonlyMap<string, number>
  /** Positions, by that of the commit. */
  readonly #parents: readonly (readonly number[])[]
  readonly #root: number | undefined

  /**
   * `commits` are the latest ones of some branches, each before its parents. If one is missing, so are all of its
   * ancestors. With `root`, all missing commits of these branches are ancestors of it.
   */
  constructor(commits: readonly Commit[] = [], root = '') {
    const positions = new Map(commits.map(({ id }, at) => [id, at]))
    const positionOf = (id: string) => {
      const at = positions.get(id) ?? positions.size
      positions.set(id, at)
      return at
    }
    this.#commits = commits
    this.#parents = commits.map(({ parents }) => parents.map(positionOf))
    this.#positions = positions
    this.#root = positions.get(root)
  }

  /** Returns the latest common ancestor. */
  mergeBase(one: string, other: string): string | undefined {
    const [left, right] = [this.#historyOf(one), this.#historyOf(other)]
    if (!left || !right) return undefined
    const isKnown = (this.#hasRoot(left) && this.#hasRoot(right)) || this.#isIn(left, right) || this.#isIn(right, left)
    if (!isKnown) return undefined
    const isShared = (at: number) => left[at] === 1 && right[at] === 1
    const older = new Set(this.#parents.flatMap((parents, at) => (isShared(at) ? parents : [])))
    const latest = [...this.#positions].filter(([, at]) => isShared(at) && !older.has(at))
    // Of several, git chooses one.
    return latest.length === 1 ? latest[0]![0] : undefined
  }

  /** Returns the commits of `to` that aren't in `from`, the latest first. */
  between(from: string, to: string): Commit[] | undefined {
    const [before, after] = [this.#historyOf(from), this.#historyOf(to)]
    const isListed = (this.#positions.get(to) ?? this.#commits.length) < this.#commits.length
    if (!before || !after || !isListed || !(this.#hasRoot(before) || this.#isIn(after, before))) return undefined
    return this.#commits.filter((_, at) => after[at] === 1 && before[at] === 0)
  }

  /** Returns 1 at the positions of a commit and its ancestors, up to the first missing ones. Undefined if it isn't known. */
  #historyOf(id: string): Uint8Array | undefined {
    const start = this.#positions.get(id)
    if (start === undefined) return undefined
    const found = new Uint8Array(this.#positions.size)
    found[start] = 1
    for (let at = start; at < this.#parents.length; at++)
      if (found[at] === 1) for (const parent of this.#parents[at]!) found[parent] = 1
    return found
  }

  #hasRoot(history: Uint8Array): boolean {
    return this.#root !== undefined && history[this.#root] === 1
  }

  /** Whether the missing commits of a history are all in the other one. */
  #isIn(history: Uint8Array, other: Uint8Array): boolean {
    return history.every((found, at) => at < this.#commits.length || found <= other[at]!)
  }
}
