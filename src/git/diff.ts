import type { DiffFile } from '../../common/records/diff.ts'
import { listWorktree } from './files.ts'
import { textsAmong } from './hidden-text.ts'
import { isKeptByUs } from './own-folder.ts'
import { readPatches } from './patches.ts'
import { safeRevision } from './refs.ts'
import { git } from './run-git.ts'
import { ROOM_FOR_ALL, type Room } from './unified-diff.ts'
import { untrackedFile } from './untracked-file.ts'

/**
 * A worktree's whole change since `base`, committed or not, untracked text files included; throws git's failure. Whoever has
 * listed the untracked ones hands them over.
 */
export function readDiff(repo: string, base: string, untracked = listWorktree(repo).untracked): DiffFile[] {
  const room = { ...ROOM_FOR_ALL }
  const tracked = trackedFiles(repo, safeRevision(base), room)
  const isOfChange = (path: string) => !isKeptByUs(path)
  return [
    ...tracked.filter(({ path }) => isOfChange(path)),
    ...untracked.filter(isOfChange).flatMap((path) => untrackedFile(repo, path, room) ?? []),
  ]
}

function trackedFiles(repo: string, base: string, room: Room): DiffFile[] {
  try {
    return filesSince(repo, base, room)
  } catch (error) {
    const unborn = base === 'HEAD' && !git(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'], { allowFail: true })
    if (!unborn) throw error
    // The empty tree's id depends on how the repository hashes; git gets no input here, and that is its content.
    return filesSince(repo, git(repo, ['hash-object', '-t', 'tree', '--stdin']).trim(), room)
  }
}

function filesSince(repo: string, revision: string, room: Room): DiffFile[] {
  const files = readPatches(repo, revision, { room })
  const hidden = textsAmong(
    repo,
    revision,
    files.filter(({ binary }) => binary),
  )
  if (hidden.length === 0) return files
  const shown = new Map(
    readPatches(repo, revision, { only: hidden, asText: true, room }).map((file) => [file.path, file]),
  )
  return files.map((file) => (file.binary && shown.get(file.path)) || file)
}
