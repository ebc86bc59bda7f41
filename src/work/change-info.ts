import type { AgentSession } from '../../common/records/agents.ts'
import type { ChangeInfo, PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './change/worktree-session.ts'

/** Returns a change as sent to pages. Members that are undefined are missing in the JSON text. */
export function changeInfo(
  change: WorktreeSession,
  { pr, agents, older, subject }: { pr: PrInfo | null; agents: AgentSession[]; older: boolean; subject?: string },
): ChangeInfo {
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
    pr: review || isOfEarlierWork(pr, touchedAt) ? null : pr,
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
 * change may contain the commits of its parent, and would otherwise have the same name.
 */
export function ownSubjects(changes: readonly WorktreeSession[]): Map<string, string | undefined> {
  const uses = new Map<string, number>()
  const keyOf = ({ repo }: WorktreeSession, subject: string) => `${repo}\0${subject}`
  for (const change of changes) {
    for (const subject of new Set(change.subjects)) {
      const key = keyOf(change, subject)
      uses.set(key, (uses.get(key) ?? 0) + 1)
    }
  }
  return new Map(
    changes.map((change) => {
      const { id, subjects = [] } = change
      return [id, subjects.find((subject) => uses.get(keyOf(change, subject)) === 1) ?? subjects[0]]
    }),
  )
}

/**
 * Whether the pull request was closed before the latest edit. GitHub still reports it when the next task uses the same
 * branch.
 */
const isOfEarlierWork = (pr: PrInfo | null, touchedAt = 0) => !!pr?.closedAt && touchedAt > pr.closedAt
