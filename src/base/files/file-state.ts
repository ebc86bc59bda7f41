import { type BigIntStats, lstatSync } from 'node:fs'

const SECOND = 1_000_000_000n

/**
 * Returns a key for a file's content and permissions; undefined shortly after a change, when another could go
 * unnoticed.
 */
export function stateIn({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string | undefined {
  return isSettled(ctimeNs) ? `${ino} ${size} ${mtimeNs} ${ctimeNs}` : undefined
}

/**
 * Whether all changes after `now`, in milliseconds, get another timestamp than `time`, in nanoseconds. The clocks of file systems tick every
 * few milliseconds, some only every two seconds.
 */
export function isSettled(time: bigint, now = Date.now()): boolean {
  return now - Number(time / 1_000_000n) > (time % SECOND === 0n ? 2100 : 100)
}

/** Like `lstat`, but returns undefined if the file can't be read. */
export function statsOf(file: string): BigIntStats | undefined {
  try {
    return lstatSync(file, { bigint: true, throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
