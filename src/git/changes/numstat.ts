import { LruCache } from '../../base/lru-cache.ts'
import { gitWithTimeout } from '../run/run-git.ts'
import { type Change, NAMING, parseChanges } from './change.ts'
import { signsIn } from './change-signs.ts'

// In characters; '' for a file in which git counts nothing.
const known = new LruCache<string>(8 * 1024 * 1024)
// Git is faster when so many are named than when it looks at all.
const FEW = 200

/**
 * Each file that differs between a revision and the working tree, with its counts of lines as git prints them; none when
 * there is no such revision. Git counts only in the files that changed since it last did.
 */
export async function readNumstat(worktree: string, revision: string): Promise<Map<string, string>> {
  const { changes } = await ask(worktree, revision)
  const signs = signsOf(worktree, changes)
  const lineOf = (change: Change) => known.get(signs.get(JSON.stringify(change)) ?? '')
  const found = new Map(changes.map((change) => [change, lineOf(change)]))
  const missing = changes.filter((change) => found.get(change) === undefined)
  if (missing.length === 0) return linesOf(found)

  const some = missing.length <= FEW ? await ask(worktree, revision, missing) : undefined
  // Of some files alone, git may take others for renamed than it does of all.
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

/** By change, what its counts are found by again; undefined where they can't be. */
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

/** The changed files; with `counted`, those or else all, and the counts of their lines behind them. */
async function ask(worktree: string, revision: string, counted?: readonly Change[]) {
  const paths = (counted ?? []).flatMap(({ path, oldPath }) => (path === oldPath ? [path] : [oldPath, path]))
  const options = [...NAMING, ...(counted ? ['--numstat'] : []), '-M', revision, '--', ...paths]
  // A name may look like a pattern.
  return parseChanges(await gitWithTimeout(worktree, ['--literal-pathspecs', 'diff', ...options], { allowNo: true }))
}

/** Reads what `git diff --numstat -z` prints. A renamed file stands under its new name. */
export function parseNumstat(text: string): Map<string, string> {
  const files = new Map<string, string>()
  // The names of a renamed file follow as two fields of their own, and the path behind its counts is empty.
  for (const [, counts, same, renamed] of text.matchAll(/(\S+\t\S+)\t(?:([^\0]+)|\0[^\0]+\0([^\0]+))\0/g)) {
    const path = (same ?? renamed)!
    files.set(path, `${counts}\t${path}`)
  }
  return files
}
