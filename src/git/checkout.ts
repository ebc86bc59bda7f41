import { gitOrThrow } from './run-git.ts'

// A hook folder inside the repository would be that of the commit checked out, and so run somebody else's program.
export const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null']

/** Checks another commit out in a worktree, detached. Throws when git would have to give up edits. */
export async function checkOut(worktree: string, commit: string): Promise<void> {
  await gitOrThrow(worktree, [...WITHOUT_HOOKS, 'checkout', '--quiet', '--detach', commit])
}
