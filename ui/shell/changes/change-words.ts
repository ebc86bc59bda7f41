import type { WorkItem } from '../../../common/records/work.ts'
import { daysAgo, minutesAgo, plural } from '../../kit/text.ts'

interface ChangeStatus {
  dot: 'work' | 'idle'
  text: string
}

/** How a change stands, in a few words: the first that applies. */
export function changeStatus(change: WorkItem, now = Date.now()): ChangeStatus {
  const working = change.agents.find((agent) => agent.state === 'working')
  return working
    ? { dot: 'work', text: `${working.name} is working` }
    : { dot: 'idle', text: restingWords(change, now) }
}

function restingWords(change: WorkItem, now: number): string {
  if (!change.summary && change.analysisError) return 'Analysis failed'
  if (!change.summary) return change.progress ? `Analyzing · ${change.progress.step + 1} of 4` : 'Analyzing…'
  const [latest] = [...change.agents].sort((a, b) => b.lastSeen - a.lastSeen)
  if (latest) return `${latest.name} finished · ${minutesAgo(latest.lastSeen, now)}`
  if (change.summary.filesChanged === 0 && !change.pr) return 'No changes yet'
  const edited = change.touchedAt ?? change.lastChange
  if (edited === undefined) return `${plural(change.summary.filesChanged, 'file')} changed`
  return `Edited ${now - edited < 24 * 60 * 60_000 ? minutesAgo(edited, now) : daysAgo(edited, now)}`
}
