import type { AgentSession } from '../../common/records/agents.ts'
import type { ChangeInfo, PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './change/worktree-session.ts'

/** Returns a change as sent to pages. Members that are undefined are missing in the JSON text. */
export function changeInfo(
  change: WorktreeSession,
  { pr, agents, older }: { pr: PrInfo | null; agents: AgentSession[]; older: boolean },
): ChangeInfo {
  const { id, path, branch, onMain, agent, changed, ahead, behind, stackedOn, target, basePicked } = change
  const { startedAt, lastChange, touchedAt, subject, workKey, version, progress, pending, review } = change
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
    startedAt,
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
 * Whether the pull request was closed before the latest edit. GitHub still reports it when the next task uses the same
 * branch.
 */
const isOfEarlierWork = (pr: PrInfo | null, touchedAt = 0) => !!pr?.closedAt && touchedAt > pr.closedAt
