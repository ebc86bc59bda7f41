import { LruCache } from '../../base/lru-cache.ts'
import type { Change } from './change.ts'
import { isOfBlobs, signsIn } from './change-signs.ts'
import type { Patch } from './patches.ts'
import { roomOf } from './unified-diff.ts'

// In characters.
const patches = new LruCache<Patch>(64 * 1024 * 1024)
// By the state in which a file lies in a worktree, the blob that git made of it.
const blobs = new LruCache<string>(8 * 1024 * 1024)
// What a line takes beside its text.
const LINE = 64

/** The patches that git wrote before, in whichever worktree. They are handed out again, so nobody may change them. */
export class KnownPatches {
  readonly #changes: ReadonlyMap<string, Change>
  readonly #nameOf: (change: Change, after: string) => string
  readonly #contents: ReadonlyMap<Change, string | undefined>

  /** `changes` are all that a worktree has, as they are before git is asked what they consist of. */
  constructor(worktree: string, changes: readonly Change[]) {
    const signs = signsIn(worktree, changes)
    this.#changes = new Map(changes.map((change) => [change.path, change]))
    this.#nameOf = signs.change
    this.#contents = new Map(changes.map((change) => [change, signs.content(change)]))
  }

  /** With `asText`, what was kept so. */
  of(change: Change, asText = false): Patch | undefined {
    const content = this.#contents.get(change)
    const after = content && (change.after || blobs.get(content))
    return after ? patches.get(this.#nameOf(change, after) + asText) : undefined
  }

  keep(patch: Patch, asText = false): Patch {
    const { file, blobs: [before, after] = [] } = patch
    const change = this.#changes.get(file.path)
    // What changed since the changes were listed is met again the next time.
    const isTold = change && file.oldPath === change.oldPath && (!before || before === change.before)
    if (!isTold || !isOfBlobs(change)) return patch
    const blob = after ?? change.before
    const content = this.#contents.get(change)
    if (content && !change.after) blobs.keep(content, blob, blob.length)
    const { lines, chars } = roomOf(file)
    return patches.keep(this.#nameOf(change, blob) + asText, patch, chars + lines * LINE)
  }
}
