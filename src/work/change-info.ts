import type { AgentSession } from '../../common/records/agents.ts'
import type { ChangeInfo, PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './change/worktree-session.ts'

interface Around {
  pr: PrInfo | null
  agents: AgentSession[]
  older: boolean
  subject?: string
  /** When an agent last edited the change, in milliseconds. */
  agentEditedAt?: number
}

/** Returns a change as sent to pages. Members that are undefined are missing in the JSON text. */
export function changeInfo(change: WorktreeSession, { pr, agents, older, subject, agentEditedAt }: Around): ChangeInfo {
  const { id, path, branch, onMain, agent, changed, ahead, behind, stackedOn, target, basePicked } = change
  const { begunAt, lastChange, touchedAt, workKey, version, progress, pending, review } = change
  return {
    id,
    head: change.head.slice(0, 7),
    repo: change.repoName,
    repoPath: change.repo,
    path,
    branch,
    onMain,
    agent,
    changed,
    ahead,
    behind,
    stackedOn,
    target,
    basePicked,
    pr: review || isOfEarlierWork(pr, change, agentEditedAt) ? null : pr,
    startedAt: begunAt,
    lastChange,
    touchedAt,
    subject,
    workKey,
    version,
    change: change.changeName,
    progress,
    pending,
    analysisError: change.analysisError,
    summary: change.written?.summary ?? null,
    review,
    agents,
    ...(older && { older }),
  }
}

/**
 * Returns the subject that names each change, by change id: the first one that no other change of the repository has. A
 * change may contain the commits of its parent, and would otherwise have the same name. Of changes with the same commits,
 * only one is named after them.
 */
export function ownSubjects(changes: readonly WorktreeSession[]): Map<string, string | undefined> {
  const uses = new Map<string, number>()
  const keysOf = ({ repo, subjects = [] }: WorktreeSession) => subjects.map((subject) => `${repo}\0${subject}`)
  for (const change of changes) for (const key of new Set(keysOf(change))) uses.set(key, (uses.get(key) ?? 0) + 1)
  const taken = new Set<string>()
  const names = new Map<string, string | undefined>()
  // A branch is more likely to be where the commits were made.
  const isDetached = ({ branch }: WorktreeSession) => branch === '(detached)'
  for (const change of [...changes.filter((each) => !isDetached(each)), ...changes.filter(isDetached)]) {
    const keys = keysOf(change)
    const key = keys.find((each) => uses.get(each) === 1) ?? keys.find((each) => !taken.has(each))
    if (key) taken.add(key)
    names.set(change.id, key?.slice(change.repo.length + 1))
  }
  return names
}

/**
 * Whether the work has continued since the pull request was closed. GitHub still reports it when the next task uses the
 * same branch. Next to its commits, only edits by an agent count: any program may touch a file after the merge.
 */
function isOfEarlierWork(
  pr: PrInfo | null,
  { touchedAt = 0, committedAt = touchedAt }: Pick<WorktreeSession, 'touchedAt' | 'committedAt'>,
  agentEditedAt = 0,
): boolean {
  return !!pr?.closedAt && touchedAt > pr.closedAt && Math.max(committedAt, agentEditedAt) > pr.closedAt
}
