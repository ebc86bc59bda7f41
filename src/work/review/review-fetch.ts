import { basename } from 'node:path'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import { fetchBranch, fetchRef } from '../../git/history/fetch.ts'
import { branchRef, deleteRef, originRef, refCommit } from '../../git/history/refs.ts'
import { askGh, parseAnswer } from '../bases/gh.ts'
import { labelOf, type ReviewRef } from './review-ref.ts'

/** What is to be reviewed, and its commit. */
export interface Fetched extends Omit<ReviewInfo, 'input'> {
  sha: string
}

/** Fetches what a reference names. Call `letGo` once a worktree holds the commit. */
export function fetchReview(repo: string, ref: ReviewRef): Promise<Fetched> {
  return ref.branch === undefined ? fetchPullRequest(repo, ref.pr) : fetchByName(repo, ref.branch)
}

/** Deletes the ref that kept a pull request's commit from being cleaned up. */
export async function letGo(repo: string, ref: ReviewRef): Promise<void> {
  if (ref.pr !== undefined) await deleteRef(repo, pullRef(ref.pr))
}

/** A ref of our own: git's note of the latest fetch belongs to every fetch in the repository. */
const pullRef = (number: number) => `refs/quillmap/pull/${number}`

async function fetchPullRequest(repo: string, number: number): Promise<Fetched> {
  try {
    await fetchRef(repo, `refs/pull/${number}/head`, pullRef(number))
  } catch (cause) {
    const text = `PR #${number} isn't in ${basename(repo)}. Pick the repository it belongs to.`
    throw new Error(text, { cause })
  }
  const sha = await refCommit(repo, pullRef(number))
  const answer = await askGh(repo, ['pr', 'view', String(number), '--json', 'title,baseRefName,headRefName'])
  const { title, baseRefName: baseRef, headRefName: branch } = parseAnswer(answer) ?? {}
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

const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Origin's copy comes first: the reviewer sees what was pushed. */
async function fetchByName(repo: string, branch: string): Promise<Fetched> {
  await fetchBranch(repo, branch)
  const sha = (await refCommit(repo, originRef(branch))) || (await refCommit(repo, branchRef(branch)))
  if (!sha) throw new Error(`Couldn't find a branch called "${branch}" locally or on origin.`)
  return { label: labelOf({ branch }), branch, sha }
}
