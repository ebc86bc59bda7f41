import { existsSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { fileStamp } from '../../base/files/paths.ts'
import { parseLine, parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { gitFolder } from './git-folder.ts'

// Files in `.quillmap` count as the user's own words, but a branch can contain files with the same names. So we ignore
// a tracked file until we have written it and told git to leave it alone. From then on, commits, resets and stashes
// skip it.

/** Tracked files in `.quillmap` with the state of the index, by worktree. */
const known = new Map<string, { index: string; tracked: readonly string[] }>()

/** Whether the branch contains this file of `.quillmap`. */
export function isFromBranch(worktree: string, name: string): boolean {
  return foreignEntry(join(worktree, '.quillmap')) !== undefined || pathsOf(worktree, name).length > 0
}

/**
 * Whether a branch contains exactly the current file. Then the file came from there, even if it is untracked now, for
 * example after `git reset`. A stash doesn't count, since it may contain the user's own files.
 */
export function isCopyFromBranch(worktree: string, name: string): boolean {
  if (!existsSync(join(worktree, '.git'))) return false
  const run = (...args: string[]) => gitSync(worktree, args, { onFailure: 'output' })
  const path = `.quillmap/${name}`
  const id = parseLine(run('hash-object', '--', path))
  // Without a protocol, git doesn't search for the content on the server of a partial clone.
  const offline = ['-c', 'protocol.allow=never', 'cat-file']
  if (id === '' || run(...offline, '-t', id) === '') return false
  const refs = run('for-each-ref', '--format=%(refname)').split('\n')
  const visited = run('log', '--walk-reflogs', '--max-count=100', '--format=%H', 'HEAD', '--').split('\n')
  const places = [...refs, ...visited, 'FETCH_HEAD'].filter((place) => place && place !== 'refs/stash')
  const input = places.map((place) => `${place}:${path}\n`).join('')
  const found = gitSync(worktree, [...offline, '--batch-check=%(objectname)'], {
    input,
    output: 'bytes',
    onFailure: 'output',
  })
  return found.toString().split('\n').includes(id)
}

/** A branch could use either to fill `.quillmap` with files from elsewhere. */
export function foreignEntry(folder: string): 'a link' | 'a repository of its own' | undefined {
  if (lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) return 'a link'
  return existsSync(join(folder, '.git')) ? 'a repository of its own' : undefined
}

/** Throws an error with instructions if git doesn't leave the file alone. */
export function hideFromGit(worktree: string, name: string): void {
  const paths = pathsOf(worktree, name)
  if (paths.length === 0) return
  gitSync(worktree, ['update-index', '--skip-worktree', '--', ...paths], { onFailure: 'output' })
  known.delete(worktree)
  if (!isFromBranch(worktree, name)) return
  const command = `git rm --cached ${paths.join(' ')}`
  throw new Error(`Git tracks ${paths[0]}, so it could be anybody's. Run "${command}" in ${worktree}, and try again.`)
}

/**
 * Returns paths as git writes them: their case may differ. Includes the folder itself if it is a link or a submodule.
 */
function pathsOf(worktree: string, name: string): string[] {
  return trackedIn(worktree).filter((path) => ['.quillmap', `.quillmap/${name}`].includes(path.toLowerCase()))
}

/** Returns the files in `.quillmap` that the branch contains, except for those that git leaves alone. */
export function trackedIn(worktree: string): readonly string[] {
  const index = fileStamp(join(gitFolder(worktree), 'index'))
  const before = known.get(worktree)
  if (before?.index === index) return before.tracked
  const listing =
    index && gitSync(worktree, ['ls-files', '-t', '-z', '--', ':(icase).quillmap'], { onFailure: 'output' })
  // "S" marks files that git leaves alone.
  const tracked = parseListing(listing)
    .filter((entry) => !entry.startsWith('S '))
    .map((entry) => entry.slice(2))
  known.set(worktree, { index, tracked })
  return tracked
}
