import type { WorkItem } from '../../common/records/work.ts'

/**
 * With more changes than this, a new project asks which of them to show.
 *
 * @public
 */
export const PICK_OVER = 5
const RECENT_MS = 3 * 24 * 60 * 60_000

/** When something last happened in a change. */
export function lastActive({ touchedAt = 0, agents }: WorkItem): number {
  return Math.max(touchedAt, ...agents.map((agent) => agent.lastSeen))
}

/** The project's changes to choose from, the latest first. Reviews were asked for by name and always stay. */
export function pickable(changes: readonly WorkItem[], repoPath: string): WorkItem[] {
  return changes
    .filter((change) => change.repoPath === repoPath && !change.review)
    .sort((a, b) => lastActive(b) - lastActive(a))
}

/** The ids of the changes that are picked at first: the recent ones, else the first three that aren't finished. */
export function firstPicks(changes: readonly WorkItem[], now: number): string[] {
  const open = changes.filter((change) => !change.pr || change.pr.state === 'OPEN')
  const recent = open.filter((change) => isLive(change) || now - lastActive(change) < RECENT_MS)
  return (recent.length ? recent : open.slice(0, 3)).map((change) => change.id)
}

/** Someone works on it, or waits for the person. */
function isLive({ agents, openAsks, newAnswers, pr }: WorkItem): boolean {
  return agents.some((agent) => agent.state === 'working') || openAsks > 0 || newAnswers > 0 || !!pr?.reviewRequested
}
