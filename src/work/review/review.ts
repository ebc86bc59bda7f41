import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { asObject } from '../../../common/json-values.ts'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import { reallyContains, realPath } from '../../base/files/paths.ts'
import { oncePer } from '../../base/once.ts'
import { serialize } from '../../base/serialize.ts'
import { home } from '../../base/state/home.ts'
import { changeJson, readJson } from '../../base/state/json-file.ts'
import { originUrl } from '../../git/history/remote.ts'
import { GitError } from '../../git/run/run-git.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { removeWorktree } from '../../git/worktree/worktrees.ts'
import { makeCheckout, moveCheckout } from './review-checkout.ts'
import { type Fetched, fetchReview, letGo } from './review-fetch.ts'
import { folderName, isRemoteOf, parseRef, slugOf } from './review-ref.ts'

/** Someone else's branch or pull request in a worktree of its own, as `reviews.json` keeps it. */
export interface ReviewCheckout extends ReviewInfo {
  /** The commit checked out. */
  sha: string
  /** The real path of its folder. */
  path: string
  /** The main checkout whose worktree it is. */
  repo: string
  /** When it was first made, in milliseconds. */
  createdAt: number
}

type OnStage = (stage: 'fetching' | 'checking out') => void

const file = () => home('reviews.json')

/** Every review checkout, the one last made or refreshed at the end. */
export const loadReviews = (): readonly ReviewCheckout[] => soundReviews(readJson<unknown[]>(file(), []))

/** Without what somebody's hand or a broken disk may have left there. */
const soundReviews = oncePer((stored: readonly unknown[]) => stored.filter(isReview))

function isReview(stored: unknown): stored is ReviewCheckout {
  const { path, repo } = asObject(stored)
  return typeof path === 'string' && typeof repo === 'string'
}

/** What a worktree is a review of; nothing when it is no review checkout. */
export function readReview(worktree: string): ReviewInfo | undefined {
  const reviews = loadReviews()
  if (reviews.length === 0) return undefined
  const found = byRealPath(reviews).get(realPath(worktree))
  if (!found) return undefined
  const { input, label, title, branch, pr, baseRef } = found
  return { input, label, title, branch, pr, baseRef }
}

/** Each check asks for every worktree, and what the file holds stays the same list while nobody writes it. */
const byRealPath = oncePer(
  (reviews: readonly ReviewCheckout[]) => new Map(reviews.map((review) => [realPath(review.path), review])),
)

/** The watched repository that a pull request's address on GitHub belongs to; nothing for any other reference. */
export async function repoForUrl(repos: readonly string[], input: string): Promise<{ repo?: string; slug?: string }> {
  const slug = slugOf(input)
  if (!slug) return {}
  for (const repo of repos) if (isRemoteOf(slug, await originUrl(repo))) return { repo, slug }
  return { slug }
}

/**
 * Fetches a branch or pull request and checks it out beside the person's own work, never in it; again, it brings the
 * same checkout up to date.
 */
export async function startReview(folder: string, input: string, onStage: OnStage = () => {}): Promise<ReviewCheckout> {
  const repo = mainCheckout(folder)
  const ref = parseRef(input)
  // At once: another review of the repository may have to end first.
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
      // People see what git said, without the command.
      throw error instanceof GitError ? new Error(error.reason, { cause: error }) : error
    } finally {
      await letGo(repo, ref)
    }
  })
}

/** Brings a checkout up to date with what was pushed. */
export async function refreshReview(folder: string, onStage?: OnStage): Promise<ReviewCheckout> {
  const { repo, input } = reviewAt(folder)
  return startReview(repo, input, onStage)
}

/** Removes a checkout and what is known of it. */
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

/** Applies a change to the records of all checkouts but the one at this path. */
function changeReviews(change: (others: ReviewCheckout[]) => ReviewCheckout[], path: string): void {
  changeJson<unknown[]>(file(), [], (all) => change(all.filter(isReview).filter((review) => review.path !== path)), {
    indent: 2,
  })
}

/** Checks a review out where it is already, else into a new folder. */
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

/** The folder for a new review, which no other review holds. */
function freePath(repo: string, label: string): string {
  const parent = home('reviews', basename(repo))
  mkdirSync(parent, { recursive: true })
  // Git lists worktrees by their real paths.
  const path = join(realpathSync(parent), folderName(label))
  const holder = loadReviews().find((review) => review.path === path)
  if (!holder || (holder.repo === repo && holder.label === label)) return path
  // Another project of the same name, or a branch whose name differs only in what the folder's name leaves out.
  return `${path}-${createHash('sha1').update(`${repo} ${label}`).digest('hex').slice(0, 8)}`
}

/** Nothing outside the folder of the reviews is ever deleted. */
function isReviewFolder(path: string): boolean {
  const reviews = home('reviews')
  return reallyContains(reviews, path) && realPath(reviews) !== realPath(path)
}
