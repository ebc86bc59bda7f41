import { watch } from 'node:fs'
import { join } from 'node:path'
import { changedAt, contains } from '../../base/files/paths.ts'
import { gitFolder } from '../../git/worktree/git-folder.ts'
import type { Worktree } from '../../git/worktree/worktrees.ts'
import { watchTree } from './folder-tree.ts'
import { type FolderWatch, isLeftOut, type WatchFolder } from './watch-folder.ts'

export interface WatchOptions {
  watchFolder?: WatchFolder
}

export interface WorktreeWatchOptions extends WatchOptions {
  /** Hears of the first event in a worktree since it was last taken up. */
  onDirty?: (worktree: string) => unknown
}

/** A worktree that can't be watched is left alone for so long. */
const GIVEN_UP_MS = 60 * 60_000

/** The cheap signs by which a check can leave out a worktree: file events, and git's own files. */
export class WorktreeWatch {
  readonly #watchFolder: WatchFolder
  readonly #onDirty: (worktree: string) => unknown
  readonly #watches = new Map<string, FolderWatch>()
  /** Until when those aren't tried again that couldn't be watched. */
  readonly #givenUp = new Map<string, number>()
  readonly #dirty = new Set<string>()
  readonly #gitFolders = new Map<string, string>()
  /** Whether worktrees are watched at all. */
  isOn = false

  constructor({ watchFolder = watchWithSystem, onDirty = () => {} }: WorktreeWatchOptions = {}) {
    this.#watchFolder = watchFolder
    this.#onDirty = onDirty
  }

  /** Starts watching a worktree. False when that is done already, or can't be. */
  watch(worktree: string): boolean {
    const isGivenUp = (this.#givenUp.get(worktree) ?? 0) > performance.now()
    if (!this.isOn || this.#watches.has(worktree) || isGivenUp) return false
    try {
      const onEvent = (path: string | null) => this.#note(worktree, path)
      this.#watches.set(
        worktree,
        this.#watchFolder(worktree, onEvent, () => this.giveUp(worktree)),
      )
      return true
    } catch {
      this.giveUp(worktree)
      return false
    }
  }

  /** Watches a worktree no more for a while: something happened in it that wasn't told. */
  giveUp(worktree: string): void {
    this.#watches.get(worktree)?.close()
    this.#watches.delete(worktree)
    this.#givenUp.set(worktree, performance.now() + GIVEN_UP_MS)
  }

  /** Whether file events are all that can have changed in it. */
  isWatched(worktree: string): boolean {
    const watch = this.#watches.get(worktree)
    return watch !== undefined && watch.isReady !== false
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
    const folder = this.#gitFolders.get(path) ?? gitFolder(path)
    this.#gitFolders.set(path, folder)
    return `${head}|${branch}|${changedAt(join(folder, 'index'))}`
  }

  /** Forgets all worktrees but these. */
  keepOnly(worktrees: ReadonlySet<string>): void {
    for (const [path, watch] of this.#watches) if (!worktrees.has(path)) watch.close()
    for (const known of [this.#watches, this.#givenUp, this.#dirty, this.#gitFolders]) {
      for (const path of known.keys()) if (!worktrees.has(path)) known.delete(path)
    }
  }

  stop(): void {
    this.isOn = false
    this.keepOnly(new Set())
  }

  #note(worktree: string, path: string | null): void {
    if (path === null || isLeftOut(path) || this.#dirty.has(worktree)) return
    const file = join(worktree, path)
    // Agents make worktrees inside a checkout, and those have watches of their own.
    const isInner = (other: string) => other !== worktree && contains(worktree, other) && contains(other, file)
    if ([...this.#watches.keys()].some(isInner)) return
    this.#dirty.add(worktree)
    this.#onDirty(worktree)
  }
}

/** Elsewhere the system itself watches a folder with all below it. */
const watchWithSystem: WatchFolder = (folder, onEvent, onError) =>
  process.platform === 'linux'
    ? watchTree(folder, onEvent, onError)
    : watch(folder, { recursive: true, persistent: false }, (_event, path) => onEvent(path)).on('error', onError)
