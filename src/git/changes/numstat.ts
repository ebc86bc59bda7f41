import { LruCache } from '../../base/lru-cache.ts'
import { git, IN_CHECKS } from '../run/run-git.ts'
import { type Change, NAMING, parseChanges } from './change.ts'
import { signsIn } from './change-signs.ts'

// By the key of the change; '' if git prints no counts.
const known = new LruCache<string>(8 * 1024 * 1024)
// Up to this number of files, git is faster with their paths than without.
const FEW = 200

/**
 * Returns git's line counts by path; an empty map if the revision doesn't exist. Git only reads files that have changed
 * since the last call.
 */
export async function readNumstat(worktree: string, revision: string): Promise<Map<string, string>> {
  const { changes } = await ask(worktree, revision)
  const signs = signsOf(worktree, changes)
  const lineOf = (change: Change) => known.get(signs.get(JSON.stringify(change)) ?? '')
  const found = new Map(changes.map((change) => [change, lineOf(change)]))
  const missing = changes.filter((change) => found.get(change) === undefined)
  if (missing.length === 0) return linesOf(found)

  const some = missing.length <= FEW ? await ask(worktree, revision, missing) : undefined
  // With only some of the files, git may detect other renames.
  const isSame = some?.changes.every((change) => signs.has(JSON.stringify(change)))
  const read = some && isSame ? some : await ask(worktree, revision, [])
  const counts = parseNumstat(read.rest)
  for (const change of read.changes) {
    const sign = signs.get(JSON.stringify(change))
    const line = counts.get(change.path) ?? ''
    if (sign) known.keep(sign, line, line.length)
  }
  if (read !== some) return counts
  for (const change of missing) found.set(change, counts.get(change.path))
  return linesOf(found)
}

/** Returns cache keys by the JSON of the change; undefined if it can't be cached. */
function signsOf(worktree: string, changes: readonly Change[]): Map<string, string | undefined> {
  const signs = signsIn(worktree, changes)
  return new Map(
    changes.map((change) => {
      const content = signs.content(change)
      return [JSON.stringify(change), content && signs.change(change, content)]
    }),
  )
}

const linesOf = (found: ReadonlyMap<Change, string | undefined>): Map<string, string> =>
  new Map(
    Array.from(found, ([{ path }, line]): [string, string] => [path, line ?? '']).filter(([, line]) => line !== ''),
  )

/** With `counted`, lists only these changes (all if it is empty), followed by their line counts. */
async function ask(worktree: string, revision: string, counted?: readonly Change[]) {
  const paths = (counted ?? []).flatMap(({ path, oldPath }) => (path === oldPath ? [path] : [oldPath, path]))
  const options = [...NAMING, ...(counted ? ['--numstat'] : []), '-M', revision, '--', ...paths]
  // File names may contain wildcards.
  return parseChanges(
    await git(worktree, ['--literal-pathspecs', 'diff', ...options], { ...IN_CHECKS, onFailure: 'no' }),
  )
}

/** Returns the counts by path. A renamed file is listed by its new path. */
export function parseNumstat(text: string): Map<string, string> {
  const files = new Map<string, string>()
  // For a renamed file, the path after the counts is empty, and both paths follow as separate fields.
  for (const [, counts, same, renamed] of text.matchAll(/(\S+\t\S+)\t(?:([^\0]+)|\0[^\0]+\0([^\0]+))\0/g)) {
    const path = (same ?? renamed)!
    files.set(path, `${counts}\t${path}`)
  }
  return files
}
