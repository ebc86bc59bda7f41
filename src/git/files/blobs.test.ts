import { rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { runGit, scratchFolder, scratchHome, scratchRepo } from '../../../test/support/scratch.ts'
import { unchangedBlobs } from './blobs.ts'

scratchHome()

test('returns only the blobs of files that are the same in the index', () => {
  const repo = scratchRepo({
    'é.go': 'a\n',
    'changed.go': 'b\n',
    'gone.go': 'c\n',
    'unwatched.go': 'd\n',
    'x.ts': 'e\n',
  })
  symlinkSync('é.go', join(repo, 'link.go'))
  runGit(repo, 'add', 'link.go')
  runGit(repo, 'update-index', '--assume-unchanged', 'unwatched.go')
  for (const path of ['changed.go', 'unwatched.go', 'untracked.go']) writeFileSync(join(repo, path), 'new\n')
  rmSync(join(repo, 'gone.go'))
  expect([...unchangedBlobs(repo, ['*.go'])]).toEqual([['é.go', '78981922613b2afb6025042ff6bd878ac1994e85']])
})

test('returns nothing if git fails after a part of its output', () => {
  playProgram('git', `process.stdout.write('H 100644 ${'a'.repeat(40)} 0\\ta.go\\0'); process.exitCode = 1`)
  expect(unchangedBlobs(scratchFolder(), ['*.go']).size).toBe(0)
})
