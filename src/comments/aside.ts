import type { Comment } from '../../common/records/comments.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import { awaitingAnswer } from './claim-rules.ts'
import { readComments, rewrite } from './comment-file.ts'

const MOST_KEPT = 4

/**
 * Called when a worktree gets another change. Stores the comments of the previous one, and restores those of a change
 * that comes back. Comments that an agent still has to answer stay.
 */
export function changeTalk(id: string, worktree: string, before: string, now: string): void {
  const file = home('changes', `${id}.comments.json`)
  const { [now]: own = [], ...others } = readJson<Record<string, readonly Comment[]>>(file, {})
  if (own.length === 0 && readComments(worktree).length === 0) return
  rewrite(worktree, (comments) => {
    const stays = awaitingAnswer(comments)
    const kept = { [before]: comments.filter((comment) => !stays.includes(comment)), ...others }
    writeJson(file, Object.fromEntries(Object.entries(kept).slice(0, MOST_KEPT)))
    return [...own, ...stays]
  })
}
