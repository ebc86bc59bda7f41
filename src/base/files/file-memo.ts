import { statSync } from 'node:fs'
import { isSettled } from './file-state.ts'

/**
 * Remembers what was read from files, the latest used of them, for as long as they stay as they are. Undefined for a file
 * that isn't there. `key` tells readings of one file apart.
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
      // Put back at the end, so that the file longest unread is the first one to go.
      memo.set(key, { stamp, value })
      if (memo.size > most) memo.delete(memo.keys().next().value as string)
    }
    return value
  }
}
