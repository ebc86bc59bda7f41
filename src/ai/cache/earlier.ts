import type { WriteOptions } from '../prompts/write-options.ts'
import { cachedText, storeText } from './cache.ts'
import type { CacheKey, Earlier } from './cache-keys.ts'

// The next change in a folder often edits the same files, so each text is stored with the name of its change.

export type OfChange = Pick<WriteOptions, 'repo' | 'worktree' | 'analysis' | 'change'>

export function storeLast<T>(
  { repo, change }: OfChange,
  key: CacheKey<Earlier<T>>,
  text: T,
  files: readonly string[],
): void {
  storeText(repo, key, { text, change, files })
}

/** Returns the last text for this change while most of the files that it covers are changed (with `some`, any). */
export function lastOf<T>(of: OfChange, key: CacheKey<Earlier<T>>, some = false): T | undefined {
  const last = cachedText(of.repo, key)
  if (!last || last.change !== of.change) return undefined
  const changed = new Set(of.analysis.files.map(({ path }) => path))
  const still = last.files.filter((path) => changed.has(path)).length
  return still * 2 > last.files.length || (some && still > 0) ? last.text : undefined
}
