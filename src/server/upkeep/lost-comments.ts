import { lostList, putBack } from '../../comments/comment-file.ts'
import { lacksFiles } from '../../git/files/missing-files.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'

/** A worktree that is being removed has gone by then. */
const REMOVAL_MS = 60_000

/**
 * Gives a look at all worktrees, which is to be repeated: comments that were lost are put back at the second one, since somebody
 * may be writing the file at the first.
 */
export function createCommentRescue(sessions: ReadonlyMap<string, WorktreeSession>): () => Promise<void> {
  const lostSince = new Map<string, number>()

  async function look({ path }: WorktreeSession): Promise<void> {
    const since = lostSince.get(path)
    const lost = lostList(path)
    if (!lost) lostSince.delete(path)
    else if (since === undefined) lostSince.set(path, performance.now())
    // Who removes the worktree would be left with a folder that isn't empty.
    else if (performance.now() - since > REMOVAL_MS || !(await lacksFiles(path))) {
      putBack(path)
      console.log(`[quillmap] put the ${lost.length} comments of ${path} back: their file was gone or broken`)
    }
  }

  return async () => {
    for (const session of sessions.values()) await look(session)
  }
}
