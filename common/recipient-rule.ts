import type { AgentSession } from './records/agents.ts'

/** The facts about a conversation that decide which comments it gets. */
export type Candidate = Pick<AgentSession, 'key' | 'lastSeen' | 'elsewhere' | 'changedAt' | 'isAside'>

/**
 * Returns the conversation that gets a comment on a worktree: the one that the user has picked (`to`), otherwise the
 * latest one that has changed the worktree, or else the latest one there. One-off runs come last in both groups. Undefined
 * if the picked one isn't among the candidates.
 */
export function recipientOf<T extends Candidate>(to: string | undefined, candidates: readonly T[]): T | undefined {
  return to ? candidates.find(({ key }) => key === to) : inRecipientOrder(candidates)[0]
}

/** Sorts the conversations of a worktree. The first one gets the comments for which the user has picked none. */
export function inRecipientOrder<T extends Candidate>(candidates: readonly T[]): T[] {
  return candidates.toSorted((a, b) => {
    const [first, second] = [a, b].map(rank) as [number[], number[]]
    const at = first.findIndex((value, nth) => value !== second[nth])
    return at < 0 ? 0 : second[at]! - first[at]!
  })
}

/** Higher values come first, and earlier ones count more. */
const rank = ({ lastSeen, elsewhere, changedAt, isAside }: Candidate) => [
  Number(changedAt !== undefined),
  Number(!isAside),
  changedAt ?? 0,
  // Without edits, a conversation that works in the worktree is more likely to know about it.
  Number(!elsewhere),
  lastSeen,
]
