import type { Comment } from '../../common/records/comments.ts'
import { isAnswered } from './comment-rules.ts'

const MAX_PROGRESS = 40
const MAX_REMARK = 600

/**
 * A remark of a working agent. `on` lists the comment ids in each message that the agent had received in that turn,
 * oldest message first.
 */
export interface Remark {
  at: string
  text: string
  on: string[][]
  /**
   * The last remark of the turn. It is the agent's answer, unless the agent has also answered with a `quillmap`
   * command.
   */
  isLast?: boolean
}

/**
 * Returns the comment that a remark belongs to: the first one that was still open, in the latest message that names
 * any.
 */
export function progressTarget(comments: readonly Comment[], key: string, remark: Remark): Comment | undefined {
  // Comments that have started a conversation were claimed before its key was known.
  const recipients = [key, `new:${key.split(':')[0]}`]
  const isClaimed = ({ delivered, source }: Comment) =>
    !!delivered && recipients.includes(delivered.to) && source?.kind !== 'ask' && source?.kind !== 'share'
  for (const ids of remark.on.toReversed()) {
    const named = ids.flatMap((id) => comments.find((comment) => comment.id === id) ?? []).filter(isClaimed)
    const isOpen = ({ resolvedAt }: Comment) => !resolvedAt || resolvedAt > remark.at
    if (named.length > 0) return named.find((comment) => isOpen(comment) && !(remark.isLast && isAnswered(comment)))
  }
  return undefined
}

/** Returns the comments to which these remarks add something. */
export function withProgress(comments: readonly Comment[], key: string, remarks: readonly Remark[]): Comment[] {
  const changed = new Map<string, Comment>()
  for (const remark of remarks) {
    const target = progressTarget(comments, key, remark)
    if (!target) continue
    const comment = changed.get(target.id) ?? target
    const progress = comment.progress ?? []
    const line = { at: remark.at, text: remark.text.slice(0, MAX_REMARK) }
    if (progress.some(({ at, text }) => at === line.at && text === line.text)) continue
    changed.set(comment.id, { ...comment, progress: [...progress, line].slice(-MAX_PROGRESS) })
  }
  return [...changed.values()]
}
