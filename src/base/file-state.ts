import { type BigIntStats, lstatSync } from 'node:fs'

const SECOND = 1_000_000_000n

/**
 * Another text whenever a file was written, replaced or given other rights. Undefined for one that changed a moment ago: the
 * clocks of file systems tick every few milliseconds, of some every two seconds, and within one tick a file can change and
 * keep its times.
 */
export function stateIn({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string | undefined {
  const tick = ctimeNs % SECOND === 0n ? 2100 : 100
  if (Date.now() - Number(ctimeNs / 1_000_000n) <= tick) return undefined
  return `${ino} ${size} ${mtimeNs} ${ctimeNs}`
}

/** What the file system says of a file, or of the link that stands there; undefined when it doesn't. */
export function statsOf(file: string): BigIntStats | undefined {
  try {
    return lstatSync(file, { bigint: true, throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
