import { lostList, putBack } from '../../comments/comment-file.ts'
import { lostNotes, putNotesBack } from '../../comments/page-notes.ts'
import { lacksFiles } from '../../git/files/missing-files.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'

/** A worktree that is being removed has gone by then. */
const REMOVAL_MS = 60_000

/**
 * Gives a look at all worktrees, which is to be repeated: comments and notes that were lost are put back at the second one, since somebody
 * may be writing the file at the first.
 */
export function createCommentRescue(changes: ReadonlyMap<string, WorktreeSession>): () => Promise<void> {
  const lostSince = new Map<string, number>()

  async function look({ path }: WorktreeSession): Promise<void> {
    const since = lostSince.get(path)
    const [comments, notes] = [lostList(path), lostNotes(path)]
    if (!comments && !notes) lostSince.delete(path)
    else if (since === undefined) lostSince.set(path, performance.now())
    // Who removes the worktree would be left with a folder that isn't empty.
    else if (performance.now() - since > REMOVAL_MS || !(await lacksFiles(path))) {
      if (comments) putBack(path)
      if (notes) putNotesBack(path)
      const count = (comments?.length ?? 0) + (notes?.length ?? 0)
      console.log(`[quillmap] put back ${count} comments and notes of ${path}: their files were gone or broken`)
    }
  }

  return async () => {
    for (const change of changes.values()) await look(change)
  }
}
