import { changeIdOf } from '../base/change-id.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import { isCopyFromBranch } from '../git/worktree/own-files.ts'
import { identityOf } from '../git/worktree/repo-root.ts'

interface Stored<T> {
  list: readonly T[]
  /** The worktree that the list belongs to. Another one may be created in the same folder. */
  git: string
}

/**
 * The last known content of a list file in each worktree, kept in the state folder. `git clean -fdx`, `git stash --all`,
 * a branch with its own file or a manual edit can destroy that file at any time, also while no engine is running.
 */
export class LastLists<T> {
  /** The name of the list files in `.quillmap`. */
  readonly #name: string
  /** The lists that couldn't be stored, by worktree. */
  readonly #unsaved = new Map<string, Stored<T>>()

  constructor(name: string) {
    this.#name = name
  }

  /**
   * Remembers a list that was read from the file. Returns false if it came with a branch: git can also bring a file
   * without tracking it, for example with `git checkout other` and `git reset`.
   */
  accept(worktree: string, list: readonly T[]): boolean {
    if (!this.#isKnown(worktree, list) && isCopyFromBranch(worktree, this.#name)) return false
    this.remember(worktree, list)
    return true
  }

  remember(worktree: string, list: readonly T[]): void {
    const git = identityOf(worktree)
    if (!git || this.#isKnown(worktree, list)) return
    const last: Stored<T> = { list, git }
    try {
      writeJson(this.#file(worktree), last)
      this.#unsaved.delete(worktree)
    } catch {
      // The disk may be full, or an agent's sandbox may deny access to the state folder.
      this.#unsaved.set(worktree, last)
    }
  }

  /** Returns the last known list of a worktree whose file is gone, or undefined if nothing is lost. */
  lostIn(worktree: string): readonly T[] | undefined {
    const list = this.#known(worktree)
    return list.length > 0 ? list : undefined
  }

  #isKnown(worktree: string, list: readonly T[]): boolean {
    return JSON.stringify(this.#known(worktree)) === JSON.stringify(list)
  }

  #known(worktree: string): readonly T[] {
    const { list, git } = this.#unsaved.get(worktree) ?? readJson<Partial<Stored<T>>>(this.#file(worktree), {})
    return Array.isArray(list) && git && git === identityOf(worktree) ? list : []
  }

  #file(worktree: string): string {
    return home('changes', `${changeIdOf(worktree)}.last-${this.#name}`)
  }
}
