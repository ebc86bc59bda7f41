import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { asObject } from '../../../common/json-values.ts'
import { oncePer } from '../../../common/once.ts'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import { reallyContains, realPath } from '../../base/files/paths.ts'
import { serialize } from '../../base/serialize.ts'
import { home } from '../../base/state/home.ts'
import { stateFile } from '../../base/state/state-file.ts'
import { History } from '../../git/history/history.ts'
import { mainBranch } from '../../git/history/main-branch.ts'
import { branchRef, originRef, refCommit } from '../../git/history/refs.ts'
import { originUrl } from '../../git/history/remote.ts'
import { GitError } from '../../git/run/run-git.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { removeWorktree } from '../../git/worktree/worktrees.ts'
import { makeCheckout, moveCheckout } from './review-checkout.ts'
import { type Fetched, fetchReview, letGo } from './review-fetch.ts'
import { folderName, isRemoteOf, parseRef, slugOf } from './review-ref.ts'

/** Someone else's branch or pull request in its own worktree, as stored in `reviews.json`. */
export interface ReviewCheckout extends ReviewInfo {
  /** The commit that is checked out. */
  sha: string
  /** The real path of the worktree. */
  path: string
  /** The main checkout of the repository. */
  repo: string
  /** When it was first created, in milliseconds. */
  createdAt: number
}

export type OnStage = (stage: 'fetching' | 'checking out') => void

const file = () => stateFile<readonly unknown[]>(home('reviews.json'), [], Array.isArray, { indent: 2 })

/** Returns all review checkouts, the last created or updated one at the end. */
export const loadReviews = (): readonly ReviewCheckout[] => soundReviews(file().read())

/** Drops invalid entries, such as from manual edits or a damaged disk. */
const soundReviews = oncePer((stored: readonly unknown[]) => stored.filter(isReview))

function isReview(stored: unknown): stored is ReviewCheckout {
  const { path, repo } = asObject(stored)
  return typeof path === 'string' && typeof repo === 'string'
}

/** Returns undefined if the worktree isn't a review checkout. */
export function readReview(worktree: string): ReviewInfo | undefined {
  const reviews = loadReviews()
  if (reviews.length === 0) return undefined
  const found = byRealPath(reviews).get(realPath(worktree))
  if (!found) return undefined
  const { input, label, title, branch, pr, baseRef } = found
  return { input, label, title, branch, pr, baseRef }
}

/** Memoized, since each check needs it for every worktree. The list stays the same object until the file changes. */
const byRealPath = oncePer(
  (reviews: readonly ReviewCheckout[]) => new Map(reviews.map((review) => [realPath(review.path), review])),
)

/** Finds the watched repository of a pull request on GitHub. `slug` is undefined if the input isn't the URL of one. */
export async function repoForUrl(repos: readonly string[], input: string): Promise<{ repo?: string; slug?: string }> {
  const slug = slugOf(input)
  if (!slug) return {}
  for (const repo of repos) if (isRemoteOf(slug, await originUrl(repo))) return { repo, slug }
  return { slug }
}

/** Fetches a branch or pull request and checks it out in its own worktree, or updates its existing checkout. */
export async function startReview(folder: string, input: string, onStage: OnStage = () => {}): Promise<ReviewCheckout> {
  const repo = mainCheckout(folder)
  const ref = parseRef(input)
  // Report this now, since another review of the same repository may have to finish first.
  onStage('fetching')
  return serialize(repo, async () => {
    try {
      const found = await fetchReview(repo, ref)
      onStage('checking out')
      const { path, createdAt } = await checkOutAt(repo, found)
      const review = { input, ...found, path, repo, createdAt }
      changeReviews((others) => [...others, review], path)
      return review
    } catch (error) {
      // Show the user git's message without the command.
      throw error instanceof GitError ? new Error(error.reason, { cause: error }) : error
    } finally {
      await letGo(repo, ref)
    }
  })
}

/** Updates a checkout to the latest pushed commit. */
export async function refreshReview(folder: string, onStage?: OnStage): Promise<ReviewCheckout> {
  const { repo, input } = reviewAt(folder)
  return startReview(repo, input, onStage)
}

/** Whether the checked out commit has anything that its base doesn't have. */
export async function hasCommits({ repo, sha, baseRef }: ReviewCheckout): Promise<boolean> {
  const main = baseRef ?? (await mainBranch(repo))
  const refs = baseRef ? [originRef(main)] : [branchRef(main), originRef(main)]
  const bases = (await Promise.all(refs.map((ref) => refCommit(repo, ref)))).filter(Boolean)
  const history = new History(repo)
  const merged = await Promise.all(bases.map((base) => history.isAncestor(sha, base)))
  return !merged.includes(true)
}

/** Returns the message for a review without changes. */
export async function nothingToReview({ repo, label, baseRef }: ReviewCheckout, since = ''): Promise<string> {
  return `Nothing to review: ${label} has no changes against ${baseRef ?? (await mainBranch(repo))}${since}.`
}

export async function removeReview(folder: string): Promise<void> {
  const { repo, path } = reviewAt(folder)
  await serialize(repo, async () => {
    await removeWorktree(repo, path)
    if (isReviewFolder(path)) rmSync(path, { recursive: true, force: true })
    changeReviews((others) => others, path)
  })
}

function reviewAt(folder: string): ReviewCheckout {
  const found = loadReviews().find(({ path }) => path === folder)
  if (!found) throw new Error('Not a review checkout.')
  return found
}

/** Updates the stored reviews. `change` gets all of them except the one at `path`. */
function changeReviews(change: (others: ReviewCheckout[]) => ReviewCheckout[], path: string): void {
  file().change((all) => change(all.filter(isReview).filter((review) => review.path !== path)))
}

/** Updates the existing checkout of a review, or creates one. */
async function checkOutAt(repo: string, { label, sha }: Fetched): Promise<Pick<ReviewCheckout, 'path' | 'createdAt'>> {
  const known = loadReviews().find((review) => review.repo === repo && review.label === label)
  if (known && existsSync(known.path)) {
    await moveCheckout(known.path, sha)
    return { path: known.path, createdAt: known.createdAt }
  }
  const path = freePath(repo, label)
  if (existsSync(path)) {
    await removeWorktree(repo, path)
    rmSync(path, { recursive: true, force: true })
  }
  await makeCheckout(repo, path, sha)
  return { path, createdAt: Date.now() }
}

/** Returns a folder that no other review uses. */
function freePath(repo: string, label: string): string {
  const parent = home('reviews', basename(repo))
  mkdirSync(parent, { recursive: true })
  // Git lists worktrees by their real paths.
  const path = join(realpathSync(parent), folderName(label))
  const holder = loadReviews().find((review) => review.path === path)
  if (!holder || (holder.repo === repo && holder.label === label)) return path
  // The folder belongs to another project with the same name, or to a branch with a similar name.
  return `${path}-${createHash('sha1').update(`${repo} ${label}`).digest('hex').slice(0, 8)}`
}

/** Prevents deleting anything outside of the reviews folder. */
function isReviewFolder(path: string): boolean {
  const reviews = home('reviews')
  return reallyContains(reviews, path) && realPath(reviews) !== realPath(path)
}
