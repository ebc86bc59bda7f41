import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { runGit, scratchFolder, scratchRepo } from '../../test/support/scratch.ts'
import { changeRepos, loadRepos } from '../work/session/work-state.ts'
import { add } from './add.ts'
import { readArgs } from './args.ts'

test('a worktree stands for its project, which joins the saved ones once', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const repo = scratchRepo({})
  const worktree = join(scratchFolder(), 'other')
  runGit(repo, 'worktree', 'add', '--quiet', worktree)
  changeRepos(() => ['/saved'])
  for (const folder of [worktree, repo]) add(readArgs(['add', folder], {}))
  expect(loadRepos()).toEqual(['/saved', repo])
  expect(log.mock.calls).toEqual([[`watching ${repo}`], [`watching ${repo}`]])
  expect(() => add(readArgs(['add', scratchFolder()], {}))).toThrow('not a git repository')
})
