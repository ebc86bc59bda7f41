import { statfsSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import { isSettled, statsOf } from './file-state.ts'

/** The types of ext, xfs, btrfs, f2fs, bcachefs, zfs, tmpfs and overlayfs on Linux. */
const LOCAL = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0xca451a4e, 0x2fc12fc1, 0x01021994, 0x794c7630])
const MOST_DRIFT_MS = 20

/**
 * Returns a function that returns whether a file or folder may have changed since this call. Of a missing file, only the
 * folder has changed. On network drives, the answer is always yes, because the times of their files come from other clocks.
 */
export function changedSinceNow(folder: string): (path: string) => boolean {
  const now = Date.now()
  const offset = now - performance.now()
  const drive = LOCAL.has(attempt(() => statfsSync(folder).type) ?? 0) ? statsOf(folder)?.dev : undefined
  return (path) => {
    const stats = statsOf(path)
    // The clock may have been set back in the meantime.
    const isSteady = Math.abs(Date.now() - performance.now() - offset) < MOST_DRIFT_MS
    return stats !== undefined && !(isSteady && stats.dev === drive && isSettled(stats.ctimeNs, now))
  }
}
