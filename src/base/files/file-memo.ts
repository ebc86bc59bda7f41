import { statSync } from 'node:fs'
import { isSettled } from './file-state.ts'

/**
 * Caches what is read from files until the files change. Returns undefined for a missing file. Use `key` to cache
 * several values for one file.
 */
export function createFileMemo<T>(most = 500): (file: string, read: () => T, key?: string) => T | undefined {
  const memo = new Map<string, { stamp: string; value: T }>()
  return (file, read, key = file) => {
    const stat = statSync(file, { bigint: true, throwIfNoEntry: false })
    const known = memo.get(key)
    memo.delete(key)
    if (!stat) return undefined
    const stamp = `${stat.ino} ${stat.size} ${stat.mtimeNs}`
    const value = known?.stamp === stamp ? known.value : read()
    if (isSettled(stat.mtimeNs)) {
      // Moves to the end, because the first entry is evicted.
      memo.set(key, { stamp, value })
      if (memo.size > most) memo.delete(memo.keys().next().value as string)
    }
    return value
  }
}
