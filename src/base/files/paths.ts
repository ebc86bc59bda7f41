import { realpathSync, statSync } from 'node:fs'
import { isAbsolute, relative, sep } from 'node:path'

/** Whether `path` is `folder` or inside it. Compares text only: resolve symbolic links first if they matter. */
export function contains(folder: string, path: string): boolean {
  const way = relative(folder, path)
  // On Windows, the relative path to another drive is absolute.
  return way === '' || !(way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way))
}

/** Like `contains`, but resolves symbolic links first. False if either path doesn't exist. */
export function reallyContains(folder: string, path: string): boolean {
  try {
    return contains(realpathSync.native(folder), realpathSync.native(path))
  } catch {
    return false
  }
}

/** Returns the path unchanged if it doesn't exist. */
export function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

/** Returns a string that changes when the file is written or replaced; '' if the file is missing. */
export function fileStamp(file: string): string {
  try {
    const { ino, mtimeNs } = statSync(file, { bigint: true })
    return `${ino} ${mtimeNs}`
  } catch {
    return ''
  }
}

/** Returns milliseconds; 0 if the file is missing. */
export function changedAt(file: string): number {
  try {
    return statSync(file).mtimeMs
  } catch {
    return 0
  }
}
