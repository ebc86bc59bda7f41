import { attempt } from '../../../common/attempt.ts'
import { filesEnding } from '../../../common/by-suffix.ts'

/** Finds the file for a path from a build tool, a development server or a file URL, if exactly one matches. */
export function repoFile(written: string, worktree: string, files: ReadonlySet<string>): string | undefined {
  const path = plainPath(written, worktree)
  if (files.has(path)) return path
  const found = filesEnding(path, files)
  return found.length === 1 ? found[0] : undefined
}

function plainPath(written: string, worktree: string): string {
  const encoded = written
    .replace(/[?#].*$/s, '')
    .replace(/^(?:webpack-internal|webpack|file):\/*/, '/')
    .replace(/^https?:\/\/[^/]*/, '')
    .replace(/^\/@fs/, '')
    // The layer that a bundler puts before the path, such as `(app-pages-browser)/`.
    .replace(/^\/?\([^)/]*\)\//, '/')
    .replace(/^\/_N_E\//, '/')
    .replace(/^(?:\.{1,2}\/)+/, '')
  const path = attempt(() => decodeURIComponent(encoded)) ?? encoded
  const inside = path.startsWith(`${worktree}/`) ? path.slice(worktree.length) : path
  return inside.replace(/^\/+/, '').replace(/^\.\//, '')
}
