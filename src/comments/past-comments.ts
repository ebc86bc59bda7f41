import { asObject, objectOrNone } from '../../common/json-values.ts'
import type { Comment } from '../../common/records/comments.ts'
import { changeIdOf } from '../base/change-id.ts'
import { home } from '../base/state/home.ts'
import { stateFile } from '../base/state/state-file.ts'
import { awaitingAnswer, waitingComments } from './claim-rules.ts'
import { isStored, readComments, rewrite } from './comment-file.ts'
import { lastAsked } from './comment-rules.ts'

/** The comments of a worktree's earlier changes, by change name, latest first. */
type PastComments = Readonly<Record<string, readonly Comment[]>>

/** How many changes to remember for each worktree. Users and agents switch between branches and return. */
export const MOST_CHANGES = 20

const fileOf = (id: string) => stateFile<PastComments>(home('changes', `${id}.comments.json`), {}, hasLists)

const hasLists = (stored: unknown) =>
  objectOrNone(stored) && Object.values(asObject(stored)).every((list) => Array.isArray(list) && list.every(isStored))

const pastList = (id: string): readonly Comment[] => Object.values(fileOf(id).read()).flat()

/** Returns the comments on the current change of a worktree and on its earlier ones, which may come back. */
export function allComments({ id, path }: { id: string; path: string }): Comment[] {
  return [...readComments(path), ...pastList(id)]
}

/** Returns a comment on an earlier change of a worktree. An agent may answer it after the next task has begun. */
export function pastComment(worktree: string, id: string): Comment | undefined {
  const comment = pastList(changeIdOf(worktree)).find((past) => past.id === id)
  return comment && withoutBaseline(comment)
}

/**
 * Called when a worktree gets another change. Stores the comments of the previous one, and restores those of a change
 * that comes back. If the engine ends before `forgetRestored`, the same call can be repeated.
 */
export function swapComments(id: string, worktree: string, before: string, now: string): void {
  const stored = fileOf(id).read()
  if (!stored[now] && readComments(worktree).length === 0) return
  rewrite(worktree, (comments) => {
    const { past, own } = swapped(stored, comments, before, now)
    // Write this file first, and with all comments, so that an error can't lose any.
    fileOf(id).change(() => ({ [now]: own, ...past }))
    return own
  })
}

/** Deletes the stored comments of the current change that are in the worktree again. */
export function forgetRestored(id: string, worktree: string, now: string): void {
  if (!fileOf(id).read()[now]) return
  const present = new Set(readComments(worktree).map((comment) => comment.id))
  fileOf(id).change(({ [now]: own = [], ...past }) => {
    const missing = own.filter((comment) => !present.has(comment.id))
    return missing.length > 0 ? { [now]: missing, ...past } : past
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
  const { [before]: earlier = [], ...others } = withLatest(stored, comments)
  const known = new Set([earlier, ...Object.values(others)].flat().map(({ id }) => id))
  const all = { [before]: [...earlier, ...comments.filter(({ id }) => !known.has(id))], ...others }
  const { [now]: own = [], ...past } = all
  const staying = awaitingAnswer(comments).filter((comment) => !own.includes(comment))
  return {
    past: Object.fromEntries(Object.entries(past).slice(0, MOST_CHANGES)),
    own: [...own, ...staying.map(withoutBaseline)],
  }
}

/**
 * Moves released comments back to their earlier change, or the next task's agent would get them. Those that the user has
 * continued since then stay.
 */
export function returnComments(worktree: string, released: readonly Comment[]): void {
  const id = changeIdOf(worktree)
  const past = new Map(pastList(id).map((comment) => [comment.id, lastAsked(comment)]))
  const ids = new Set(released.map((comment) => comment.id))
  const isLeaving = (comment: Comment) => ids.has(comment.id) && past.get(comment.id) === lastAsked(comment)
  if (!waitingComments(readComments(worktree)).some(isLeaving)) return
  rewrite(worktree, (comments) => {
    const leaving = waitingComments(comments).filter(isLeaving)
    fileOf(id).change((stored) => withLatest(stored, leaving))
    return comments.filter((comment) => !leaving.includes(comment))
  })
}

/** Called when the user has deleted a comment. It may have been left from an earlier change. */
export function forgetPast(worktree: string, id: string): void {
  const changeId = changeIdOf(worktree)
  if (!pastList(changeId).some((past) => past.id === id)) return
  fileOf(changeId).change((stored) => {
    const others = Object.entries(stored).map(([name, list]) => [name, list.filter((past) => past.id !== id)])
    return Object.fromEntries(others)
  })
}

function withLatest(stored: PastComments, comments: readonly Comment[]): PastComments {
  const latest = new Map(comments.map((comment) => [comment.id, comment]))
  const entries = Object.entries(stored).map(([name, list]) => [name, list.map((past) => latest.get(past.id) ?? past)])
  return Object.fromEntries(entries)
}

/** After the next task has begun, the files that differ from the baseline aren't those that an answer has changed. */
const withoutBaseline = ({ baseline: _, ...comment }: Comment): Comment => comment
