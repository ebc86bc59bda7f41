import { basename } from 'node:path'
import { objectIn } from '../../../common/json-values.ts'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import { messageOf } from '../../base/message-of.ts'
import { fetchBranch, fetchRef, isOnOrigin } from '../../git/history/fetch.ts'
import { branchRef, deleteRef, originRef, refCommit } from '../../git/history/refs.ts'
import { GitError } from '../../git/run/run-git.ts'
import { askGh } from '../bases/gh.ts'
import { labelOf, type ReviewRef } from './review-ref.ts'

/** A fetched branch or pull request. `sha` is its commit. */
export interface Fetched extends Omit<ReviewInfo, 'input'> {
  sha: string
}

/** Fetches a branch or pull request. Call `letGo` once a worktree has checked out the commit. */
export function fetchReview(repo: string, ref: ReviewRef): Promise<Fetched> {
  return ref.branch === undefined ? fetchPullRequest(repo, ref.pr) : fetchByName(repo, ref.branch)
}

/** Deletes the ref that protected a pull request's commit from garbage collection. */
export async function letGo(repo: string, ref: ReviewRef): Promise<void> {
  if (ref.pr !== undefined) await deleteRef(repo, pullRef(ref.pr))
}

/** Use a separate ref: FETCH_HEAD is overwritten by any other fetch in the repository. */
const pullRef = (number: number) => `refs/quillmap/pull/${number}`

async function fetchPullRequest(repo: string, number: number): Promise<Fetched> {
  try {
    await fetchRef(repo, `refs/pull/${number}/head`, pullRef(number))
  } catch (cause) {
    throw new Error(await whyNotFetched(repo, number, cause), { cause })
  }
  const sha = await refCommit(repo, pullRef(number))
  const answer = await askGh(repo, ['pr', 'view', String(number), '--json', 'title,baseRefName,headRefName'])
  const { title, baseRefName: baseRef, headRefName: branch } = objectIn(answer)
  if (isName(baseRef)) await fetchBranch(repo, baseRef)
  return {
    label: labelOf({ pr: number }),
    ...(isName(title) && { title }),
    ...(isName(branch) && { branch }),
    pr: number,
    ...(isName(baseRef) && { baseRef }),
    sha,
  }
}

async function whyNotFetched(repo: string, number: number, error: unknown): Promise<string> {
  try {
    if (await isOnOrigin(repo, `refs/pull/${number}/head`)) return `Couldn't fetch PR #${number}: ${reasonOf(error)}`
    return `PR #${number} isn't in ${basename(repo)}. Pick the repository it belongs to.`
  } catch (unreachable) {
    return `Couldn't ask GitHub for PR #${number}: ${reasonOf(unreachable)}`
  }
}

const reasonOf = (error: unknown) =>
  (error instanceof GitError ? error.reason : messageOf(error)).replace(/^fatal: /, '')

const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Prefers the branch on origin to the local one, since the pushed state is under review. */
async function fetchByName(repo: string, branch: string): Promise<Fetched> {
  await fetchBranch(repo, branch)
  const sha = (await refCommit(repo, originRef(branch))) || (await refCommit(repo, branchRef(branch)))
  if (!sha) throw new Error(`Couldn't find a branch called "${branch}" locally or on origin.`)
  return { label: labelOf({ branch }), branch, sha }
}
