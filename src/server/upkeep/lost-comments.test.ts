import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { runGit, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { commentFile } from '../../comments/comment-file.ts'
import { add } from '../../comments/comments.ts'
import { newSession } from '../../work/change/worktree-session.ts'
import { createCommentRescue } from './lost-comments.ts'

test('restores a lost list, but not in a worktree that is being removed', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const repo = scratchRepo({ 'a.txt': 'a' })
  add(repo, { text: 'Why?' })
  const look = createCommentRescue(new Map([['a', newSession('a', repo, repo)]]))
  const looks = async () => {
    for (let n = 0; n < 3; n++) await look()
    return existsSync(commentFile(repo))
  }
  runGit(repo, 'clean', '-fdxq')
  rmSync(join(repo, 'a.txt'))
  expect(await looks()).toBe(false)
  writeFiles(repo, { 'a.txt': 'a' })
  expect(await looks()).toBe(true)
  expect(log).toHaveBeenCalledTimes(1)
})
