import type { Comment } from '../../common/records/comments.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import { awaitingAnswer } from './claim-rules.ts'
import { readComments, rewrite } from './comment-file.ts'

/** The comments of a worktree's earlier changes, by change name, latest first. */
type PastComments = Readonly<Record<string, readonly Comment[]>>

/** How many changes to remember for each worktree. Users and agents switch between branches and return. */
export const MOST_CHANGES = 20

const fileOf = (id: string) => home('changes', `${id}.comments.json`)

const loadPast = (id: string) => readJson<PastComments>(fileOf(id), {})

/** Returns the comments on the current change of a worktree and on its earlier ones, which may come back. */
export function allComments({ id, path }: { id: string; path: string }): Comment[] {
  return [...readComments(path), ...Object.values(loadPast(id)).flat()]
}

/**
 * Called when a worktree gets another change. Stores the comments of the previous one, and restores those of a change
 * that comes back.
 */
export function swapComments(id: string, worktree: string, before: string, now: string): void {
  const stored = loadPast(id)
  if (!stored[now] && readComments(worktree).length === 0) return
  rewrite(worktree, (comments) => {
    const { past, own } = swapped(stored, comments, before, now)
    // Write this file first, so that an error can't lose comments.
    writeJson(fileOf(id), past)
    return own
  })
}

/**
 * Returns the comments of the change `now` as `own`, and all others as `past`. Comments that an agent still has to answer
 * stay in the worktree, where it looks for them. The copy in `past` shows which change they belong to.
 */
export function swapped(
  stored: PastComments,
  comments: readonly Comment[],
  before: string,
  now: string,
): { past: PastComments; own: readonly Comment[] } {
  const latest = new Map(comments.map((comment) => [comment.id, comment]))
  // If such a copy has no original anymore, the user has deleted the comment.
  const isCopy = (comment: Comment) => awaitingAnswer([comment]).length > 0
  const update = (comment: Comment) => latest.get(comment.id) ?? (isCopy(comment) ? [] : comment)
  const { [before]: earlier = [], ...others } = Object.fromEntries(
    Object.entries(stored).map(([name, list]) => [name, list.flatMap(update)]),
  )
  const known = new Set([earlier, ...Object.values(others)].flat().map(({ id }) => id))
  const all = { [before]: [...earlier, ...comments.filter(({ id }) => !known.has(id))], ...others }
  const { [now]: own = [], ...past } = all
  return {
    past: Object.fromEntries(Object.entries(past).slice(0, MOST_CHANGES)),
    own: [...own, ...awaitingAnswer(comments).filter((comment) => !own.includes(comment))],
  }
}
