import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { AGENT_FACTS } from '../../common/agent-kinds.ts'
import { changeIdOf } from '../base/change-id.ts'
import { contains } from '../base/files/paths.ts'
import { guarded } from '../base/state/home.ts'
import { mainCheckout } from '../git/worktree/main-checkout.ts'
import { repoRoot, superproject } from '../git/worktree/repo-root.ts'
import { changeRepos } from './change/work-state.ts'
import type { WorktreeSession } from './change/worktree-session.ts'

export interface WatchedFoldersOptions {
  /** Folders to watch besides the saved ones. Each may be anywhere in its repository. */
  given: readonly string[]
  persist: boolean
  changes: ReadonlyMap<string, WorktreeSession>
}

/** Repositories in these folders belong to the agents, not to the user. */
const AGENT_HOMES = Object.values(AGENT_FACTS).map(({ folder }) => folder)

/** The watched repositories, and the folders that belong to them. */
export class WatchedFolders {
  /** Paths of the main checkouts. */
  readonly repos: string[]
  readonly #persist: boolean
  readonly #changes: ReadonlyMap<string, WorktreeSession>

  constructor({ given, persist, changes }: WatchedFoldersOptions) {
    const own = given.map(mainCheckout)
    const merge = (saved: string[]) => [...new Set([...saved, ...own])].filter((folder) => !isAgentHome(folder))
    this.repos = persist ? changeRepos(merge) : merge([])
    this.#persist = persist
    this.#changes = changes
  }

  /** Returns false if the repository was already watched. */
  add(repo: string): boolean {
    if (this.repos.includes(repo)) return false
    if (this.#persist) changeRepos((saved) => [...saved, repo])
    this.repos.push(repo)
    return true
  }

  /** Returns false if the repository wasn't watched. */
  remove(repo: string): boolean {
    if (!this.repos.includes(repo)) return false
    if (this.#persist) changeRepos((saved) => saved.filter((folder) => folder !== repo))
    this.repos.splice(this.repos.indexOf(repo), 1)
    return true
  }

  /** Whether a folder belongs to a watched repository or worktree. Compares paths without reading the disk. */
  inside(folder: string): boolean {
    const worktrees = [...this.#changes.values()].map((change) => change.path)
    return [...this.repos, ...worktrees].some((watched) => contains(watched, folder))
  }

  /** Returns the watched worktree that a folder belongs to. */
  worktreeOf(folder: string): string | null {
    const path = resolve(folder)
    // Reading this folder could make macOS ask the user for permission, for no apparent reason.
    if (guarded(path) && !this.inside(path)) return null
    try {
      const top = repoRoot(path)
      const isKnown = this.repos.includes(top) || this.#changes.has(changeIdOf(top))
      if (isKnown || this.repos.includes(mainCheckout(top))) return top
      // Edits in a submodule belong to the worktree that contains it.
      const outer = superproject(top)
      return outer && this.worktreeOf(outer)
    } catch {
      return null
    }
  }
}

function isAgentHome(folder: string): boolean {
  return AGENT_HOMES.some((name) => contains(join(homedir(), name), folder))
}
