import { LruCache } from '../../base/lru-cache.ts'
import type { Change } from './change.ts'
import { isOfBlobs, signsIn } from './change-signs.ts'
import type { Patch } from './patches.ts'
import { roomOf } from './unified-diff.ts'

// By the key of the change and `asText`.
const patches = new LruCache<Patch>(64 * 1024 * 1024)
// Blob ids, by the state of the file in the worktree.
const blobs = new LruCache<string>(8 * 1024 * 1024)
// Memory for a line besides its text, in characters.
const LINE = 64

/** Caches git's patches for all worktrees. Never modify them. */
export class KnownPatches {
  readonly #changes: ReadonlyMap<string, Change>
  readonly #nameOf: (change: Change, after: string) => string
  readonly #contents: ReadonlyMap<Change, string | undefined>

  /** `changes` must contain all changes of the worktree, listed before git is asked for their patches. */
  constructor(worktree: string, changes: readonly Change[]) {
    const signs = signsIn(worktree, changes)
    this.#changes = new Map(changes.map((change) => [change.path, change]))
    this.#nameOf = signs.change
    this.#contents = new Map(changes.map((change) => [change, signs.content(change)]))
  }

  of(change: Change, asText = false): Patch | undefined {
    const content = this.#contents.get(change)
    const after = content && (change.after || blobs.get(content))
    return after ? patches.get(this.#nameOf(change, after) + asText) : undefined
  }

  keep(patch: Patch, asText = false): Patch {
    const { file, blobs: [before, after] = [] } = patch
    const change = this.#changes.get(file.path)
    // Don't cache a file that has changed since the changes were listed.
    const isTold = change && file.oldPath === change.oldPath && (!before || before === change.before)
    if (!isTold || !isOfBlobs(change)) return patch
    const blob = after ?? change.before
    const content = this.#contents.get(change)
    if (content && !change.after) blobs.keep(content, blob, blob.length)
    const { lines, chars } = roomOf(file)
    return patches.keep(this.#nameOf(change, blob) + asText, patch, chars + lines * LINE)
  }
}
