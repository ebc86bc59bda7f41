import type { WriteOptions } from '../prompts/write-options.ts'
import { cachedText, storeText } from './cache.ts'
import type { CacheKey, Earlier } from './cache-keys.ts'

// What was written last for a worktree is shown while the change has moved on. But the next task comes to the same folder, and
// often to the same files, so each text knows its change.

export type OfChange = Pick<WriteOptions, 'repo' | 'worktree' | 'analysis' | 'change'>

/** Keeps what was written last, and which files it tells of. */
export function storeLast<T>(
  { repo, change }: OfChange,
  key: CacheKey<Earlier<T>>,
  text: T,
  files: readonly string[],
): void {
  storeText(repo, key, { text, change, files })
}

/** What was written last for this change, while most files that it tells of are still in it; `some`: while any is. */
export function lastOf<T>(of: OfChange, key: CacheKey<Earlier<T>>, some = false): T | undefined {
  const last = cachedText(of.repo, key)
  if (!last || last.change !== of.change) return undefined
  const changed = new Set(of.analysis.files.map(({ path }) => path))
  const still = last.files.filter((path) => changed.has(path)).length
  return still * 2 > last.files.length || (some && still > 0) ? last.text : undefined
}
