import { gitOrEmpty } from '../run/run-git.ts'

/** True while a worktree is being removed, for example. */
export const lacksFiles = async (repo: string): Promise<boolean> =>
  (await gitOrEmpty(repo, ['ls-files', '--deleted', '-z'])) !== ''
