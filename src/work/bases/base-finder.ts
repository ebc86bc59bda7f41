import { branchesWith } from '../../git/history/branches.ts'
import type { History } from '../../git/history/history.ts'
import { readCreation } from '../../git/history/reflog.ts'
import { branchRef, fullRef, isCommitId, originRef, shortRef } from '../../git/history/refs.ts'

/** The base of a change, and the unmerged branch that the change is stacked on. */
export interface Base {
  /** A commit id, or "HEAD". */
  base: string
  stackedOn?: string
}

/** The HEAD of a worktree, and the branches and commits of its repository. */
export interface Position {
  /** Commit id; '' before the first commit. */
  head: string
  /** Undefined when HEAD is detached. */
  branch?: string
  /** Commit ids by full ref, as returned by `readBranches`. */
  branches: ReadonlyMap<string, string>
  history: History
}

interface Candidate {
  commit: string
  ahead: number
  name?: string
}

/** Resolves "HEAD", a commit id or a ref to a commit id. Returns undefined if the ref doesn't exist. */
export function commitAt({ head, branches }: Pick<Position, 'head' | 'branches'>, ref: string): string | undefined {
  if (ref === 'HEAD') return head || undefined
  return isCommitId(ref) ? ref : branches.get(fullRef(ref))
}

/**
 * Finds the closest base of a worktree; the first target wins a tie. `stackable` are the branches that a change may be
 * stacked on. With `cutPoint`, the commit where the branch was created also counts.
 */
export async function findBase(
  worktree: string,
  position: Position,
  targets: readonly string[],
  stackable: ReadonlySet<string>,
  cutPoint: boolean,
): Promise<Base> {
  const commits = targets.flatMap((target) => commitAt(position, target) ?? [])
  // The local main may be behind origin/main. Use the closer one, or pulled commits would count as part of the change.
  const bases = await Promise.all(commits.map((commit) => baseAgainst(position, commit)))
  const [main] = byDistance(bases.flat())
  if (!main || main.ahead === 0) return { base: main?.commit ?? 'HEAD' }

  const cut = cutPoint ? await cutFrom(worktree, position, targets) : null
  const own: Candidate = cut && cut.ahead < main.ahead ? cut : main
  const others = own.ahead > 0 ? await parents(position, main.target, stackable) : []
  const [{ commit, name } = own] = byDistance([own, ...others])
  return { base: commit, ...(name && { stackedOn: name }) }
}

/** Sorts by commits ahead, fewest first. Ties keep their order. */
const byDistance = <T extends Candidate>(candidates: readonly T[]) => [...candidates].sort((a, b) => a.ahead - b.ahead)

async function baseAgainst({ head, history }: Position, target: string) {
  const commit = head && (await history.mergeBase(head, target))
  return commit ? [{ commit, ahead: await history.count(commit, head), target }] : []
}

/**
 * Finds the commit where the branch was created, from its reflog. This still works after a squash merge of the parent,
 * but not after a rebase off it.
 */
async function cutFrom(worktree: string, position: Position, targets: readonly string[]): Promise<Candidate | null> {
  const { head, branch, history } = position
  const creation = branch ? await readCreation(worktree, branch) : null
  if (!creation || !(await history.isAncestor(creation.commit, head))) return null
  const { commit, source } = creation
  if (isSameBranch(source, position)) return null
  const commits = targets.flatMap((target) => commitAt(position, target) ?? [])
  const merged = await Promise.all(commits.map((target) => history.isAncestor(commit, target)))
  if (merged.includes(true)) return null

  const parent = parentAt(commit, position) ?? firstOther([...(await branchesWith(worktree, commit)).keys()], branch)
  // The earlier commits were made on a detached HEAD or on main before the branch was created. They are part of the
  // change.
  const wasOnMain = targets.includes(source) && position.branches.has(branchRef(source))
  if (!parent && (source === 'HEAD' || wasOnMain)) return null
  const named = source !== 'HEAD' && !/^[0-9a-f]{7,40}$/.test(source)
  const name = named ? branchName(source) : (parent ?? commit.slice(0, 8))
  return { commit, ahead: await history.count(commit, head), name }
}

/** Whether the branch was created from its own copy on a remote, as happens when it is fetched. */
function isSameBranch(source: string, { branch, branches }: Position): boolean {
  const onRemote = source.replace(/^refs\/remotes\//, '').replace(/^[^/]+\//, '')
  return source === branch || (onRemote === branch && !branches.has(branchRef(source)))
}

const parentAt = (commit: string, { branch, branches }: Position) =>
  firstOther(
    [...branches].flatMap(([ref, at]) => (at === commit ? [ref] : [])),
    branch,
  )

function firstOther(refs: readonly string[], branch: string | undefined): string | undefined {
  return refs.map(branchName).find((name) => name !== branch && name !== 'HEAD')
}

/** Returns the unmerged local branches that the change is stacked on, whose commits aren't part of it. */
async function parents(
  { head, branch, branches, history }: Position,
  target: string,
  stackable: ReadonlySet<string>,
): Promise<Candidate[]> {
  const isPushed = (name: string) => branches.has(originRef(name))
  const counts = (name: string, commit: string) =>
    name !== branch &&
    stackable.has(name) &&
    // At the same commit, the other branch may just be a second name for this change.
    (commit !== head || (!!branch && !isPushed(branch) && isPushed(name)))
  const local = branchRef('')
  const own = new Set((await history.between(target, head)).map(({ id }) => id))
  const found = [...branches].filter(
    ([ref, commit]) => ref.startsWith(local) && own.has(commit) && counts(ref.slice(local.length), commit),
  )
  return Promise.all(
    found.map(async ([ref, commit]) => ({
      commit,
      ahead: await history.count(commit, head),
      name: ref.slice(local.length),
    })),
  )
}

/** Returns the same name for a local branch and its copy on origin. */
const branchName = (ref: string) => plainName(shortRef(ref))

export const plainName = (name: string) => name.replace(/^origin\//, '')
