import { expect, test } from 'vitest'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { readStatus } from '../changes/status.ts'
import { indexState, listIndex } from './index-listing.ts'

scratchHome()

test('ignores a status from before a change of the index', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  writeFiles(repo, { 'a.txt': 'b' })
  runGit(repo, 'add', 'a.txt')
  await expect.poll(() => indexState(repo)).toBeDefined()
  const status = { readAt: Date.now(), entries: await readStatus(repo), index: indexState(repo) }
  runGit(repo, 'reset', '--quiet')
  expect(listIndex(repo, status).staged).toMatchObject([{ path: 'a.txt', isChanged: true }])
})
