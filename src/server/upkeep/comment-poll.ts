import { type AgentsHost, notifyComments } from '../../agents/runs/agents-host.ts'
import { fileStamp } from '../../base/files/paths.ts'
import type { noteChanges } from '../../comments/answer-changes.ts'
import { commentFile } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'

/**
 * Notices comments that anybody changed, agents' commands in other processes above all. Gives the look at all comment
 * files, which is to be repeated; the pages aren't told of what it finds at first.
 */
export function createCommentPoll(host: AgentsHost, noteAnswers: typeof noteChanges): () => Promise<void> {
  const stamps = new Map<string, string>()

  const look = ({ id, path, base }: WorktreeSession) => {
    const before = stamps.get(id)
    // Every write makes a new file, so two within one tick of the clock differ as well.
    const now = fileStamp(commentFile(path))
    if (before === now) return []
    stamps.set(id, now)
    return note(id, path, base, before !== undefined)
  }

  const note = async (id: string, path: string, base: string, isNews: boolean) => {
    try {
      // At first sight too: an agent may have answered while no engine ran.
      await noteAnswers(path, base)
    } finally {
      if (isNews) notifyComments(host, id)
    }
  }

  return async () => {
    await Promise.all([...host.tracker.changes.values()].filter((change) => change.active).flatMap(look))
  }
}
