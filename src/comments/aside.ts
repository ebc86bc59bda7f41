import type { Comment } from '../../common/records/comments.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import { awaitingAnswer } from './claim-rules.ts'
import { readComments, rewrite } from './comment-file.ts'

const MOST_KEPT = 4

/**
 * The next task has come to a worktree: what was said about the one before is put aside under its name, and taken up again
 * should it come back. What an agent has in hand stays, for it will be answered.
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
