import { mkdirSync, utimesSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchRepo } from '../../../test/support/scratch.ts'
import { foundRepos } from './found-repos.ts'

test('finds repositories with their worktrees, newest first', async () => {
  const shop = scratchRepo({}, { folder: join(homedir(), 'code/shop') })
  const blog = scratchRepo({}, { folder: join(homedir(), 'projects/blog') })
  mkdirSync(join(homedir(), 'code/no-repo'))
  runGit(shop, 'worktree', 'add', '--quiet', join(homedir(), 'code/shop-fix'))
  utimesSync(join(shop, '.git'), 1000, 1000)
  utimesSync(join(homedir(), 'code/shop-fix/.git'), 3000, 3000)
  utimesSync(join(blog, '.git'), 2000, 2000)
  expect(await foundRepos()).toEqual([
    { path: shop, name: 'shop', worktrees: 1, lastUsed: 3_000_000 },
    { path: blog, name: 'blog', worktrees: 0, lastUsed: 2_000_000 },
  ])
})
