import { identityOf } from '../git/worktree/repo-root.ts'

/**
 * The list that a file of ours held in each worktree when this process last met it. Such a file may go without our doing:
 * `git clean -fdx` and `git stash --all` take it along, a branch may put its own there, and who edits it may leave it half
 * written.
 */
export class LastLists<T> {
  readonly #known = new Map<string, { list: readonly T[]; git: string }>()

  remember(worktree: string, list: readonly T[]): void {
    this.#known.set(worktree, { list, git: identityOf(worktree) })
  }

  /** What is lost in a worktree that has no such list now, not even an empty one; undefined when nothing is. */
  lostIn(worktree: string): readonly T[] | undefined {
    const { list = [], git } = this.#known.get(worktree) ?? {}
    if (list.length === 0) return undefined
    if (git && git === identityOf(worktree)) return list
    // The worktree itself has gone, or is another one.
    this.#known.delete(worktree)
    return undefined
  }
}
