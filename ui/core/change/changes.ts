import type { AgentSession } from '../../../common/records/agents.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { capitalize } from '../../kit/pieces/text.ts'
import { GENERATED } from '../../kit/pieces/vocabulary.ts'
import { archivedChanges, exportedPage, listFlags, pageState, projectState } from '../state/state.ts'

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
  return prefix.test(text) ? capitalize(text.replace(prefix, '')) : text
}

/** The worktree's folder; the one above it where that is only named after the repository. */
export function worktreeFolder({ path, repo }: WorkItem): string {
  const [folder = '', above = ''] = path.split(/[\\/]/).filter(Boolean).reverse()
  return folder === repo ? above : folder
}

/** A branch's name without its folders. */
export function branchEnd({ branch }: Pick<WorkItem, 'branch'>): string {
  return branch.slice(branch.lastIndexOf('/') + 1)
}

/** "feature/add-invoice-pdf-4f2a9c" reads "Add invoice pdf". */
function branchWords(branch: string): string {
  const name = branchEnd({ branch }) || branch
  const words = name.split(/[-_]+/).filter(Boolean)
  // Agents end the names of their branches with random letters and digits.
  if (words.length > 1 && /^(?=.*\d)(?=.*[a-z])[a-z\d]{4,}$/i.test(words.at(-1)!)) words.pop()
  return capitalize(words.join(' ').trim()) || branch
}

/** The open change; none while the Codebase page is open. */
export function currentChange(): WorkItem | undefined {
  return pageState.sessions.find((change) => change.id === pageState.cur)
}

/** One that works on a change right now. */
export const workingAgent = ({ agents }: WorkItem) => agents.find((agent) => agent.state === 'working')

/** When a change or an agent at it last moved, in milliseconds. */
export const movedAt = ({ lastChange = 0, agents }: WorkItem): number =>
  Math.max(lastChange, ...agents.map(({ lastSeen }) => lastSeen))

/** The one seen last. */
export function latestAgent({ agents }: Pick<WorkItem, 'agents'>): AgentSession | undefined {
  return agents.reduce<AgentSession | undefined>(
    (latest, agent) => (latest && latest.lastSeen >= agent.lastSeen ? latest : agent),
    undefined,
  )
}

/** The agent that was last seen at the open change. */
export function currentAgent(): AgentSession | undefined {
  const change = currentChange()
  return change && latestAgent(change)
}

/** A change is open, and what is on screen is its own analysis. */
export function changeOpen(): boolean {
  const { cur, shown, A } = pageState
  return cur !== null && cur === shown && A !== null
}

/** The open change can be walked through: some file that people wrote has changed lines. */
export function canWalk(): boolean {
  if (exportedPage || !changeOpen()) return false
  return pageState.A!.files.some((file) => file.hunks.length > 0 && !GENERATED.test(file.path))
}

/** The folder of the project that actions without a change of their own work on. */
export function currentRepo(): string | undefined {
  const { project } = projectState
  const { repoList } = listFlags
  return repoList.includes(project) ? project : currentChange()?.repoPath || repoList[0]
}

export function inChosenProject(change: WorkItem): boolean {
  const { project } = projectState
  const { repoList } = listFlags
  return repoList.length < 2 || !repoList.includes(project) || change.repoPath === project
}

/** Older work, which the engine doesn't read. It's listed all the same once an agent has a question or an answer there. */
export const isLeftAside = ({ older, openAsks, newAnswers }: WorkItem) => !!older && !openAsks && !newAnswers

/** The project's older changes, which the engine doesn't read until the person asks for them. */
export function olderChanges(): WorkItem[] {
  return pageState.sessions.filter(
    (change) => isLeftAside(change) && !archivedChanges.has(change.id) && inChosenProject(change),
  )
}

/** The changes that the page lists. */
export function visibleChanges(): WorkItem[] {
  return pageState.sessions.filter(
    (change) => !isLeftAside(change) && !archivedChanges.has(change.id) && inChosenProject(change),
  )
}
