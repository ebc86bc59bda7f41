import { parseLine } from '../run/listing.ts'
import { git, gitSync } from '../run/run-git.ts'
import { untilMoved } from './refs-stamp.ts'

// Users see short names, and files store them. Git gets full refs, because a tag called "main" would take precedence
// over the branch.

const BRANCHES = 'refs/heads/'
const ORIGIN = 'refs/remotes/origin/'

/** The usual names of a main branch; the first one that exists counts. */
const MAIN_BRANCHES = ['main', 'master', 'trunk', 'develop'] as const

export function branchRef(name: string): string {
  return BRANCHES + name
}

export function originRef(name: string): string {
  return ORIGIN + name
}

/** Returns "HEAD", commit ids and full refs unchanged. */
export function fullRef(name: string): string {
  if (name === 'HEAD' || name.startsWith('refs/') || isCommitId(name)) return name
  return name.startsWith('origin/') ? originRef(name.slice('origin/'.length)) : branchRef(name)
}

/** Returns "main" for a local branch, and "origin/main" for origin's copy. */
export function shortRef(ref: string): string {
  if (ref.startsWith(ORIGIN)) return `origin/${ref.slice(ORIGIN.length)}`
  return ref.startsWith(BRANCHES) ? ref.slice(BRANCHES.length) : ref
}

/** A full id always refers to the same commit. */
export function isCommitId(text: string): boolean {
  return /^([0-9a-f]{40}|[0-9a-f]{64})$/.test(text)
}

/** Throws if git would take a revision from the user or a file for an option. */
export function safeRevision(revision: string): string {
  if (revision.startsWith('-')) throw new Error(`"${revision}" doesn't name a commit.`)
  return revision
}

/** Returns the revision itself if it names no commit. */
export function commitOf(repo: string, revision: string): string {
  if (isCommitId(revision) || revision.startsWith('-')) return revision
  return (revision === 'HEAD' ? headOf(repo) : idOf(repo, revision)) || revision
}

const idOf = (repo: string, revision: string): string =>
  gitSync(repo, ['rev-parse', '--verify', '--quiet', revision], { onFailure: 'output' }).trim()

const headOf = untilMoved((repo) => idOf(repo, 'HEAD'))

/** Returns '' if the ref doesn't exist. */
export async function refCommit(repo: string, ref: string): Promise<string> {
  return (await git(repo, ['rev-parse', '--verify', '--quiet', ref], { onFailure: 'empty' })).trim()
}

export async function deleteRef(repo: string, ref: string): Promise<void> {
  await git(repo, ['update-ref', '-d', ref], { onFailure: 'empty' })
}

/** Returns '' if the ref doesn't exist. */
export async function shortCommit(repo: string, ref: string): Promise<string> {
  return (await git(repo, ['rev-parse', '--verify', '--quiet', '--short', ref], { onFailure: 'empty' })).trim()
}

/**
 * Returns origin's default branch, or else the first of `MAIN_BRANCHES`. `branches` are the existing ones, by full ref.
 * `atOrigin` is the ref of origin's default branch, or ''.
 */
export function usualMain(branches: ReadonlyMap<string, string>, atOrigin: string): string | undefined {
  return atOrigin.slice(ORIGIN.length) || MAIN_BRANCHES.find((name) => branches.has(branchRef(name)))
}

/** Returns `base`, or else the commit at which the branch left the main branch, or else "HEAD" (uncommitted edits only). */
export const resolveBase = (repo: string, base?: string): string => base || forkPoint(repo)

const forkPoint = untilMoved((repo) => {
  const read = (...args: string[]) => parseLine(gitSync(repo, args, { onFailure: 'output' }))
  const listed = gitSync(repo, ['for-each-ref', '--format=%(refname) %(symref)', BRANCHES, ORIGIN], {
    onFailure: 'output',
  })
  const branches = new Map(listed.split('\n').map((line) => line.split(' ') as [string, string]))
  const main = usualMain(branches, branches.get(originRef('HEAD')) ?? '')
  if (!main || read('symbolic-ref', '--quiet', 'HEAD') === branchRef(main)) return 'HEAD'
  // With both copies, git returns the closer fork point. The local main may be behind.
  const copies = [branchRef(main), originRef(main)].filter((ref) => branches.has(ref))
  return read('merge-base', 'HEAD', ...copies) || 'HEAD'
})
