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
  readonly #commits: ReadonlyMap<string, Commit>
  readonly #root: string | undefined

  /**
   * `commits` are the latest ones of some branches: if one is missing, so are all of its ancestors. With `root`, all
   * missing commits of these branches are ancestors of it.
   */
  constructor(commits: readonly Commit[] = [], root?: string) {
    this.#commits = new Map(commits.map((commit) => [commit.id, commit]))
    this.#root = root
  }

  /** Returns the latest common ancestor. */
  mergeBase(one: string, other: string): string | undefined {
    const [left, right] = [this.#historyOf(one), this.#historyOf(other)]
    const isKnown = (this.#hasRoot(left) && this.#hasRoot(right)) || this.#isIn(left, right) || this.#isIn(right, left)
    const shared = isKnown ? [...left].filter((id) => right.has(id)) : []
    const older = new Set(shared.flatMap((id) => this.#commits.get(id)?.parents ?? []))
    const latest = shared.filter((id) => !older.has(id))
    // Of several, git chooses one.
    return latest.length === 1 ? latest[0] : undefined
  }

  /** Returns the commits of `to` that aren't in `from`, the latest first. */
  between(from: string, to: string): Commit[] | undefined {
    const [before, after] = [this.#historyOf(from), this.#historyOf(to)]
    const areListed = this.#commits.has(to) && (this.#commits.has(from) || after.has(from))
    const isKnown = areListed && (this.#hasRoot(before) || this.#isIn(after, before))
    return isKnown ? [...this.#commits.values()].filter(({ id }) => after.has(id) && !before.has(id)) : undefined
  }

  /** Returns a commit with its ancestors, up to the first ones that are missing here. */
  #historyOf(id: string): Set<string> {
    const found = new Set([id])
    // This also visits the ids that are added meanwhile.
    for (const next of found) for (const parent of this.#commits.get(next)?.parents ?? []) found.add(parent)
    return found
  }

  #hasRoot(history: ReadonlySet<string>): boolean {
    return this.#root !== undefined && history.has(this.#root)
  }

  /** Whether the missing commits of a history are all in the other one. */
  #isIn(history: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
    return [...history].every((id) => this.#commits.has(id) || other.has(id))
  }
}
