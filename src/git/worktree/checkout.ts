import { gitOrThrow } from '../run/run-git.ts'

/** Throws if that would overwrite edits. */
export async function checkOut(worktree: string, commit: string): Promise<void> {
  await gitOrThrow(worktree, ['checkout', '--quiet', '--detach', commit])
}
