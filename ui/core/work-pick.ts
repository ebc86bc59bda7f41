import type { WorkItem } from '../../common/records/work.ts'

/**
 * If a new project has more changes than this, the user is asked which ones to show.
 *
 * @public
 */
export const PICK_ABOVE = 5
const RECENT_MS = 3 * 24 * 60 * 60_000

/** Time of the latest edit, commit or agent event. */
export function lastActive({ touchedAt = 0, agents }: WorkItem): number {
  return Math.max(touchedAt, ...agents.map((agent) => agent.lastSeen))
}

/** The changes to choose from, the latest first. Review checkouts aren't among them: they are always shown. */
export function pickable(changes: readonly WorkItem[], repoPath: string): WorkItem[] {
  return changes
    .filter((change) => change.repoPath === repoPath && !change.review)
    .sort((a, b) => lastActive(b) - lastActive(a))
}

/** The ids of preselected changes: recent ones, or else the first three without a merged or closed pull request. */
export function firstPicks(changes: readonly WorkItem[], now: number): string[] {
  const open = changes.filter((change) => !change.pr || change.pr.state === 'OPEN')
  const recent = open.filter((change) => isLive(change) || now - lastActive(change) < RECENT_MS)
  return (recent.length ? recent : open.slice(0, 3)).map((change) => change.id)
}

/** Whether an agent is working on the change or it needs the user. */
function isLive({ agents, openAsks, newAnswers, pr }: WorkItem): boolean {
  return agents.some((agent) => agent.state === 'working') || openAsks > 0 || newAnswers > 0 || !!pr?.reviewRequested
}
