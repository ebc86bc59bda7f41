import { listWorkingFilesAsync } from '../git/files/working-files.ts'
import type { FileList } from '../packs/contract.ts'

/** A worktree with the version of its latest analysis. */
export interface Worktree {
  path: string
  version: number
}

const FILES_MS = 30_000

/** Returns the files that git lists. The list is renewed after each analysis, so it has all files in the analysis. */
export const workingFiles = keptFor(
  FILES_MS,
  async ({ path }): Promise<FileList> => new Set(await listWorkingFilesAsync(path)),
)

/** Caches a value for each worktree, for up to `ms` milliseconds and until the next analysis. */
export function keptFor<T>(ms: number, make: (worktree: Worktree) => Promise<T>): (worktree: Worktree) => Promise<T> {
  const kept = new Map<string, { at: number; version: number; value: Promise<T> }>()
  return (worktree) => {
    const { path, version } = worktree
    const known = kept.get(path)
    if (known?.version === version && Date.now() - known.at < ms) return known.value
    // Lists of files are large, and worktrees are removed over time.
    for (const [other, { at }] of kept) if (Date.now() - at >= ms) kept.delete(other)
    const made = { at: Date.now(), version, value: make(worktree) }
    kept.set(path, made)
    made.value.catch(() => kept.get(path) === made && kept.delete(path))
    return made.value
  }
}
