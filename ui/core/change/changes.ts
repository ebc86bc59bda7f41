import { recipientOf } from '../../../common/recipient-rule.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { capitalize } from '../../kit/pieces/text.ts'
import { isGenerated } from '../../kit/pieces/vocabulary.ts'
import { archivedChanges, exportedPage, listFlags, pageState, projectState } from '../state/state.ts'

/** The title of a change: from its pull request, its first commit or its branch. */
export function changeTitle(change: WorkItem): string {
  const written = change.pr?.title || change.review?.title || change.subject
  if (written) return withoutCommitPrefix(written)
  if (change.branch === '(detached)') return `Detached · ${worktreeFolder(change)}`
  return change.onMain ? change.branch : branchWords(change.branch)
}

/** Turns "fix(api)!: drop the old routes" into "Drop the old routes". */
function withoutCommitPrefix(text: string): string {
  const prefix = /^(feat|fix|refactor|chore|docs|test|perf|build|ci|style|revert)(\([^)]*\))?!?:\s*(?=\S)/i
  return prefix.test(text) ? capitalize(text.replace(prefix, '')) : text
}

/** The worktree's folder name, or its parent's if the folder is named after the repository. */
export function worktreeFolder({ path, repo }: WorkItem): string {
  const [folder = '', above = ''] = path.split(/[\\/]/).filter(Boolean).reverse()
  return folder === repo ? above : folder
}

/** The last part of a branch name. */
export function branchEnd({ branch }: Pick<WorkItem, 'branch'>): string {
  return branch.slice(branch.lastIndexOf('/') + 1)
}

/** Turns "feature/add-invoice-pdf-4f2a9c" into "Add invoice pdf". */
function branchWords(branch: string): string {
  const name = branchEnd({ branch }) || branch
  const words = name.split(/[-_]+/).filter(Boolean)
  // Drop the random suffix that agents add to branch names.
  if (words.length > 1 && /^(?=.*\d)(?=.*[a-z])[a-z\d]{4,}$/i.test(words.at(-1)!)) words.pop()
  return capitalize(words.join(' ').trim()) || branch
}

/** The open change. Undefined on the Codebase page. */
export function currentChange(): WorkItem | undefined {
  return pageState.changes.find((change) => change.id === pageState.openId)
}

export const workingAgent = ({ agents }: WorkItem) => agents.find((agent) => agent.state === 'working')

/** The agent that waits for the user in its own terminal. */
export const askingAgent = ({ agents }: WorkItem) => agents.find((agent) => agent.asks)

export const agentStateText = ({ state, asks }: AgentSession): string => (asks ? 'asks in its terminal' : state)

/** Time of the latest analysis or agent event, in milliseconds. */
export const movedAt = ({ lastChange = 0, agents }: WorkItem): number =>
  Math.max(lastChange, ...agents.map(({ lastSeen }) => lastSeen))

/** Returns the agent that gets the comments on a change unless the user picks another one. */
export function defaultAgent({ agents }: { agents: readonly AgentSession[] }): AgentSession | undefined {
  return recipientOf(undefined, agents)
}

export function currentAgent(): AgentSession | undefined {
  const change = currentChange()
  return change && defaultAgent(change)
}

/** Whether a change is open and its own analysis is on screen. */
export function changeOpen(): boolean {
  const { openId, analysisOf, analysis } = pageState
  return openId !== null && openId === analysisOf && analysis !== null
}

/** Whether a file has lines to walk through. */
export const isWalkable = (file: AnalysisFile): boolean => file.hunks.length > 0 && !file.unread && !isGenerated(file)

/** Returns the files of the open change that a walkthrough covers. */
export const walkableFiles = (): AnalysisFile[] => pageState.analysis!.files.filter(isWalkable)

export const canWalk = (): boolean => !exportedPage && changeOpen() && walkableFiles().length > 0

/** The folder of the current project: the chosen one, or that of the open change. */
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

/** Older changes aren't analyzed, and are listed only if an agent has a question or an answer there. */
export const isLeftAside = ({ older, openAsks, newAnswers }: WorkItem) => !!older && !openAsks && !newAnswers

/** Changes that the engine only analyzes on request. */
export function olderChanges(): WorkItem[] {
  return pageState.changes.filter(
    (change) => isLeftAside(change) && !archivedChanges.has(change.id) && inChosenProject(change),
  )
}

/** The changes in the list. */
export function visibleChanges(): WorkItem[] {
  return pageState.changes.filter(
    (change) => !isLeftAside(change) && !archivedChanges.has(change.id) && inChosenProject(change),
  )
}
