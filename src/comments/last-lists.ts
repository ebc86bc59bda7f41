import { identityOf } from '../git/worktree/repo-root.ts'

/**
 * The last known content of a list file in each worktree. `git clean -fdx`, `git stash --all`, a branch with its own
 * file or a manual edit can destroy that file at any time.
 */
export class LastLists<T> {
  readonly #known = new Map<string, { list: readonly T[]; git: string }>()

  remember(worktree: string, list: readonly T[]): void {
    this.#known.set(worktree, { list, git: identityOf(worktree) })
  }

  /** Returns the last known list of a worktree whose file is gone, or undefined if nothing is lost. */
  lostIn(worktree: string): readonly T[] | undefined {
    const { list = [], git } = this.#known.get(worktree) ?? {}
    if (list.length === 0) return undefined
    if (git && git === identityOf(worktree)) return list
    // The worktree was deleted or replaced by another one.
    this.#known.delete(worktree)
    return undefined
  }
}
