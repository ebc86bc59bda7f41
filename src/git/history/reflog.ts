import { join } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { readPart } from '../../base/files/file-part.ts'
import { git, IN_CHECKS } from '../run/run-git.ts'
import { gitFolder, sharedFolder } from '../worktree/git-folder.ts'
import { branchRef } from './refs.ts'

/** In bytes. */
const LONGEST_ENTRY = 4096

/** Where a branch was created, and the name that it was created from, as the user typed it. */
export interface Creation {
  commit: string
  source: string
}

/** Returns null if the reflog entry has expired. */
export async function readCreation(repo: string, branch: string): Promise<Creation | null> {
  const log = join(sharedFolder(gitFolder(repo)), 'logs', branchRef(branch))
  const text = attempt(() => readPart(log, 0, LONGEST_ENTRY).toString())
  if (text !== undefined) return parseCreation(text.replace(/^\S+ (\S+) [^\t\n]*\t/, '$1 '))
  // The repository may use reftables.
  const args = ['reflog', 'show', '--format=%H %gs', branchRef(branch)]
  return parseCreation((await git(repo, args, { ...IN_CHECKS, onFailure: 'no' })).trim().split('\n').at(-1)!)
}

/** Parses the first entry of a reflog. */
function parseCreation(text: string): Creation | null {
  const [, commit, source] = /^([0-9a-f]+) branch: Created from (.*)/.exec(text) ?? []
  return commit && source !== undefined ? { commit, source } : null
}

/** Returns the current names of renamed branches, by each earlier name. `branches` are the existing ones, by full ref. */
export async function readRenames(repo: string, branches: ReadonlyMap<string, unknown>): Promise<Map<string, string>> {
  const args = ['log', '--walk-reflogs', '--branches', '--grep-reflog=^Branch: renamed ', '--format=%gs']
  const names = new Map<string, string>()
  // The latest rename of a branch comes first.
  for (const line of (await git(repo, args, { ...IN_CHECKS, onFailure: 'no' })).split('\n')) {
    const [, from, to] = / renamed refs\/heads\/(\S+) to refs\/heads\/(\S+)$/.exec(line) ?? []
    const now = to && (branches.has(branchRef(to)) ? to : names.get(to))
    if (from && now && !names.has(from)) names.set(from, now)
  }
  return names
}
