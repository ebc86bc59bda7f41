import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, scratchRepo, scratchWorktree } from '../../../test/support/scratch.ts'
import { ownFolder } from './own-folder.ts'

test('makes the folder and has git ignore it once, for a linked worktree in its repository', () => {
  const repo = scratchRepo({})
  const task = scratchWorktree(repo)
  const exclude = join(repo, '.git/info/exclude')
  writeFileSync(exclude, '*.log')
  for (const worktree of [task, task, repo]) expect(ownFolder(worktree)).toBe(join(worktree, '.quillmap'))
  expect(readFileSync(exclude, 'utf8')).toBe('*.log\n.quillmap/\n')
  const loose = scratchFolder()
  expect(existsSync(ownFolder(loose, 'notes'))).toBe(true)
})

test('writes nothing behind a link that leads out of the worktree', () => {
  const [outside, worktree] = [scratchFolder(), scratchFolder()]
  symlinkSync(outside, join(worktree, '.quillmap'))
  expect(() => ownFolder(worktree, 'notes')).toThrow(/is a link/)
  rmSync(join(worktree, '.quillmap'))
  symlinkSync(outside, join(ownFolder(worktree), 'notes'))
  expect(() => ownFolder(worktree, 'notes')).toThrow(/leads out of the worktree/)
  expect(readdirSync(outside)).toEqual([])
})
