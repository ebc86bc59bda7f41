import { countCommits, isAncestor, mergeBase } from '../../git/history/ancestry.ts'
import { branchesWith, unmergedBranches } from '../../git/history/branches.ts'
import { readCreation } from '../../git/history/reflog.ts'
import { branchRef, fullRef, isCommitId, originRef, shortRef } from '../../git/history/refs.ts'

/** What a change is compared with, and the unmerged branch it sits on. */
export interface Base {
  /** A commit id, or "HEAD". */
  base: string
  stackedOn?: string
}

/** Where a worktree and its repository's branches stand. The check has it at hand for a whole repository at once. */
export interface Position {
  /** The commit checked out; '' before the first one. */
  head: string
  /** Absent when HEAD is detached. */
  branch?: string
  /** Commits by full ref, as `readBranches` gives them. */
  branches: ReadonlyMap<string, string>
}

interface Candidate {
  commit: string
  ahead: number
  name?: string
}

/** The commit of a ref as people see it; undefined when there is none. */
export function commitAt({ head, branches }: Position, ref: string): string | undefined {
  if (ref === 'HEAD') return head || undefined
  return isCommitId(ref) ? ref : branches.get(fullRef(ref))
}

/**
 * The base of a worktree among these targets, of which the earlier wins a tie. `stackable` are the branches that other
 * work may sit on; with `cutPoint`, the commit that the branch was created from counts too.
 */
export async function findBase(
  worktree: string,
  position: Position,
  targets: readonly string[],
  stackable: ReadonlySet<string>,
  cutPoint: boolean,
): Promise<Base> {
  const commits = targets.flatMap((target) => commitAt(position, target) ?? [])
  // After a pull the local main may lie behind origin's. The pulled commits aren't the work's own, so the nearer of the two
  // counts.
  const bases = await Promise.all(commits.map((commit) => baseAgainst(worktree, position.head, commit)))
  const [main] = byDistance(bases.flat())
  if (!main || main.ahead === 0) return { base: main?.commit ?? 'HEAD' }

  const cut = cutPoint ? await cutFrom(worktree, position, targets) : null
  const own: Candidate = cut && cut.ahead < main.ahead ? cut : main
  const others = own.ahead > 0 ? await parents(worktree, position, main.target, stackable) : []
  const [{ commit, name } = own] = byDistance([own, ...others])
  return { base: commit, ...(name && { stackedOn: name }) }
}

/** Those with the fewest commits after them first; equals stay in order. */
const byDistance = <T extends Candidate>(candidates: readonly T[]) => [...candidates].sort((a, b) => a.ahead - b.ahead)

async function baseAgainst(worktree: string, head: string, target: string) {
  const commit = head && (await mergeBase(worktree, head, target))
  return commit ? [{ commit, ahead: await countCommits(worktree, commit, head), target }] : []
}

/**
 * The commit that git noted when the branch was created. It needs no naming convention, survives a squash merge of the
 * parent, and is out of the branch's history once the branch is rebased off it.
 */
async function cutFrom(worktree: string, position: Position, targets: readonly string[]): Promise<Candidate | null> {
  const { head, branch } = position
  const creation = branch ? await readCreation(worktree, branch) : null
  if (!creation || !(await isAncestor(worktree, creation.commit, head))) return null
  const { commit, source } = creation
  if (isSameBranch(source, position)) return null
  const commits = targets.flatMap((target) => commitAt(position, target) ?? [])
  const merged = await Promise.all(commits.map((target) => isAncestor(worktree, commit, target)))
  if (merged.includes(true)) return null

  const parent = parentAt(commit, position) ?? firstOther([...(await branchesWith(worktree, commit)).keys()], branch)
  // The commits since then were made on no branch, or on main, before the work got its own: they belong to it.
  const wasOnMain = targets.includes(source) && position.branches.has(branchRef(source))
  if (!parent && (source === 'HEAD' || wasOnMain)) return null
  const named = source !== 'HEAD' && !/^[0-9a-f]{7,40}$/.test(source)
  const name = named ? branchName(source) : (parent ?? commit.slice(0, 8))
  return { commit, ahead: await countCommits(worktree, commit, head), name }
}

/** A branch that was fetched began at its pushed copy, on whichever remote. */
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

/** Unmerged local branches that the work was started on, so that it isn't shown with their changes. */
async function parents(
  worktree: string,
  { head, branch, branches }: Position,
  target: string,
  stackable: ReadonlySet<string>,
): Promise<Candidate[]> {
  const isPushed = (name: string) => branches.has(originRef(name))
  const counts = (name: string, commit: string) =>
    name !== branch &&
    stackable.has(name) &&
    // At HEAD's own commit it may be just a second name of the same work.
    (commit !== head || (!!branch && !isPushed(branch) && isPushed(name)))
  const local = branchRef('')
  const found = [...(await unmergedBranches(worktree, head, target))].filter(
    ([ref, commit]) => ref.startsWith(local) && counts(ref.slice(local.length), commit),
  )
  return Promise.all(
    found.map(async ([ref, commit]) => ({
      commit,
      ahead: await countCommits(worktree, commit, head),
      name: ref.slice(local.length),
    })),
  )
}

/** The branch's name, wherever it is. */
const branchName = (ref: string) => plainName(shortRef(ref))

/** Without the "origin/" in front, which people leave out. */
export const plainName = (name: string) => name.replace(/^origin\//, '')
