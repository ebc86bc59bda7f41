import { lostList, putBack } from '../../comments/comment-file.ts'
import { lostNotes, putNotesBack } from '../../comments/page-notes.ts'
import { lacksFiles } from '../../git/files/missing-files.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'

/** Removing a worktree takes less time than this. */
const REMOVAL_MS = 60_000

/**
 * Returns a function that restores lost comments and notes. It does so when they are missing for the second time in a
 * row, since a file may be being written the first time.
 */
export function createCommentRescue(changes: ReadonlyMap<string, WorktreeSession>): () => Promise<void> {
  const lostSince = new Map<string, number>()

  async function look({ path }: WorktreeSession): Promise<void> {
    const since = lostSince.get(path)
    const [comments, notes] = [lostList(path), lostNotes(path)]
    if (!comments && !notes) lostSince.delete(path)
    else if (since === undefined) lostSince.set(path, performance.now())
    // git couldn't remove the worktree if we wrote to its folder in the meantime.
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
