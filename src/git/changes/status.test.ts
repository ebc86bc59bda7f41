import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { readStatus, withNewStatus } from './status.ts'

test('updates the status of a worktree by reading only the files and folders that have changed', async () => {
  const repo = scratchRepo({ 'a.txt': 'a', 'b b.txt': 'b', 'src/c.txt': 'c', 'src/d.txt': 'd' })
  runGit(repo, 'mv', 'a.txt', 'moved.txt')
  let known = await readStatus(repo)
  const steps: [edit: () => void, ...paths: string[]][] = [
    [() => writeFiles(repo, { 'b b.txt': 'edited', '*.txt': 'new' }), 'b b.txt', '*.txt'],
    [() => writeFiles(repo, { 'b b.txt': 'b', 'B.txt': 'new' }), 'b b.txt', 'B.txt'],
    [() => rmSync(join(repo, 'src/d.txt')), 'src/d.txt'],
    [() => renameSync(join(repo, 'src'), join(repo, 'lib')), 'src', 'lib'],
    [() => writeFiles(repo, { 'lib/e.txt': 'new', 'libs.txt': 'new' }), 'lib/e.txt', 'libs.txt'],
    [() => rmSync(join(repo, 'lib'), { recursive: true }), 'lib'],
  ]
  for (const [edit, ...paths] of steps) {
    edit()
    known = withNewStatus(known, paths, await readStatus(repo, paths))
    expect(known).toEqual(await readStatus(repo))
  }
})
