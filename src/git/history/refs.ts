import { parseLine } from '../run/listing.ts'
import { gitOrEmpty, gitSync } from '../run/run-git.ts'
import { untilMoved } from './refs-stamp.ts'

// Short names are what people read and what files store. On their way to git they become full refs, because git reads a
// short name in several ways: a tag called "main" would win over the branch.

const BRANCHES = 'refs/heads/'
const ORIGIN = 'refs/remotes/origin/'

/** The full ref of a local branch. */
export function branchRef(name: string): string {
  return BRANCHES + name
}

/** The full ref of origin's copy of a branch. */
export function originRef(name: string): string {
  return ORIGIN + name
}

/** The full ref of a name as people see it ("main", "origin/main"); "HEAD", commit ids and full refs stay as they are. */
export function fullRef(name: string): string {
  if (name === 'HEAD' || name.startsWith('refs/') || isCommitId(name)) return name
  return name.startsWith('origin/') ? originRef(name.slice('origin/'.length)) : branchRef(name)
}

/** The name people see for a full ref: "main" for a local branch, "origin/main" for origin's copy. */
export function shortRef(ref: string): string {
  if (ref.startsWith(ORIGIN)) return `origin/${ref.slice(ORIGIN.length)}`
  return ref.startsWith(BRANCHES) ? ref.slice(BRANCHES.length) : ref
}

/** Whether a text is the whole id of a commit and so names the same commit for ever. */
export function isCommitId(text: string): boolean {
  return /^([0-9a-f]{40}|[0-9a-f]{64})$/.test(text)
}

/** Gives back a revision that somebody typed or a file held; throws when git would take it for an option. */
export function safeRevision(revision: string): string {
  if (revision.startsWith('-')) throw new Error(`"${revision}" doesn't name a commit.`)
  return revision
}

/** The id of the commit a revision names now; the revision itself when it names none. */
export function commitOf(repo: string, revision: string): string {
  if (isCommitId(revision) || revision.startsWith('-')) return revision
  return (revision === 'HEAD' ? headOf(repo) : idOf(repo, revision)) || revision
}

const idOf = (repo: string, revision: string): string =>
  gitSync(repo, ['rev-parse', '--verify', '--quiet', revision], { allowFail: true }).trim()

const headOf = untilMoved((repo) => idOf(repo, 'HEAD'))

/** The commit a ref names now; '' when there is no such ref. */
export async function refCommit(repo: string, ref: string): Promise<string> {
  return (await gitOrEmpty(repo, ['rev-parse', '--verify', '--quiet', ref])).trim()
}

export async function deleteRef(repo: string, ref: string): Promise<void> {
  await gitOrEmpty(repo, ['update-ref', '-d', ref])
}

/** The short id of the commit a ref names now; '' when there is no such ref. */
export async function shortCommit(repo: string, ref: string): Promise<string> {
  return (await gitOrEmpty(repo, ['rev-parse', '--verify', '--quiet', '--short', ref])).trim()
}

/**
 * What a change is compared with: `base` as it is when it names something, else where the work left `main` or `master`, else
 * "HEAD" (only what isn't committed yet).
 */
export const resolveBase = (repo: string, base?: string): string => base || forkPoint(repo)

const forkPoint = untilMoved((repo) => {
  const current = parseLine(gitSync(repo, ['symbolic-ref', '--quiet', 'HEAD'], { allowFail: true }))
  for (const candidate of [branchRef('main'), branchRef('master')]) {
    if (current === candidate) break
    const found = gitSync(repo, ['merge-base', 'HEAD', candidate], { allowFail: true }).trim()
    if (found) return found
  }
  return 'HEAD'
})
