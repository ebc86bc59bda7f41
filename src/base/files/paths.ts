import { realpathSync, statSync } from 'node:fs'
import { isAbsolute, relative, sep } from 'node:path'

/** Whether `path` is `folder` itself or lies below it. Compares texts: resolve links first where they matter. */
export function contains(folder: string, path: string): boolean {
  const way = relative(folder, path)
  // On Windows the way to another drive is that drive's own path.
  return way === '' || !(way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way))
}

/** The same for what the two really are, behind all links; false when one of them isn't there. */
export function reallyContains(folder: string, path: string): boolean {
  try {
    return contains(realpathSync.native(folder), realpathSync.native(path))
  } catch {
    return false
  }
}

/** The folder behind all links; the path as it is when there is none. */
export function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

/** Another text whenever the file is another one, or was written again; '' when it isn't there or can't be read. */
export function fileStamp(file: string): string {
  try {
    const { ino, mtimeNs } = statSync(file, { bigint: true })
    return `${ino} ${mtimeNs}`
  } catch {
    return ''
  }
}

/** When a file was last written, in milliseconds; 0 when it isn't there. */
export function changedAt(file: string): number {
  try {
    return statSync(file).mtimeMs
  } catch {
    return 0
  }
}
