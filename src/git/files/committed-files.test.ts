import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { commitAll, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { commitOf } from '../history/refs.ts'
import { committedFiles } from './committed-files.ts'

scratchHome()

test('reads each committed text once, whatever happened to it in the worktree', () => {
  const repo = scratchRepo({ 'same.ts': 'same', 'edited.ts': 'edited', 'sub/gone.ts': 'gone', 'copy.ts': 'same' })
  symlinkSync('sub/gone.ts', join(repo, 'link.ts'))
  symlinkSync('sub', join(repo, 'folder'))
  commitAll(repo)
  const first = commitOf(repo, 'HEAD')
  writeFiles(repo, { 'edited.ts': 'now', 'new.ts': 'new' })
  rmSync(join(repo, 'sub/gone.ts'))

  const read: string[] = []
  const textsOf = (commit: string, name = 'text') => {
    const { paths, find } = committedFiles(repo, commit)
    const texts = find(paths, name, (text, path) => {
      read.push(path)
      return text
    })
    return Object.fromEntries(paths.map((path, at) => [path, texts[at]]))
  }
  const committed = { 'copy.ts': 'same', 'edited.ts': 'edited', 'same.ts': 'same', 'sub/gone.ts': 'gone' }
  expect(textsOf(first)).toEqual({ ...committed, 'link.ts': 'gone', folder: '' })

  read.length = 0
  commitAll(repo)
  expect(textsOf(commitOf(repo, 'HEAD'))).toMatchObject({ 'edited.ts': 'now', 'new.ts': 'new', 'link.ts': '' })
  expect(read.filter((path) => !/^(?:link|folder)/.test(path))).toEqual(['edited.ts', 'new.ts'])
  expect(textsOf(first, 'text again')).toMatchObject(committed)
  expect(committedFiles(repo, 'no-such').paths).toEqual([])
})
