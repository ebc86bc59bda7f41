import { git } from '../run/run-git.ts'

/** Throws if that would overwrite edits. */
export async function checkOut(worktree: string, commit: string): Promise<void> {
  await git(worktree, ['checkout', '--quiet', '--detach', commit])
}
