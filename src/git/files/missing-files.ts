import { git } from '../run/run-git.ts'

/** True while a worktree is being removed, for example. */
export const lacksFiles = async (repo: string): Promise<boolean> =>
  (await git(repo, ['ls-files', '--deleted', '-z'], { onFailure: 'empty' })) !== ''
