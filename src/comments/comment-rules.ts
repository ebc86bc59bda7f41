import type { Comment } from '../../common/records/comments.ts'

/** An agent's question that still waits for the reviewer. */
export function askWaiting({ source, turns = [], resolvedBy }: Comment): boolean {
  if (source?.kind !== 'ask' || source.answered || source.dismissed) return false
  return resolvedBy !== 'you' && !turns.some((turn) => turn.by === 'you')
}

/** The agent said something after `since` (ISO 8601), and after the reviewer last looked. */
export function unseen({ turns = [], seenAt = '' }: Comment, since: string): boolean {
  const last = turns.findLast((turn) => turn.by === 'agent')
  return !!last && last.at > since && last.at > seenAt
}
