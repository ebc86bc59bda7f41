import { readFileSync, realpathSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import { contains } from '../base/paths.ts'
import { parseListing } from './listing.ts'
import { remember } from './memo.ts'
import { commitOf, isCommitId } from './refs.ts'
import { git } from './run-git.ts'

/**
 * The text of a file in the worktree; '' when it can't be read, has more than `most` bytes, or really lies outside, behind
 * a link or "..".
 */
export function readWorking(repo: string, path: string, most = Number.POSITIVE_INFINITY): string {
  try {
    const place = resolve(repo, path)
    const file = realpathSync.native(place)
    // Without a link on the way, the worktree's own path is real too.
    if (!contains(file === place ? repo : realpathSync.native(repo), file)) return ''
    const stat = statSync(file)
    return stat.isFile() && stat.size <= most ? readFileSync(file, 'utf8') : ''
  } catch {
    return ''
  }
}

/** Every file in the commit that `base` names; none when it names no commit. */
export function listBaseFiles(repo: string, base: string): string[] {
  const commit = commitOf(repo, base)
  if (!isCommitId(commit)) return []
  try {
    return remember([repo, commit, 'files'], () =>
      parseListing(git(repo, ['ls-tree', '-r', '--name-only', '-z', commit])),
    )
  } catch {
    return []
  }
}

/** Every file in the worktree that is tracked, or untracked and not ignored; throws git's failure. */
export function listWorkingFiles(repo: string, globs: readonly string[] = []): string[] {
  const paths = parseListing(
    git(repo, ['ls-files', '--cached', '--others', '--exclude-standard', '-z', '--', ...globs]),
  )
  // A file in conflict is listed once for each side, and a repository inside this one as its folder.
  return [...new Set(paths)].filter((path) => !path.endsWith('/'))
}
