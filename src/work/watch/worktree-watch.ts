import { watch } from 'node:fs'
import { join, sep } from 'node:path'
import { changedAt, contains } from '../../base/files/paths.ts'
import type { Ignored } from '../../git/changes/status.ts'
import { gitFolder } from '../../git/worktree/git-folder.ts'
import type { Worktree } from '../../git/worktree/worktrees.ts'
import { watchTree } from './folder-tree.ts'
import { type FolderWatch, isLeftOut, type WatchFolder } from './watch-folder.ts'

export interface WatchOptions {
  watchFolder?: WatchFolder
}

export interface WorktreeWatchOptions extends WatchOptions {
  /** Called on the first event in a worktree after `markClean`. */
  onDirty?: (worktree: string) => unknown
}

/** How long not to watch a worktree after a failure. */
const GIVEN_UP_MS = 60 * 60_000
/** How many changed paths to collect. */
const MOST_PATHS = 20

/** Detects from file events and git's own files whether a worktree may have changed. If not, checks skip it. */
export class WorktreeWatch {
  readonly #watchFolder: WatchFolder
  readonly #onDirty: (worktree: string) => unknown
  readonly #watches = new Map<string, FolderWatch>()
  /** When to try again to watch a worktree, by path. */
  readonly #givenUp = new Map<string, number>()
  /** The changed paths, by worktree. */
  readonly #dirty = new Map<string, Set<string>>()
  readonly #gitFolders = new Map<string, string>()
  /** For worktrees that aren't watched yet, by path. */
  readonly #ignored = new Map<string, Ignored>()
  /** While false, no worktree is watched. */
  isOn = false

  constructor({ watchFolder = watchWithSystem, onDirty = () => {} }: WorktreeWatchOptions = {}) {
    this.#watchFolder = watchFolder
    this.#onDirty = onDirty
  }

  /** Whether to read a new worktree and call `noteIgnored` before `watch`, which saves two git commands. */
  readonly needsIgnored = process.platform === 'linux'

  noteIgnored(worktree: string, ignored: Ignored): void {
    this.#ignored.set(worktree, ignored)
  }

  /** Starts watching a worktree, unless it is already watched or can't be. */
  watch(worktree: string): void {
    const isGivenUp = (this.#givenUp.get(worktree) ?? 0) > performance.now()
    if (!this.isOn || this.#watches.has(worktree) || isGivenUp) return
    const ignored = this.#ignored.get(worktree)
    this.#ignored.delete(worktree)
    try {
      const onEvent = (path: string | null) => this.#note(worktree, path)
      const onError = () => this.giveUp(worktree)
      this.#watches.set(worktree, this.#watchFolder(worktree, onEvent, onError, ignored))
    } catch {
      this.giveUp(worktree)
    }
  }

  /** Stops watching a worktree for an hour, because its events aren't reliable. */
  giveUp(worktree: string): void {
    this.#watches.get(worktree)?.close()
    this.#watches.delete(worktree)
    this.#givenUp.set(worktree, performance.now() + GIVEN_UP_MS)
  }

  /** Whether every edit in the worktree causes an event. */
  isWatched(worktree: string): boolean {
    const watch = this.#watches.get(worktree)
    return watch !== undefined && watch.isReady !== false
  }

  /** Whether there were events since the last `markClean`. */
  isDirty(worktree: string): boolean {
    return this.#dirty.has(worktree)
  }

  /** Returns the files and folders with events since the last `markClean`; undefined if there may be others. */
  changedPaths(worktree: string): string[] | undefined {
    const paths = [...(this.#dirty.get(worktree) ?? [])]
    const isComplete = this.isWatched(worktree) && paths.length < MOST_PATHS && !paths.includes('')
    return isComplete && paths.length > 0 ? paths.map((path) => path.replaceAll(sep, '/')) : undefined
  }

  /** Resets `isDirty`. Call it just before reading the worktree, so that no later edit is missed. */
  markClean(worktree: string): void {
    this.#dirty.delete(worktree)
  }

  /** Changes with every commit, checkout and staged file. Runs no git command. */
  signature({ path, head, branch }: Worktree): string {
    const folder = this.#gitFolders.get(path) ?? gitFolder(path)
    this.#gitFolders.set(path, folder)
    return `${head}|${branch}|${changedAt(join(folder, 'index'))}`
  }

  /** Forgets all other worktrees. */
  keepOnly(worktrees: ReadonlySet<string>): void {
    for (const [path, watch] of this.#watches) if (!worktrees.has(path)) watch.close()
    for (const known of [this.#watches, this.#givenUp, this.#dirty, this.#gitFolders, this.#ignored]) {
      for (const path of known.keys()) if (!worktrees.has(path)) known.delete(path)
    }
  }

  stop(): void {
    this.isOn = false
    this.keepOnly(new Set())
  }

  #note(worktree: string, path: string | null): void {
    const known = this.#dirty.get(worktree)
    if (path === null || known?.has(path) || known?.size === MOST_PATHS || isLeftOut(worktree, path)) return
    const file = join(worktree, path)
    // Agents create worktrees inside a checkout. These have their own watches.
    const isInner = (other: string) => other !== worktree && contains(worktree, other) && contains(other, file)
    if ([...this.#watches.keys()].some(isInner)) return
    if (known) return void known.add(path)
    this.#dirty.set(worktree, new Set([path]))
    this.#onDirty(worktree)
  }
}

/** On systems other than Linux, `fs.watch` can watch a folder recursively. */
export const watchWithSystem: WatchFolder = (folder, onEvent, onError, ignored) =>
  process.platform === 'linux'
    ? watchTree(folder, onEvent, onError, ignored)
    : watch(folder, { recursive: true, persistent: false }, (_event, path) => onEvent(path)).on('error', onError)
