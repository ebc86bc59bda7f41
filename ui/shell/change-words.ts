import type { WorkItem } from '../../common/records/work.ts'
import { daysAgo, minutesAgo, plural } from '../kit/text.ts'

/** How a change is named everywhere. */
export function changeTitle(change: WorkItem): string {
  const written = change.pr?.title || change.review?.title || change.subject
  if (written) return withoutCommitPrefix(written)
  if (change.branch === '(detached)') return `Detached · ${worktreeFolder(change)}`
  return change.onMain ? change.branch : branchWords(change.branch)
}

/** "fix(api)!: drop the old routes" reads "Drop the old routes". */
function withoutCommitPrefix(text: string): string {
  const prefix = /^(feat|fix|refactor|chore|docs|test|perf|build|ci|style|revert)(\([^)]*\))?!?:\s*(?=\S)/i
  return prefix.test(text) ? capitalised(text.replace(prefix, '')) : text
}

/** The worktree's folder; the one above it where that is only named after the repository. */
function worktreeFolder({ path, repo }: WorkItem): string {
  const [folder = '', above = ''] = path.split(/[\\/]/).filter(Boolean).reverse()
  return folder === repo ? above : folder
}

/** "feature/add-invoice-pdf-4f2a9c" reads "Add invoice pdf". */
function branchWords(branch: string): string {
  const name = branch.slice(branch.lastIndexOf('/') + 1) || branch
  const words = name.split(/[-_]+/).filter(Boolean)
  // Agents end the names of their branches with random letters and digits.
  if (words.length > 1 && /^(?=.*\d)(?=.*[a-z])[a-z\d]{4,}$/i.test(words.at(-1)!)) words.pop()
  return capitalised(words.join(' ').trim()) || branch
}

function capitalised(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}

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
