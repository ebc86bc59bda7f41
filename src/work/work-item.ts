import type { AgentSession } from '../../common/records/agents.ts'
import type { PrInfo, TrackedWork } from '../../common/records/work.ts'
import type { WorktreeSession } from './session/worktree-session.ts'

/** A change as the list tells it; what is unknown is left out of its JSON text. */
export function workItem(
  session: WorktreeSession,
  { pr, agents, older }: { pr: PrInfo | null; agents: AgentSession[]; older: boolean },
): TrackedWork {
  const { id, path, branch, onMain, agent, changed, ahead, behind, stackedOn, target, basePicked } = session
  const { startedAt, lastChange, touchedAt, subject, workKey, version, progress, pending, review } = session
  return {
    id,
    head: session.head.slice(0, 7),
    repo: session.repoName,
    repoPath: session.repo,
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
    change: session.change,
    progress,
    pending,
    analysisError: session.analysisError,
    summary: session.written?.summary ?? null,
    review,
    agents,
    ...(older && { older }),
  }
}

/** After a merge the code host goes on naming the pull request of a branch, also when the next task begins there. */
const isOfEarlierWork = (pr: PrInfo | null, touchedAt = 0) => !!pr?.closedAt && touchedAt > pr.closedAt
