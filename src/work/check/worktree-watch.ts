import { readFileSync, statSync, watch } from 'node:fs'
import { join, resolve } from 'node:path'
import { changedAt, contains } from '../../base/paths.ts'
import type { Worktree } from '../../git/worktrees.ts'

/** Watches a folder with all below it. `onEvent` gets the path of what changed, from the folder on, when it is known. */
export type WatchFolder = (
  folder: string,
  onEvent: (path: string | null) => void,
  onError: () => void,
) => { close(): void }

export interface WatchOptions {
  /** Off where the system can't watch a folder with all below it by itself: nothing is watched then. */
  canWatch?: boolean
  watchFolder?: WatchFolder
}

const UNWATCHED = /(^|[\\/])(\.git|node_modules|\.quillmap)([\\/]|$)/

/** The cheap signs by which a check can leave out a worktree: file events, and git's own files. */
export class WorktreeWatch {
  #canWatch: boolean
  readonly #watchFolder: WatchFolder
  readonly #watchers = new Map<string, { close(): void }>()
  readonly #dirty = new Set<string>()
  readonly #gitDirs = new Map<string, string>()

  constructor({
    canWatch = process.platform === 'darwin' || process.platform === 'win32',
    watchFolder = watchWithSystem,
  }: WatchOptions = {}) {
    this.#canWatch = canWatch
    this.#watchFolder = watchFolder
  }

  /** Starts watching a worktree unless that is done already; one that can't be watched is tried again at the next call. */
  watch(worktree: string): void {
    if (!this.#canWatch || this.#watchers.has(worktree)) return
    const stopWatching = () => {
      this.#watchers.get(worktree)?.close()
      this.#watchers.delete(worktree)
    }
    try {
      const onEvent = (path: string | null) => this.#note(worktree, path)
      this.#watchers.set(worktree, this.#watchFolder(worktree, onEvent, stopWatching))
    } catch {
      // It is then checked in full each time.
    }
  }

  /** Whether file events are all that can have changed in it. */
  isWatched(worktree: string): boolean {
    return this.#watchers.has(worktree)
  }

  /** Whether something happened in it since it was last taken up. */
  isDirty(worktree: string): boolean {
    return this.#dirty.has(worktree)
  }

  /** Its files are about to be read: only what happens from now on counts. */
  takeUp(worktree: string): void {
    this.#dirty.delete(worktree)
  }

  /** Moves with every commit, switch and staging; costs no git command. */
  signature({ path, head, branch }: Worktree): string {
    const gitDir = this.#gitDirs.get(path) ?? findGitDir(path)
    this.#gitDirs.set(path, gitDir)
    return `${head}|${branch}|${changedAt(join(gitDir, 'index'))}`
  }

  /** Forgets all worktrees but these. */
  keepOnly(worktrees: ReadonlySet<string>): void {
    for (const [path, watcher] of this.#watchers) {
      if (worktrees.has(path)) continue
      watcher.close()
      this.#watchers.delete(path)
    }
    for (const known of [this.#dirty, this.#gitDirs]) {
      for (const path of known.keys()) if (!worktrees.has(path)) known.delete(path)
    }
  }

  stop(): void {
    this.#canWatch = false
    this.keepOnly(new Set())
  }

  #note(worktree: string, path: string | null): void {
    if (path === null || UNWATCHED.test(path)) return
    const file = join(worktree, path)
    // Agents make worktrees inside a checkout, and those have watchers of their own.
    const isInner = (other: string) => other !== worktree && contains(worktree, other) && contains(other, file)
    if (![...this.#watchers.keys()].some(isInner)) this.#dirty.add(worktree)
  }
}

const watchWithSystem: WatchFolder = (folder, onEvent, onError) =>
  watch(folder, { recursive: true, persistent: false }, (_event, path) => onEvent(path)).on('error', onError)

function findGitDir(worktree: string): string {
  const inside = join(worktree, '.git')
  try {
    if (statSync(inside).isDirectory()) return inside
    const text = readFileSync(inside, 'utf8')
    return resolve(worktree, text.replace(/^gitdir:\s*/, '').trim())
  } catch {
    return inside
  }
}
