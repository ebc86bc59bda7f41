import { type AgentsHost, notifyComments } from '../../agents/runs/agents-host.ts'
import { fileStamp } from '../../base/files/paths.ts'
import type { noteChanges } from '../../comments/answer-changes.ts'
import { commentFile } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'

/**
 * Returns a function that checks all comment files for changes, such as those by agents' commands. Pages aren't
 * notified when a file is checked for the first time.
 */
export function createCommentPoll(host: AgentsHost, noteAnswers: typeof noteChanges): () => Promise<void> {
  const stamps = new Map<string, string>()

  const look = ({ id, path, base }: WorktreeSession) => {
    const before = stamps.get(id)
    // Every write creates a new file, so the stamps differ even within one clock tick.
    const now = fileStamp(commentFile(path))
    if (before === now) return []
    stamps.set(id, now)
    return note(id, path, base, before !== undefined)
  }

  const note = async (id: string, path: string, base: string, isNews: boolean) => {
    try {
      // Also the first time, since an agent may have answered while no engine was running.
      await noteAnswers(path, base)
    } finally {
      if (isNews) notifyComments(host, id)
    }
  }

  return async () => {
    await Promise.all([...host.tracker.changes.values()].filter((change) => change.active).flatMap(look))
  }
}
