import { gitOrEmpty } from '../run/run-git.ts'

/** Whether a worktree lacks files that git has in its index, as it does while it is being removed. */
export const lacksFiles = async (repo: string): Promise<boolean> =>
  (await gitOrEmpty(repo, ['ls-files', '--deleted', '-z'])) !== ''
