import type { Comment } from '../../common/records/comments.ts'
import { isAnswered } from './comment-rules.ts'

const MAX_PROGRESS = 40
const MAX_REMARK = 600

/** An agent's remark while it worked, with the comments named by each message it had been given in that turn, oldest first. */
export interface Remark {
  at: string
  text: string
  on: string[][]
  /** It said nothing after it. Whoever answers with our command says the same there; others answer so. */
  isLast?: boolean
}

/** The comment that a remark belongs on: the first one that was still open then, of the latest message that names any. */
export function progressTarget(comments: readonly Comment[], key: string, remark: Remark): Comment | undefined {
  // A conversation that was begun for them had no key of its own yet.
  const recipients = [key, `new:${key.split(':')[0]}`]
  const inHand = ({ delivered, source }: Comment) =>
    !!delivered && recipients.includes(delivered.to) && source?.kind !== 'ask' && source?.kind !== 'share'
  for (const ids of remark.on.toReversed()) {
    const named = ids.flatMap((id) => comments.find((comment) => comment.id === id) ?? []).filter(inHand)
    const isOpen = ({ resolvedAt }: Comment) => !resolvedAt || resolvedAt > remark.at
    if (named.length > 0) return named.find((comment) => isOpen(comment) && !(remark.isLast && isAnswered(comment)))
  }
  return undefined
}

/** The comments that these remarks add to. */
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
