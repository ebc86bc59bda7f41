import type { DiffHunk } from '../../../common/records/diff.ts'
import { LruCache } from '../../base/lru-cache.ts'
import type { Change } from './change.ts'
import { isOfBlobs, signsIn } from './change-signs.ts'
import { type Patch, type PatchText, parsePatch } from './patches.ts'

// By the key of the change and `asText`.
const patches = new LruCache<PatchText>(64 * 1024 * 1024)
// The latest ones also stay parsed, so that data derived from their hunks with `oncePer` lasts until the next edit.
const parsed = new LruCache<Patch>(32 * 1024 * 1024, { isSpare: true })
/** The estimated size of a parsed patch with derived data, in relation to its text. */
const SIZE_OF_PARSED = 6
// The keys in `patches`.
const names = new WeakMap<readonly DiffHunk[], string>()
// Blob ids, by the state of the file in the worktree.
const blobs = new LruCache<string>(8 * 1024 * 1024)

/** Returns a value that is equal for the hunks of equal patches, unless they can't be cached. */
export const identityOf = (hunks: readonly DiffHunk[]): unknown => names.get(hunks) ?? hunks

/** Caches git's patches for all worktrees. */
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
    const name = after && this.#nameOf(change, after) + asText
    if (!name) return undefined
    const source = patches.get(name)
    return parsed.get(name) ?? (source && named(name, parsePatch(source)))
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
    const name = this.#nameOf(change, blob) + asText
    patches.keep(name, patch.source, patch.source.text.length)
    return named(name, patch)
  }
}

function named(name: string, patch: Patch): Patch {
  names.set(patch.file.hunks, name)
  return parsed.keep(name, patch, SIZE_OF_PARSED * patch.source.text.length)
}
