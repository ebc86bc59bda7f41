import { type FSWatcher, lstatSync, readFileSync, watch } from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { attempt } from '../../../common/attempt.ts'
import { statsOf } from '../../base/files/file-state.ts'
import { entriesIn } from '../../base/files/folders.ts'
import { serialize } from '../../base/serialize.ts'
import { type Ignored, readIgnored } from '../../git/changes/status.ts'
import { gitFolder, sharedFolder } from '../../git/worktree/git-folder.ts'
import { isLeftOut, type WatchFolder } from './watch-folder.ts'

// Linux reports only events directly in a watched folder, so each folder needs its own watch. The number of watches per
// user is limited, and some development servers fail to start when none are left.

/** How long to block the event loop while walking through folders. */
const SLICE_MS = 10
/**
 * In bytes. Files aren't compared if the index is larger, which means more than 10,000 files. Another `git status` takes as
 * long for them, but doesn't block the engine.
 */
const MOST_INDEX = 1024 * 1024

/** The number of watches of all trees, and their limit. */
let taken = 0
let most: number | undefined

/** Watches a worktree recursively, except for other worktrees in it and what git ignores. */
export const watchTree: WatchFolder = (...given) => new FolderTree(...given)

class FolderTree {
  isReady = false
  readonly #root: string
  readonly #onEvent: (path: string) => void
  readonly #onError: () => void
  readonly #watchers = new Map<string, FSWatcher>()
  /** The ignore rules in the git folder, which all worktrees share. */
  readonly #excludes: string
  readonly #rules: FSWatcher | undefined
  /** Folders that have no watch yet. */
  readonly #left: string[] = []
  /** Paths ignored by git, relative to the root. */
  #ignored: ReadonlySet<string> = new Set()
  /** Read before this watch was created. Undefined once it is ready. */
  #before: Ignored | undefined
  /** Whether files may have changed before their folder was watched. */
  #mayBeEdited: boolean
  /** Whether ignore rules have changed since `#ignored` was read. */
  #isOutdated = false
  #isBusy = false
  #isClosed = false

  constructor(...[root, onEvent, onError, ignored]: Parameters<WatchFolder>) {
    this.#root = root
    this.#onEvent = onEvent
    this.#onError = onError
    this.#before = ignored
    this.#mayBeEdited = !ignored || (statsOf(join(gitFolder(root), 'index'))?.size ?? 0) > MOST_INDEX
    this.#excludes = join(sharedFolder(gitFolder(root)), 'info/exclude')
    this.#rules = this.#watchRules()
    this.#add(root)
  }

  close(): void {
    this.#isClosed = true
    this.#rules?.close()
    this.#drop(this.#root)
  }

  #watchRules(): FSWatcher | undefined {
    const hear = (_event: string, name: string | null) => name === basename(this.#excludes) && this.#startAgain()
    return attempt(() => watch(dirname(this.#excludes), { persistent: false }, hear).on('error', () => {}))
  }

  /** Called when ignore rules have changed, which can affect any folder. */
  #startAgain(): void {
    if (this.#isClosed) return
    this.#isOutdated = true
    this.#drop(this.#root)
    this.#add(this.#root)
  }

  #add(folder: string): void {
    this.#left.push(folder)
    if (!this.#isBusy) void this.#goThrough()
  }

  async #goThrough(): Promise<void> {
    this.#isBusy = true
    try {
      // One tree at a time: at startup there may be dozens, and the user is waiting for the list.
      await serialize('trees', () => this.#watchAll())
      if (this.#isClosed) return
      const [before, mayBeEdited] = [this.#before, this.#mayBeEdited]
      // This only applies to the first time.
      this.#before = undefined
      this.#mayBeEdited = true
      const isChanged = (folder: string) => before?.isChanged(folder) || before?.isChanged(join(folder, '.gitignore'))
      if (before?.isChanged(this.#excludes) || [...this.#watchers.keys()].some(isChanged)) {
        // Git may ignore other files by now, so start again.
        this.#drop(this.#root)
        this.#left.push(this.#root)
        return await this.#goThrough()
      }
      this.isReady = true
      if (mayBeEdited) this.#onEvent('')
    } catch {
      this.close()
      this.#onError()
    } finally {
      this.#isBusy = false
    }
  }

  async #watchAll(): Promise<void> {
    const known = this.#isOutdated ? undefined : this.#before?.paths
    this.#isOutdated = false
    // The rules may change again while git reads them.
    if (!known) this.#watch(this.#root)
    this.#ignored = known ?? (await readIgnored(this.#root))
    let began = performance.now()
    for (let folder = this.#left.pop(); folder !== undefined && !this.#isClosed; folder = this.#left.pop()) {
      this.#watch(folder)
      if (performance.now() - began < SLICE_MS) continue
      await nextTurn()
      began = performance.now()
    }
    if (!this.#isOutdated || this.#isClosed) return
    // These watches were chosen by the old rules.
    this.#drop(this.#root)
    this.#left.push(this.#root)
    await this.#watchAll()
  }

  /** Throws if no more watches are available. */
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
      // Deleted in the meantime, or unreadable, also for git.
      if (['ENOENT', 'ENOTDIR', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) return
      throw error
    }
    // Read the entries only after the watch has started, or a folder created in between would be missed.
    const entries = entriesIn(folder)
    // A submodule is part of the worktree that contains it, but a nested worktree isn't.
    const hasGit = folder !== this.#root && entries.some((entry) => entry.name === '.git' && entry.isFile())
    if (hasGit && dirname(gitFolder(folder)).endsWith('worktrees')) this.#drop(folder)
    else for (const entry of entries) this.#visit(folder + sep + entry.name, entry.isDirectory())
  }

  #visit(path: string, isFolder: boolean): void {
    if (isFolder) this.#left.push(path)
    else if (!this.#mayBeEdited && this.#before?.isChanged(path) !== false) this.#mayBeEdited = !this.#isIgnored(path)
  }

  #hear(event: string, path: string): void {
    if (this.#isClosed || this.#isIgnored(path)) return
    // The name may now belong to a different folder.
    if (event === 'rename') this.#drop(path)
    if (basename(path) === '.gitignore') this.#startAgain()
    else if (!this.#watchers.has(this.#root)) this.#add(this.#root)
    else if (event === 'rename' && lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) this.#add(path)
    else this.#onEvent(relative(this.#root, path))
  }

  #isIgnored(path: string): boolean {
    const place = relative(this.#root, path)
    return isLeftOut(this.#root, place) || this.#ignored.has(place)
  }

  /** Closes the watches of a folder and of everything in it. */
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
