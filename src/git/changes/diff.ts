import type { DiffFile } from '../../../common/records/diff.ts'
import { textsAmong } from '../files/hidden-text.ts'
import { type Staged, stagedBeside } from '../files/index-listing.ts'
import { listWorktree } from '../files/working-files.ts'
import { safeRevision } from '../history/refs.ts'
import { gitSync } from '../run/run-git.ts'
import { isOurFile } from '../worktree/own-folder.ts'
import type { Change } from './change.ts'
import { KnownPatches } from './known-patches.ts'
import { findChanges } from './listed-changes.ts'
import { type Patch, readPatches } from './patches.ts'
import { fitted, ROOM_FOR_ALL, type Room, textOf } from './unified-diff.ts'
import { untrackedFile } from './untracked-file.ts'

// Up to this number of files, git is faster with their paths than without.
const FEW = 200

/**
 * Includes committed, uncommitted and untracked files, except for the untracked ones in `skipped`. Pass `untracked` from
 * `listWorktree` if you have it. Throws git's error.
 */
export function readDiff(
  repo: string,
  base: string,
  untracked = listWorktree(repo).untracked,
  skipped: ReadonlySet<string> = new Set(),
): DiffFile[] {
  const room = { ...ROOM_FOR_ALL }
  const tracked = trackedFiles(repo, safeRevision(base), stagedBeside(untracked), room)
  return withUntracked(
    tracked.filter(({ path }) => !isOurFile(path, true)),
    untracked
      .filter((path) => !skipped.has(path) && !isOurFile(path, false))
      .flatMap((path) => untrackedFile(repo, path, room) ?? []),
  )
}

/** Lists a file once that `git rm --cached` removed from the index only. Without an edit, it counts as deleted. */
function withUntracked(tracked: readonly DiffFile[], untracked: readonly DiffFile[]): DiffFile[] {
  const rest = new Map(untracked.map((file) => [file.path, file]))
  const files = tracked.map((file) => {
    const now = file.status === 'deleted' ? rest.get(file.path) : undefined
    if (!now) return file
    rest.delete(file.path)
    return textOf(now) === textOf(file) ? file : replaced(file, now)
  })
  return [...files, ...rest.values()]
}

function trackedFiles(repo: string, base: string, staged: readonly Staged[] | undefined, room: Room): DiffFile[] {
  try {
    return filesSince(repo, base, staged, room)
  } catch (error) {
    const unborn =
      base === 'HEAD' && !gitSync(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'], { onFailure: 'output' })
    if (!unborn) throw error
    // The id of the empty tree depends on the repository's hash algorithm.
    return filesSince(repo, gitSync(repo, ['hash-object', '-t', 'tree', '--stdin']).trim(), staged, room)
  }
}

function filesSince(repo: string, revision: string, staged: readonly Staged[] | undefined, room: Room): DiffFile[] {
  const changes = findChanges(repo, revision, staged)
  const known = new KnownPatches(repo, changes)
  const files = Array.from(patchesOf(repo, revision, changes, known), ({ file }) => fitted(file, room))
  const binary = files.filter((file) => file.binary)
  if (binary.length === 0) return joined(files)
  const texts = new Map<string, DiffFile>()
  for (const { file } of hiddenTexts(repo, revision, changes, binary, known)) texts.set(file.path, fitted(file, room))
  return joined(files.map((file) => (file.binary && texts.get(file.path)) || file))
}

/** Git describes a file that became a link, or the reverse, as a deleted and an added file. */
function joined(files: readonly DiffFile[]): DiffFile[] {
  return files.flatMap((file, at) => {
    const [before, after] = [files[at - 1], files[at + 1]]
    if (after?.path === file.path) return []
    return before?.path === file.path ? replaced(before, file) : file
  })
}

function replaced(before: DiffFile, { untracked: _, ...file }: DiffFile): DiffFile {
  const cut = before.cut ?? file.cut
  const isLink = before.link || file.link
  return {
    ...file,
    oldPath: before.oldPath,
    status: 'modified',
    removed: before.removed,
    hunks: [...before.hunks, ...file.hunks],
    ...(isLink && { link: file.link === true }),
    ...(cut && { cut }),
  }
}

/** Yields the patches in git's order. Git only prints those that aren't cached. */
function* patchesOf(repo: string, revision: string, changes: readonly Change[], known: KnownPatches): Generator<Patch> {
  const found = changes.map((change) => known.of(change))
  const missing = changes.filter((_, n) => !found[n])
  if (missing.length > Math.max(FEW, changes.length / 2)) {
    for (const patch of readPatches(repo, revision, changes, { isAll: true })) yield known.keep(patch)
    return
  }
  const paths = new Set(missing.map(({ path }) => path))
  const fresh = readPatches(repo, revision, missing)
  let next = fresh.next()
  for (const [n, { path }] of changes.entries()) {
    const patch = found[n]
    if (patch) yield patch
    // A patch for a path that wasn't requested belongs to a change made in the meantime.
    const isOwn = ({ file }: Patch) => file.path === path || !paths.has(file.path)
    for (; !patch && !next.done && isOwn(next.value); next = fresh.next()) yield known.keep(next.value)
  }
}

/** Yields patches with lines for text files that git treats as binary. */
function* hiddenTexts(
  repo: string,
  revision: string,
  changes: readonly Change[],
  binary: readonly DiffFile[],
  known: KnownPatches,
): Generator<Patch> {
  const paths = new Set(binary.map(({ path }) => path))
  const asked = changes.filter(({ path }) => paths.has(path))
  const found = asked.flatMap((change) => known.of(change, true) ?? [])
  if (found.length === asked.length) return yield* found
  const texts = new Set(textsAmong(repo, revision, binary).map(({ path }) => path))
  const hidden = asked.filter(({ path }) => texts.has(path))
  for (const patch of readPatches(repo, revision, hidden, { asText: true })) yield known.keep(patch, true)
  // The others really are binary. Cache that, too.
  for (const change of asked) {
    const patch = texts.has(change.path) ? undefined : known.of(change)
    if (patch) known.keep(patch, true)
  }
}
