import { type BigIntStats, lstatSync } from 'node:fs'

const SECOND = 1_000_000_000n

/** Another text whenever a file was written, replaced or given other rights; undefined while its times aren't settled. */
export function stateIn({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string | undefined {
  return isSettled(ctimeNs) ? `${ino} ${size} ${mtimeNs} ${ctimeNs}` : undefined
}

/**
 * Whether what changes from now on gets another time than this, in nanoseconds: the clocks of file systems tick every few
 * milliseconds, those of some every two seconds.
 */
export function isSettled(time: bigint): boolean {
  return Date.now() - Number(time / 1_000_000n) > (time % SECOND === 0n ? 2100 : 100)
}

/** What the file system says of a file, or of the link that stands there; undefined when it doesn't. */
export function statsOf(file: string): BigIntStats | undefined {
  try {
    return lstatSync(file, { bigint: true, throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
