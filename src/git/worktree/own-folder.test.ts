import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder, scratchRepo, scratchWorktree } from '../../../test/support/scratch.ts'
import { ownFolder } from './own-folder.ts'

test('creates the folder, and adds it once to the ignored ones of the repository', () => {
  const repo = scratchRepo({})
  const task = scratchWorktree(repo)
  const exclude = join(repo, '.git/info/exclude')
  writeFileSync(exclude, '# Not .quillmap/')
  for (const worktree of [task, task, repo]) expect(ownFolder(worktree)).toBe(join(worktree, '.quillmap'))
  expect(readFileSync(exclude, 'utf8')).toBe('# Not .quillmap/\n.quillmap/\n')
  const loose = scratchFolder()
  expect(existsSync(ownFolder(loose, 'notes'))).toBe(true)
})

test('writes nothing through a link that leads out of the worktree', () => {
  const [outside, worktree] = [scratchFolder(), scratchFolder()]
  symlinkSync(outside, join(worktree, '.quillmap'))
  expect(() => ownFolder(worktree, 'notes')).toThrow(/is a link/)
  rmSync(join(worktree, '.quillmap'))
  symlinkSync(outside, join(ownFolder(worktree), 'notes'))
  expect(() => ownFolder(worktree, 'notes')).toThrow(/leads out of the worktree/)
  expect(readdirSync(outside)).toEqual([])
})
