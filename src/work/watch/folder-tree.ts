import { type FSWatcher, lstatSync, readFileSync, watch } from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { entriesIn } from '../../base/files/folders.ts'
import { serialize } from '../../base/serialize.ts'
import { readIgnored } from '../../git/changes/status.ts'
import { gitFolder } from '../../git/worktree/git-folder.ts'
import { isLeftOut, type WatchFolder } from './watch-folder.ts'

// Linux tells only of what lies in a folder itself, so each folder needs a watch of its own. A person has a number of them
// for all of their programs, and a development server that gets none doesn't start any more.

/** How long requests may have to wait while folders are gone through. */
const SLICE_MS = 10

/** The watches that all trees have together, and how many they may have. */
let taken = 0
let most: number | undefined

/** Watches a worktree's folder with all below it, except for what git ignores and for other worktrees in there. */
export const watchTree: WatchFolder = (...given) => new FolderTree(...given)

class FolderTree {
  isReady = false
  readonly #root: string
  readonly #onEvent: (path: string) => void
  readonly #onError: () => void
  readonly #watchers = new Map<string, FSWatcher>()
  /** Folders that still have to get a watch. */
  readonly #left: string[] = []
  /** What git ignores, by its path from the root on. */
  #ignored: ReadonlySet<string> = new Set()
  #isBusy = false
  #isClosed = false

  constructor(...[root, onEvent, onError]: Parameters<WatchFolder>) {
    this.#root = root
    this.#onEvent = onEvent
    this.#onError = onError
    this.#add(root)
  }

  close(): void {
    this.#isClosed = true
    this.#drop(this.#root)
  }

  #add(folder: string): void {
    this.#left.push(folder)
    if (!this.#isBusy) void this.#goThrough()
  }

  async #goThrough(): Promise<void> {
    this.#isBusy = true
    try {
      // One tree at a time: an engine that starts has dozens of them, and people wait for its list.
      this.#ignored = await serialize('ignored', () => readIgnored(this.#root))
      let began = performance.now()
      for (let folder = this.#left.pop(); folder !== undefined && !this.#isClosed; folder = this.#left.pop()) {
        this.#watch(folder)
        if (performance.now() - began < SLICE_MS) continue
        await nextTurn()
        began = performance.now()
      }
      if (this.#isClosed) return
      this.isReady = true
      // In a new folder something may have happened before it had its watch.
      this.#onEvent('')
    } catch {
      this.close()
      this.#onError()
    } finally {
      this.#isBusy = false
    }
  }

  /** Fails when there are no more watches to be had. */
  #watch(folder: string): void {
    if (this.#watchers.has(folder) || this.#isIgnored(folder)) return
    most ??= halfOfAll()
    if (taken >= most) throw new Error('The other half is for other programs.')
    try {
      const hear = (event: string, name: string | null) => this.#hear(event, join(folder, name ?? ''))
      const watcher = watch(folder, { persistent: false }, hear).on('error', () => this.#drop(folder))
      this.#watchers.set(folder, watcher)
      taken++
    } catch (error) {
      // Gone meanwhile, or closed to us and so to git.
      if (['ENOENT', 'ENOTDIR', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) return
      throw error
    }
    // Only now: of a folder made from here on we hear.
    const entries = entriesIn(folder)
    // A submodule is part of the worktree around it, and another worktree isn't.
    const hasGit = folder !== this.#root && entries.some((entry) => entry.name === '.git' && entry.isFile())
    if (hasGit && dirname(gitFolder(folder)).endsWith('worktrees')) this.#drop(folder)
    else for (const entry of entries) if (entry.isDirectory()) this.#left.push(join(folder, entry.name))
  }

  #hear(event: string, path: string): void {
    if (this.#isClosed || this.#isIgnored(path)) return
    // What has this name now may be another folder than before.
    if (event === 'rename') this.#drop(path)
    // Another list of what is ignored can bring in folders anywhere.
    if (basename(path) === '.gitignore') this.#drop(this.#root)
    if (!this.#watchers.has(this.#root)) this.#add(this.#root)
    else if (event === 'rename' && lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) this.#add(path)
    else this.#onEvent(relative(this.#root, path))
  }

  #isIgnored(path: string): boolean {
    const place = relative(this.#root, path)
    return isLeftOut(place) || this.#ignored.has(place)
  }

  /** Ends the watches of a folder and all below it. */
  #drop(folder: string): void {
    if (!this.#watchers.has(folder)) return
    for (const [path, watcher] of this.#watchers) {
      if (path !== folder && !path.startsWith(folder + sep)) continue
      watcher.close()
      this.#watchers.delete(path)
      taken--
    }
  }
}

function halfOfAll(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_user_watches', 'utf8')) / 2
  } catch {
    return Number.POSITIVE_INFINITY
  }
}
