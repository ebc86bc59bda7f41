import { gitOrThrow } from '../run/run-git.ts'

/** Checks another commit out in a worktree, detached. Throws when git would have to give up edits. */
export async function checkOut(worktree: string, commit: string): Promise<void> {
  await gitOrThrow(worktree, ['checkout', '--quiet', '--detach', commit])
}
