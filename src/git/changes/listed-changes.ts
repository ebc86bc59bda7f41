import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { statsOf } from '../../base/files/file-state.ts'
import { LruCache } from '../../base/lru-cache.ts'
import type { Staged } from '../files/index-listing.ts'
import { type Tree, treeAt } from '../files/tree.ts'
import { settingsOf } from '../worktree/settings.ts'
import type { Change } from './change.ts'
import { signsIn } from './change-signs.ts'
import { readChanges } from './patches.ts'

// To list changed files, git checks all files again. Comparing lists that exist already gives the same result, except
// for renames: only git can detect those.

const NONE = '000000'
const LINK = '120000'
const REPOSITORY = '160000'

/** Old paths by new path. The cache key identifies the new and removed files. */
const renames = new LruCache<ReadonlyMap<string, string>>(4 * 1024 * 1024)

/** `staged` is the current content of the index. */
export function findChanges(repo: string, revision: string, staged: readonly Staged[] | undefined): Change[] {
  const tree = staged && treeAt(repo, revision)
  const listed = tree && compare(repo, tree, staged)
  if (!listed) return readChanges(repo, revision)
  const name = nameOf(repo, listed)
  if (name === '') return listed
  const known = name && renames.get(name)
  if (known) return withRenames(listed, known)
  const changes = readChanges(repo, revision)
  const moved = new Map(changes.flatMap(({ status, path, oldPath }) => (status === 'R' ? [[path, oldPath]] : [])))
  if (name && isSame(withRenames(listed, moved), changes)) renames.keep(name, moved, moved.size * 200)
  return changes
}

/** Returns undefined if only git can tell. */
function compare(repo: string, tree: Tree, staged: readonly Staged[]): Change[] | undefined {
  const { values } = settingsOf(repo)
  const isUsual = ['core.filemode', 'core.symlinks'].every((name) => (values.get(name) ?? 'true') === 'true')
  if (!isUsual || values.has('diff.orderfile')) return undefined
  const changes: Change[] = []
  const gone = new Set(tree.keys())
  for (const { path, mode, blob, isChanged, isGone } of staged) {
    const before = tree.get(path)
    const oldMode = before === undefined ? NONE : modeIn(tree, path)
    const newMode = isChanged && !isGone ? modeOf(join(repo, path)) : mode
    // Blob ids alone don't describe nested repositories and files that became links.
    const isOtherKind = before !== undefined && !isGone && (oldMode === LINK) !== (newMode === LINK)
    if (!newMode || mode === REPOSITORY || before === '' || isOtherKind) return undefined
    if (isGone) continue
    gone.delete(path)
    if (before === blob && oldMode === newMode && !isChanged) continue
    changes.push({
      path,
      oldPath: path,
      status: before === undefined ? 'A' : 'M',
      modes: `${oldMode} ${newMode}`,
      before: before ?? noneLike(blob),
      after: isChanged ? '' : blob,
    })
  }
  for (const path of gone) {
    const before = tree.get(path)
    if (!before) return undefined
    const modes = `${modeIn(tree, path)} ${NONE}`
    changes.push({ path, oldPath: path, status: 'D', modes, before, after: noneLike(before) })
  }
  return inOrder(changes)
}

/** Returns git's id for a missing blob, which consists of zeros. */
const noneLike = (blob: string): string => '0'.repeat(blob.length)

const modeIn = (tree: Tree, path: string): string =>
  tree.links.has(path) ? LINK : tree.programs.has(path) ? '100755' : '100644'

function modeOf(file: string): string | undefined {
  const stats = statsOf(file)
  if (stats?.isSymbolicLink()) return LINK
  return stats?.isFile() ? (stats.mode & 0o100n ? '100755' : '100644') : undefined
}

/** Git sorts names by their bytes. */
function inOrder(changes: readonly Change[]): Change[] {
  const named = changes.map((change) => ({ change, name: Buffer.from(change.path) }))
  return named.sort((a, b) => Buffer.compare(a.name, b.name)).map(({ change }) => change)
}

/** Returns '' if no file can be renamed, and undefined if the files can't be cached. */
function nameOf(repo: string, changes: readonly Change[]): string | undefined {
  const moved = changes.filter(({ status }) => status !== 'M')
  if (new Set(moved.map(({ status }) => status)).size < 2) return ''
  const signs = signsIn(repo, changes)
  const hash = createHash('sha1')
  for (const change of moved) {
    const content = signs.content(change)
    if (content === undefined) return undefined
    hash.update(`${signs.change(change, content)}\0`)
  }
  return hash.digest('base64')
}

function withRenames(changes: readonly Change[], moved: ReadonlyMap<string, string>): Change[] {
  const sources = new Set(moved.values())
  const removed = new Map(changes.flatMap((change) => (change.status === 'D' ? [[change.path, change]] : [])))
  return changes.flatMap((change) => {
    const source = removed.get(moved.get(change.path) ?? '')
    if (!source) return change.status === 'D' && sources.has(change.path) ? [] : change
    const modes = `${source.modes.slice(0, 6)} ${change.modes.slice(7)}`
    return { ...change, oldPath: source.path, status: 'R', modes, before: source.before }
  })
}

/**
 * Ignores blob ids that only one list has. Git prints those of changed files that it had to read, but not those of
 * files that were written again with the same content.
 */
const isSame = (found: readonly Change[], told: readonly Change[]): boolean =>
  found.length === told.length &&
  found.every((change, n) => {
    const other = told[n]!
    const after = change.after && other.after
    return isDeepStrictEqual({ ...change, after }, { ...other, after })
  })
