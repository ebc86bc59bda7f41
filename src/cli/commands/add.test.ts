import { expect, test, vi } from 'vitest'
import { scratchFolder, scratchRepo, scratchWorktree } from '../../../test/support/scratch.ts'
import { changeRepos, loadRepos } from '../../work/change/work-state.ts'
import { readArgs } from '../arguments/args.ts'
import { add } from './add.ts'

test('saves the project of a worktree, and only once', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const repo = scratchRepo({})
  const worktree = scratchWorktree(repo, 'other')
  changeRepos(() => ['/saved'])
  for (const folder of [worktree, repo]) await add(readArgs(['add', folder], {}))
  expect(loadRepos()).toEqual(['/saved', repo])
  expect(log.mock.calls).toEqual([[`watching ${repo}`], [`watching ${repo}`]])
  await expect(add(readArgs(['add', scratchFolder()], {}))).rejects.toThrow('not a git repository')
})
